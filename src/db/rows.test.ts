import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, describe, it } from 'node:test'
import type { CodeSequence } from './codes.ts'

const home = mkdtempSync(join(tmpdir(), 'qorvelium-rows-'))
process.env.QORVELIUM_HOME = home
delete process.env.QORVELIUM_DATA_DIR
const { newRowId, nextFreeCode } = await import('./codes.ts')
const { db } = await import('./connections.ts')
const { findOwned, requireOwned } = await import('./owned.ts')
const { insertRow, updateRow } = await import('./rows.ts')
const { codeIndexes, ensureColumns, ensureTable, isReferenced } = await import('./schema.ts')
const { and, inList } = await import('./sql.ts')

before(() => {
  const file = db.getDatabase()
  ensureTable(file, {
    name: 'things',
    columns: 'id TEXT PRIMARY KEY, company_id TEXT, code TEXT, parent_id TEXT REFERENCES things(id)',
    indexes: codeIndexes('things'),
  })
  ensureTable(file, { name: 'parts', columns: 'thing_id TEXT REFERENCES things(id) ON DELETE CASCADE' })
})
after(() => {
  db.close()
  rmSync(home, { recursive: true, force: true })
})

function add(id: string, company: string, code?: string): void {
  db.run('INSERT INTO things (id, company_id, code) VALUES (?, ?, ?)', id, company, code)
}

