import assert from 'node:assert/strict'
import { it } from 'node:test'
import { ADMIN, COMPANY, OTHER_COMPANY } from '../../tests/company.ts'
// Importing this module fills every table for both companies.
import { companyTables, readOtherCompanyRows } from '../../tests/otherCompany.ts'
import { ctxOf } from '../../tests/users.ts'
import { hashPassword } from '../access/passwords.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { getAccount, insertAccount } from '../ledger/chart/accounts.ts'
import { OPERATIONAL_TABLES, resetBusinessData } from './reset.ts'

/**
 * The tables that a reset keeps. Every table with rows of a company must be either here or in
 * `OPERATIONAL_TABLES`.
 */
const KEPT = `
  account_financial_mappings accounting_periods accounts admin_company_assignments audit_logs branches
  company_deletion_tombstones company_remote_commands company_settings cost_centers deleted_account_codes departments
  company_workstations device_wipe_tombstones fiscal_years form_answers latest_books leave_types
  local_processed_commands notifications pending_local_wipes positions roles salary_components sessions superadmin_audit_logs user_dashboard_preferences
  user_menu_preferences user_permissions users warehouses work_shifts`
  .trim()
  .split(/\s+/)

const count = (table: string, companyId = COMPANY) =>
  db.all(`SELECT 1 FROM "${table}" WHERE company_id = ?`, companyId).length

const reset = (body: object) => resetBusinessData(ctxOf(ADMIN, { ...body }))
const WRONG_PHRASE = /^Refusal: يرجى كتابة نص التأكيد بدقة/

it('every table with rows of a company is either emptied or kept by a reset', () => {
  const unknown = companyTables.filter(
    (table) => !OPERATIONAL_TABLES.includes(table) && !KEPT.includes(table),
  )
  assert.deepEqual(unknown, [])
})

it('a reset deletes the operational data of one company and nothing else', () => {
  db.run('UPDATE accounts SET balance = 50')
  db.run(
    'UPDATE departments SET manager_id = (SELECT id FROM employees e WHERE e.company_id = departments.company_id)',
  )
  const entry = db.get<{ id: string }>('SELECT id FROM journal_entries WHERE company_id = ?', COMPANY)?.id
  insertRow('journal_entries', {
    id: 'reversal',
    company_id: COMPANY,
    entry_number: 'R',
    date: '2026-03-01',
    description: 'x',
    reversal_entry_id: entry,
  })
  db.run("UPDATE journal_entries SET reversal_entry_id = 'reversal' WHERE id = ?", entry)
  const others = readOtherCompanyRows()
  const kept = KEPT.filter((table) => table !== 'audit_logs').map((table) => [table, count(table)])

  for (const confirmation of [undefined, '', 'reset', 'حذف بيانات العمليه'])
    assert.throws(() => reset({ confirmation }), WRONG_PHRASE)
  assert.ok(count('products') > 0)

  assert.equal(reset({ confirmation: ' حذف بيانات العمليات ' }).success, true)
  for (const table of OPERATIONAL_TABLES.filter((name) => companyTables.includes(name)))
    assert.equal(count(table), 0, table)
  for (const table of OPERATIONAL_TABLES.filter((name) => !companyTables.includes(name)))
    assert.equal(db.all(`SELECT 1 FROM "${table}"`).length, 1, `${table} has the other company's row`)
  assert.deepEqual(
    KEPT.filter((table) => table !== 'audit_logs').map((table) => [table, count(table)]),
    kept,
  )
  assert.deepEqual(readOtherCompanyRows(), others)
  assert.deepEqual(db.all('PRAGMA foreign_key_check'), [])
  const balances = (id: string) =>
    db.get('SELECT TOTAL(balance) AS sum FROM accounts WHERE company_id = ?', id)?.sum
  assert.deepEqual([balances(COMPANY), Number(balances(OTHER_COMPANY)) > 0], [0, true])
  assert.ok(
    db.get("SELECT 1 FROM audit_logs WHERE action = 'RESET_BUSINESS_DATA' AND entity_id = ?", COMPANY),
  )
})

it('a reset deletes the accounts of customers and keeps the others of the same kind', () => {
  const create = (name_ar: string, code: string) =>
    insertAccount(COMPANY, { code, name_ar, type: 'ASSET', category: 'RECEIVABLE' }).id
  const theirs = create('مكتبة الأمل', '122999')
  const own = create('عهدة', '122998')
  insertRow('customers', {
    id: 'c9',
    company_id: COMPANY,
    code: 'C9',
    name: 'مكتبة الأمل',
    account_id: theirs,
  })
  reset({ confirmation: 'RESET' })
  assert.deepEqual(
    [theirs, own].map((id) => getAccount(COMPANY, id)?.name_ar),
    [undefined, 'عهدة'],
  )
})

it("a reset requires the manager's password if operations are protected, and works if some tables are missing", () => {
  db.exec('DROP TABLE payroll_adjustments; DROP TABLE production_scrap_logs')
  const settings = { tx_protection_enabled: 'true', tx_protection_password_hash: hashPassword('مدير-1') }
  for (const [setting_key, setting_value] of Object.entries(settings)) {
    db.run('DELETE FROM company_settings WHERE company_id = ? AND setting_key = ?', COMPANY, setting_key)
    insertRow('company_settings', { id: setting_key, company_id: COMPANY, setting_key, setting_value })
  }
  assert.throws(() => reset({ confirmation: 'RESET' }), /محمي بكلمة مرور المدير/)
  assert.throws(() => reset({ confirmation: 'x', managerPassword: 'مدير-1' }), WRONG_PHRASE)
  assert.ok(reset({ confirmationPhrase: 'RESET', managerPassword: 'مدير-1' }).success)
})
