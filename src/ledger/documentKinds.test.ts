import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { REFERENCE_TYPE_LABELS_AR } from '../../core/referenceTypes.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import '../../tests/documentKinds.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { isReferenced } from '../db/schema.ts'
import type { Row } from '../db/sql.ts'
import { insertAccount } from './chart/accounts.ts'
import { documentKinds } from './documentKinds.ts'
import { reverseJournalEntry } from './journal/posting.ts'
import { insertEntry } from './journal/writer.ts'

it('every type of entry and move has a document kind and a label', () => {
  const registered = documentKinds().flatMap(({ entries = [], moves = {} }) => [
    ...entries,
    ...Object.keys(moves),
  ])
  assert.deepEqual([...new Set(registered)].sort(), Object.keys(REFERENCE_TYPE_LABELS_AR).sort())
})

/** Inserts a row with only the required columns. */
function insertMinimalRow(table: string, row: Row): void {
  const needed = db.all<{ name: string }>(
    `SELECT name FROM pragma_table_info('${table}') WHERE "notnull" AND dflt_value IS NULL`,
  )
  insertRow(table, { ...Object.fromEntries(needed.map(({ name }) => [name, row.id])), ...row })
}

const DOCUMENTS = documentKinds().flatMap(({ table }) => table ?? [])
// The documents below refer to records that do not exist.
db.run('PRAGMA foreign_keys = OFF')

it('a record cannot be deleted while a document refers to it', () => {
  const columns = db.all<{ document: string; name: string; named: string }>(
    `SELECT DISTINCT document.value AS document, name, named.value AS named
     FROM json_each(?) document JOIN pragma_table_info(document.value) JOIN json_each(?) named
     WHERE name LIKE '%' || RTRIM(named.value, 's') || '_id'`,
    JSON.stringify(DOCUMENTS),
    JSON.stringify(['warehouses', 'accounts', 'products', 'customers', 'suppliers', 'employees', 'boms']),
  )
  assert.ok(columns.length > DOCUMENTS.length)
  const free = columns.filter(({ document, name, named }) => {
    const id = `${document}.${name}`
    insertMinimalRow(document, { id, company_id: COMPANY, [name]: id })
    return !isReferenced(db, named, id)
  })
  assert.deepEqual(free, [])
})

describe('an entry', () => {
  const [cash, sales] = (['ASSET', 'REVENUE'] as const).map((type) =>
    insertAccount(COMPANY, { code: `90${type}`, name_ar: type, type, category: null }),
  )
  const lines = [
    { account_id: cash?.id ?? '', debit: 100 },
    { account_id: sales?.id ?? '', credit: 100 },
  ]
  const of = (reference_type: string, reference_id: string | null) =>
    insertEntry(
      {
        company_id: COMPANY,
        entry_number: `${reference_type}-${reference_id}`,
        date: '2026-03-01',
        description: '',
        created_by: null,
        reference_type,
        reference_id,
      },
      lines,
    )
  const refusalOfReversal = (id: string): string | undefined => {
    try {
      reverseJournalEntry(ctxOf(), id)
    } catch (error) {
      return (error as Error).message
    }
    return undefined
  }

  for (const { name, table, number, entries = [], undoneBy } of documentKinds()) {
    if (!table) continue
    const isUndone = undoneBy === 'JOURNAL'
    it(`of ${table} ${isUndone ? 'can' : 'cannot'} be reversed in the journal: ${entries.join(', ')}`, () => {
      insertMinimalRow(table, { id: name, company_id: COMPANY, ...(number && { [number]: name }) })
      for (const type of entries) {
        const refusal = refusalOfReversal(of(type, name))
        if (isUndone) assert.equal(refusal, undefined)
        else assert.match(refusal ?? '', new RegExp(`مستند \\(${name}.*ولا يمكن عكسه من دفتر اليومية`))
      }
    })
  }
})