describe('nextFreeCode', () => {
  const CUST = { prefix: 'CUST-', digits: 4 }
  const EXTERNAL = { prefix: '1221', digits: 3 }
  const LOCAL = { prefix: '122000', digits: 1, fillGaps: true }
  const WAREHOUSE = { prefix: '123', digits: 3, first: 0, fillGaps: true }
  const cases: [next: string, used: string[], Omit<CodeSequence, 'table' | 'companyId'>][] = [
    ['CUST-0001', [], CUST],
    ['CUST-0008', ['CUST-0001', 'CUST-0007', 'cust-0030', 'CUST-00A9', 'CUST-', 'CUSTOM-0050'], CUST],
    ['CUST-10000', ['CUST-9999', 'CUST-0005'], CUST],
    ['CUST-10011', ['CUST-9999', 'CUST-10010', 'CUST-20'], CUST],
    ['CUST-0100', ['CUST-0007', 'CUST-99', 'CUST-12345678901234567890'], CUST],
    ['1221006', ['1221000', '1221001', '1221005', '1222099'], EXTERNAL],
    ['1221008', ['1221006'], { ...EXTERNAL, blocked: ['1221007', '1230099'] }],
    ['1220002', ['1220001', '1220003'], LOCAL],
    ['12200010', Array.from({ length: 9 }, (_, i) => `122000${i + 1}`), LOCAL],
    ['123000', ['123'], WAREHOUSE],
    ['123002', ['123000'], { ...WAREHOUSE, blocked: ['123001'] }],
  ]
  for (const [next, used, sequence] of cases) {
    it(`returns ${next}`, () => {
      db.exec('DELETE FROM things')
      for (const [index, code] of used.entries()) add(`t${index}`, 'a', code)
      add('other', 'b', next)
      assert.equal(nextFreeCode({ table: 'things', companyId: 'a', ...sequence }), next)
    })
  }

  it('searches through an index', () => {
    const plan = db.all<{ detail: string }>(
      `EXPLAIN QUERY PLAN SELECT code FROM things WHERE company_id = ? AND LENGTH(code) = ?
       AND code BETWEEN ? AND ? ORDER BY code DESC LIMIT 1`,
      'a',
      1,
      '0',
      '9',
    )
    assert.match(
      plan.map(({ detail }) => detail).join(),
      /^SEARCH .* idx_things_last_code \(.*<expr>=\? AND code>/,
    )
  })
})

describe('rows', () => {
  it('get unused ids', () => {
    assert.match(newRowId('thing_', 'things'), /^thing_[0-9a-f]{12}$/)
    assert.throws(() => newRowId('x', 'things; DROP TABLE things'), TypeError)
  })

  it('are only found for their own company', () => {
    add('mine', 'a')
    add('theirs', 'b')
    assert.equal(requireOwned<{ id: string }>('things', 'a', 'mine', 'لا يوجد').id, 'mine')
    for (const id of ['theirs', 'none', '', undefined, null, 1, ['mine'], { id: 'mine' }]) {
      const refusal = { name: 'Refusal', message: 'لا يوجد' }
      assert.throws(() => requireOwned('things', 'a', id, 'لا يوجد'), refusal)
    }
  })

  it('are written from objects, whose keys must be plain column names', () => {
    insertRow('things', { id: 'new', company_id: 'a', code: 'N-1' })
    assert.throws(() => insertRow('things', { id: 'new' }), { code: 'SQLITE_CONSTRAINT_PRIMARYKEY' })
    updateRow('things', 'new', { code: 'N-2' })
    assert.equal(findOwned<{ code: string }>('things', 'a', 'new')?.code, 'N-2')
    const forged = { "code = 'x' --": 1 }
    assert.throws(() => updateRow('things', 'new', forged), TypeError)
    assert.throws(() => insertRow('things', forged), TypeError)

    db.exec(
      "CREATE TABLE stamped (id TEXT, name TEXT, updated_at TEXT); INSERT INTO stamped VALUES ('s', 'x', '')",
    )
    updateRow('stamped', 's', { name: 'y', id: undefined })
    assert.equal(db.get('SELECT id FROM stamped')?.id, 's')
    assert.match(String(db.get('SELECT updated_at FROM stamped')?.updated_at), /^\d{4}-/)
  })

  it('get the column default for undefined values', () => {
    db.exec("CREATE TABLE books (id TEXT, balance REAL DEFAULT 0, note TEXT DEFAULT 'x')")
    insertRow('books', { id: 'b', balance: undefined, note: null })
    assert.deepEqual(db.get('SELECT * FROM books'), { id: 'b', balance: 0, note: null })
  })

  it('are recognised as referenced by other rows', () => {
    db.exec(`DELETE FROM things;
      INSERT INTO things (id, parent_id) VALUES ('parent', NULL), ('child', 'parent'), ('whole', NULL);
      INSERT INTO parts VALUES ('whole')`)
    const cases: [string, string[], boolean][] = [
      ['parent', [], true],
      ['child', [], false],
      ['whole', [], true],
      ['whole', ['parts'], false],
    ]
    for (const [id, except, expected] of cases)
      assert.equal(isReferenced(db, 'things', id, except), expected, id)

    db.exec("CREATE TABLE warehouses (branch_id TEXT); INSERT INTO warehouses VALUES ('main')")
    assert.deepEqual(
      ['main', 'other'].map((id) => isReferenced(db, 'branches', id)),
      [true, false],
    )
  })
})

describe('a column that cannot be added', () => {
  it('causes an error, a log message or nothing, as requested, and the next column is still added', (test) => {
    const error = test.mock.method(console, 'error', () => {})
    const columns = { wrong: 'TEXT NOT NULL', right: 'TEXT' }
    assert.throws(() => ensureColumns(db.getDatabase(), 'things', columns), /NOT NULL/)
    ensureColumns(db.getDatabase(), 'things', columns, 'log')
    ensureColumns(db.getDatabase(), 'things', columns, 'ignore')
    assert.equal(error.mock.callCount(), 1)
    assert.equal(db.get('SELECT "right" FROM things')?.right, null)
  })
})

describe('conditions', () => {
  it('are joined with their parameters, and a list counts as one parameter', () => {
    db.exec(
      "DELETE FROM parts; DELETE FROM things; INSERT INTO things (id, code) VALUES ('x', '1'), ('y', '2')",
    )
    const find = (...clauses: Parameters<typeof and>) => {
      const { sql, params } = and(...clauses)
      return db
        .all<{ id: string }>(`SELECT id FROM things WHERE ${sql} ORDER BY id`, ...params)
        .map(({ id }) => id)
    }
    assert.deepEqual(find(), ['x', 'y'])
    assert.deepEqual(find(inList('id', [])), [])
    assert.deepEqual(
      find(inList('id', ['x', 'y', "'"]), undefined, { sql: 'code = ? OR FALSE', params: ['2'] }),
      ['y'],
    )
  })
})
