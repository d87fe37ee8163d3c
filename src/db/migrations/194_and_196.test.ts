import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import { insertAccount } from '../../ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { db } from '../connections.ts'
import { insertRow } from '../rows.ts'
import { v194 } from './194_kinds_of_payment_accounts.ts'
import { v196 } from './196_accounts_added_again.ts'

const account = (code: string) =>
  db.get<{ id: string; category: string }>('SELECT * FROM accounts WHERE code = ?', code)

it('migration 194 stores which accounts are cash boxes and banks, by the names and codes of that time', () => {
  seedDefaultAccounts(COMPANY)
  const standard = () => db.all('SELECT code, category FROM accounts ORDER BY code')
  const before = standard()
  db.transaction(() => v194.up(db.getDatabase()))
  assert.deepEqual(standard(), before)

  const accounts = [
    ['1217', '121', 'مصرف الراجحي', 'GENERAL', 'BANK'],
    ['1218', '121', 'خزينة الفرع', null, 'CASH'],
    ['1219', '121', 'CIB', ' bank ', 'BANK'],
    ['12110', '121', 'فودافون كاش', 'محافظ', 'محافظ'],
    ['12700', '127', 'شيكات البنك الأهلي', 'GENERAL', 'GENERAL'],
  ] as const
  for (const [code, parent, name_ar, category] of accounts)
    insertAccount(COMPANY, {
      code,
      known_as: '',
      name_ar,
      category,
      type: 'ASSET',
      parent_id: account(parent)?.id,
    })
  db.run("UPDATE accounts SET category = NULL WHERE code = '121004'")
  db.transaction(() => v194.up(db.getDatabase()))
  for (const [code, , name, , category] of accounts) assert.equal(account(code)?.category, category, name)
  assert.equal(account('121004')?.category, 'BANK')
})

it('migration 196 recognises accounts that were deleted and added again, but no other use of their codes', () => {
  const added = [
    // Deleted and added again below its group or below another one, never deleted, and deleted while another account has
    // its code.
    ['321000', '321', true, null],
    ['325000', '327', true, ''],
    ['32777', '327', false, ''],
    ['328000', '328', true, ''],
  ] as const
  db.run("UPDATE accounts SET code = 'MOVED', known_as = '328000' WHERE code = '328000'")
  for (const [code, parent, isDeleted] of added) {
    db.run('DELETE FROM accounts WHERE code = ?', code)
    if (isDeleted) insertRow('deleted_account_codes', { company_id: COMPANY, code })
    const parent_id = account(parent)?.id
    insertAccount(COMPANY, {
      code,
      known_as: '',
      name_ar: 'مرتبات',
      type: 'EXPENSE',
      category: null,
      parent_id,
    })
  }
  db.transaction(() => v196.up(db.getDatabase()))
  for (const [code, , , known_as] of added)
    assert.deepEqual(db.get('SELECT known_as FROM accounts WHERE code = ?', code), { known_as }, code)
})
