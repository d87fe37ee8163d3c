/** Charts of accounts as earlier versions left them, for tests of the migrations that repair them. */
import { afterEach, beforeEach } from 'node:test'
import { db } from '../src/db/connections.ts'
import { GROUP, POSTING } from '../src/db/migrations/chart.ts'
import { MIGRATIONS } from '../src/db/migrations/registry.ts'
import { insertRow, updateRow } from '../src/db/rows.ts'
import type { Row } from '../src/db/sql.ts'

/** Two companies without accounts. Each test runs in a transaction that is rolled back. */
export const OLD_COMPANY = 'comp_old'
export const OTHER_OLD_COMPANY = 'comp_old_too'

beforeEach(() => {
  db.exec('BEGIN')
  for (const id of [OLD_COMPANY, OTHER_OLD_COMPANY]) insertRow('companies', { id, name: id })
})
afterEach(() => db.exec('ROLLBACK'))

/** Runs the migrations from version `first` to `last`. */
export function migrate(first: number, last = first): void {
  for (const { version, up } of MIGRATIONS) {
    if (version >= first && version <= last) up(db.getDatabase())
  }
}

const KINDS = { group: GROUP, posting: POSTING, closed: { is_parent: 0, is_posting: 0, is_active: 0 } }

/** Accounts by code, each with its kind and the code of its parent: `{ 12: 'group', 123: 'group 12' }`. */
export type Chart = Readonly<Record<string, string>>

/** Adds accounts. The id of each is its code, followed by an apostrophe in the other company. */
export function addChart(chart: Chart, company = OLD_COMPANY): void {
  const idOf = (code: string) => (company === OLD_COMPANY ? code : `${code}'`)
  const entries = Object.entries(chart).map(([code, account]) => [code, ...account.split(' ')] as const)
  for (const [code, kind] of entries) {
    const values = KINDS[kind as keyof typeof KINDS]
    insertRow('accounts', { id: idOf(code), company_id: company, code, name_ar: `حساب ${code}`, ...values })
  }
  for (const [code, , above] of entries)
    if (above) updateRow('accounts', idOf(code), { parent_id: idOf(above) })
}

/** Reads the current chart in the same form. */
export function chartOf(company = OLD_COMPANY): Chart {
  const accounts = db.all<{ code: string; kind: string; above: string | null }>(
    `SELECT account.code, above.code AS above, CASE WHEN account.is_parent THEN 'group'
       WHEN account.is_posting AND account.is_active THEN 'posting' ELSE 'closed' END AS kind
     FROM accounts account LEFT JOIN accounts above ON above.id = account.parent_id
     WHERE account.company_id = ?`,
    company,
  )
  return Object.fromEntries(
    accounts.map(({ code, kind, above }) => [code, above ? `${kind} ${above}` : kind]),
  )
}

export function addRows(table: string, rows: Readonly<Record<string, Row>>): void {
  for (const [id, row] of Object.entries(rows)) insertRow(table, { id, company_id: OLD_COMPANY, ...row })
}

/** Posts an entry with a line for each of the accounts. */
export function postTo(...accounts: readonly string[]): void {
  insertRow('journal_entries', { id: `je_${accounts}`, company_id: OLD_COMPANY, status: 'POSTED' })
  for (const account_id of accounts)
    insertRow('journal_lines', { id: `jl_${account_id}`, entry_id: `je_${accounts}`, account_id, debit: 1 })
}

/** For each row of a table, the code of the account that it is linked to. */
export function linkedAccountCodes(
  table: 'customers' | 'employees' | 'suppliers' | 'warehouses',
): Record<string, unknown> {
  const rows = db.all<{ id: string; code: string | null }>(
    `SELECT party.id, accounts.code FROM ${table} party LEFT JOIN accounts ON accounts.id = party.account_id
     WHERE party.company_id IN (?, ?)`,
    OLD_COMPANY,
    OTHER_OLD_COMPANY,
  )
  return Object.fromEntries(rows.map(({ id, code }) => [id, code]))
}

/** The Arabic and English names of accounts. */
export function namesOf(...codes: readonly string[]): unknown[] {
  return codes.map((code) => {
    const sql = 'SELECT name_ar, name_en FROM accounts WHERE company_id = ? AND code = ?'
    return Object.values(db.get(sql, OLD_COMPANY, code) ?? {})
  })
}

export function deletedCodes(company = OLD_COMPANY): unknown[] {
  const rows = db.all('SELECT code FROM deleted_account_codes WHERE company_id = ? ORDER BY code', company)
  return rows.map(({ code }) => code)
}
