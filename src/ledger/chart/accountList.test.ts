import assert from 'node:assert/strict'
import { before, beforeEach, it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { insertEntry, type JournalEntry, writeReversal } from '../journal/writer.ts'
import { getAccountHierarchy, getAccounts } from './accountList.ts'
import { type Account, getAccountByCode, getOrCreateAccount, insertAccount } from './accounts.ts'
import { AccountTree } from './accountTree.ts'
import { reconcileAccountBalances } from './balances.ts'
import { getEligiblePaymentAccounts, validatePaymentAccount } from './paymentAccounts.ts'
import { seedDefaultAccounts } from './template.ts'

const YEARS = { '2025': 1, '2026': 0 }

before(() => {
  for (const [name, is_closed] of Object.entries(YEARS)) {
    const dates = { start_date: `${name}-01-01`, end_date: `${name}-12-31` }
    insertRow('fiscal_years', {
      id: name,
      company_id: COMPANY,
      name,
      ...dates,
      is_closed,
      is_active: !is_closed,
    })
  }
})

beforeEach(() => {
  db.exec('DELETE FROM journal_entries; DELETE FROM accounts;')
  settings.remove(COMPANY, 'viewing_fiscal_year_id')
  seedDefaultAccounts(COMPANY)
})

const account = (code: string): Account => getAccountByCode(COMPANY, code) as Account

let number = 0

/** A cash sale. */
function sell(date: string, amount: number, cash = '121000'): string {
  const entry_number = `JE-${++number}`
  const header = { company_id: COMPANY, entry_number, date, description: 'مبيعات', reference_type: 'SALES' }
  return insertEntry({ ...header, created_by: null }, [
    { account_id: account(cash).id, debit: amount },
    { account_id: account('411000').id, credit: amount },
  ])
}

const shown = (code: string, asOf?: string, fiscalYearId?: string) => {
  const found = getAccounts(COMPANY, asOf, { fiscalYearId }).find((one) => one.code === code)
  return found && `${found.balance} ${found.net_debit} ${found.balance_text}`
}

it('shows the total of a group and the own balance of an account, by year and date', () => {
  sell('2025-06-30', 500)
  sell('2026-01-10', 1000)
  sell('2026-02-10', 250.5, '121004')
  const reversed = sell('2026-02-11', 99)
  writeReversal(
    db.get<JournalEntry>('SELECT * FROM journal_entries WHERE id = ?', reversed) as JournalEntry,
    {
      date: '2026-02-12',
      reason: 'خطأ',
      authorizedBy: 'سلمى',
    },
  )

  assert.equal(shown('1'), '1250.5 1250.5 رصيد مدين: EGP 1,250.50')
  assert.equal(shown('121000'), '1000 1000 رصيد مدين: EGP 1,000.00')
  assert.equal(shown('4'), '1250.5 -1250.5 رصيد دائن: EGP 1,250.50')
  assert.equal(shown('23'), '0 0 الرصيد: EGP 0.00')
  assert.equal(shown('1', ' 2026-01-31T10:00'), '1000 1000 رصيد مدين: EGP 1,000.00')
  assert.equal(shown('1', '2026-12-31', '2025'), '500 500 رصيد مدين: EGP 500.00')
  assert.equal(shown('1', '2026-12-31', 'ALL'), '1750.5 1750.5 رصيد مدين: EGP 1,750.50')

  // An account with entries keeps its own balance when it becomes a group.
  updateRow('accounts', account('121004').id, { parent_id: account('121000').id })
  assert.equal(shown('121000'), '1000 1000 رصيد مدين: EGP 1,000.00')
  updateRow('accounts', account('121000').id, { is_posting: 0, is_parent: 1 })
  assert.equal(shown('121000'), '1250.5 1250.5 رصيد مدين: EGP 1,250.50')
})

it('stores balances over all years, even while a single year is viewed', () => {
  sell('2025-06-30', 500)
  sell('2026-01-10', 1000)
  updateRow('accounts', account('125001').id, { balance: 12 })
  settings.write(COMPANY, 'viewing_fiscal_year_id', '2025', 'general')
  const kept = () => ['121000', '411000', '125001'].map((code) => account(code).balance)
  const cash = getEligiblePaymentAccounts(COMPANY).find(({ code }) => code === '121000')
  assert.deepEqual([shown('121000'), cash?.balance], ['500 500 رصيد مدين: EGP 500.00', 500])
  assert.deepEqual(kept(), [1500, 1500, 12])
  assert.equal(reconcileAccountBalances(COMPANY).reconciledCount, 1)
  assert.deepEqual(kept(), [1500, 1500, 0])
})

it('shows the balance of the party without fiscal years and movements', () => {
  db.exec('UPDATE fiscal_years SET company_id = "comp_delta"'.replaceAll('"', "'"))
  try {
    const link = (table: string, code: string, balance: number) =>
      insertRow(table, {
        id: `${table}1`,
        company_id: COMPANY,
        name: 'س',
        account_id: account(code).id,
        balance,
      })
    link('customers', '122000', 70)
    link('suppliers', '231000', 30)
    updateRow('accounts', account('125001').id, { balance: 5 })
    assert.equal(shown('122', '2026-01-01'), '70 70 رصيد مدين: EGP 70.00')
    assert.equal(shown('23', '2026-01-01'), '30 -30 رصيد دائن: EGP 30.00')
    assert.equal(shown('125001', '2026-01-01'), '0 0 الرصيد: EGP 0.00')
    reconcileAccountBalances(COMPANY)
    assert.deepEqual(
      ['122000', '231000', '125001'].map((code) => account(code).balance),
      [70, 30, 0],
    )
  } finally {
    db.run('UPDATE fiscal_years SET company_id = ?', COMPANY)
    db.exec('DELETE FROM customers; DELETE FROM suppliers;')
  }
})

it('handles a loop in the stored tree', () => {
  updateRow('accounts', account('12').id, { parent_id: account('121').id })
  sell('2026-01-10', 100)
  assert.equal(shown('121'), '100 100 رصيد مدين: EGP 100.00')
  assert.equal(getAccountHierarchy(COMPANY).length, 4)
  const tree = new AccountTree([account('12'), account('121')])
  assert.deepEqual([tree.path(account('121')).size, tree.isLooped(account('121'))], [2, true])
})

it('accepts only active cash and bank accounts below 121 for payments', () => {
  const branch = insertAccount(COMPANY, {
    code: '1219',
    name_ar: 'خزائن الفروع',
    type: 'ASSET',
    category: 'CASH',
    parent_id: account('121').id,
    is_parent: 1,
    is_posting: 0,
  })
  const deep = { code: '12190', name_ar: 'خزينة طنطا', type: 'ASSET', category: 'CASH' } as const
  insertAccount(COMPANY, { ...deep, parent_id: branch.id })
  updateRow('accounts', account('121005').id, { is_active: 0 })
  const codes = (selected?: string) => getEligiblePaymentAccounts(COMPANY, selected).map(({ code }) => code)
  const eligible = ['121000', '121001', '121002', '121003', '121004', '121006', '12190']
  assert.deepEqual(codes(), eligible)
  assert.deepEqual(codes(account('121000').id), eligible)
  const [old] = getEligiblePaymentAccounts(COMPANY, account('121005').id)
  assert.equal(old?.name_ar, 'البنك - حساب العملات الأجنبية (حساب تاريخي / غير متاح للدفع الجديد)')
  assert.equal(old?.is_historical_only, true)

  assert.equal(validatePaymentAccount(COMPANY, account('12190').id).code, '12190')
  const refused: [id: unknown, RegExp][] = [
    ['', /يرجى اختيار/],
    ['none', /غير موجود بالنظام/],
    [account('121005').id, /معطل حالياً/],
    [branch.id, /حساب رئيسي تجميعي/],
    [account('125000').id, /غير صالح/],
  ]
  for (const [id, message] of refused) assert.throws(() => validatePaymentAccount(COMPANY, id), message)
})

it('finds, replaces or creates an account by its code', () => {
  const ask = (code: string, category: string | null = null) =>
    getOrCreateAccount(COMPANY, { code, name_ar: 'حساب', type: 'ASSET', category })
  assert.equal(ask('1010').code, '121000')
  assert.equal(ask('1020').code, '121004')
  db.exec("DELETE FROM accounts WHERE code IN ('121000', '121004')")
  updateRow('accounts', account('121001').id, { is_active: 0 })
  assert.equal(ask('1010', 'CASH').code, '121002')
  const made = ask('1010')
  assert.deepEqual(
    [made.code, made.name_en, made.parent_id, made.is_system],
    ['1010', 'حساب', account('121').id, 1],
  )
  assert.equal(ask('1010').id, made.id)
})
