import { compare } from '../../../tests/bench.ts'
import { COMPANY } from '../../../tests/company.ts'
import { ctxOf } from '../../../tests/users.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { insertAccount } from '../chart/accounts.ts'
import { createJournalEntry } from './entries.ts'

const ctx = ctxOf()
const cash = insertAccount(COMPANY, { code: '901', name_ar: 'الصندوق', type: 'ASSET', category: null })
const sales = insertAccount(COMPANY, { code: '902', name_ar: 'المبيعات', type: 'REVENUE', category: null })
const lines = [
  { account_id: cash.id, debit: 125.5 },
  { account_id: sales.id, credit: 125.5 },
]
const post = () => createJournalEntry(ctx, { date: '2026-03-15', lines, status: 'POSTED' })

/** The rows of one posting. The comparison inserts copies of them without any checks. */
const { id } = post()
const rowsOf = (table: string, column: string) =>
  db.all<Record<string, string>>(`SELECT * FROM ${table} WHERE ${column} = ?`, id)
const [entry] = rowsOf('journal_entries', 'id')
const entryLines = rowsOf('journal_lines', 'entry_id')
const [audit] = rowsOf('audit_logs', 'entity_id')

function insertRowsOnly(): void {
  db.transaction(() => {
    const entry_id = newRowId('je_', 'journal_entries')
    insertRow('journal_entries', { ...entry, id: entry_id })
    for (const line of entryLines) {
      insertRow('journal_lines', { ...line, id: newRowId('jl_', 'journal_lines'), entry_id })
      db.run('UPDATE accounts SET balance = balance + ? WHERE id = ?', 125.5, line.account_id)
    }
    insertRow('audit_logs', { ...audit, id: newRowId('', 'audit_logs') })
  })
}

compare('Posting an entry of two lines', post, insertRowsOnly, 3)
