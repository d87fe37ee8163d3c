import assert from 'node:assert/strict'
import { beforeEach, it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import { type Account, getAccount, getAccountByCode, insertAccount } from './accounts.ts'
import * as guaranteed from './guaranteed.ts'
import { GUARANTEED, type GuaranteedCode } from './guaranteedChart.ts'
import { seedDefaultAccounts } from './template.ts'

beforeEach(() => db.exec('DELETE FROM accounts; DELETE FROM deleted_account_codes;'))

const codes = () =>
  db.all<{ code: string }>('SELECT code FROM accounts ORDER BY rowid').map(({ code }) => code)

/** The codes of an account and its ancestors. */
function path(account?: Account): string {
  const parent = account?.parent_id ? getAccount(COMPANY, account.parent_id) : undefined
  return `${parent ? `${path(parent)} > ` : ''}${account?.code}`
}

function add(code: string, row: Row = {}): Account {
  const { id } = insertAccount(COMPANY, { code, name_ar: code, type: 'ASSET', category: null })
  updateRow('accounts', id, row)
  return getAccount(COMPANY, id) as Account
}

it('creates only the accounts that a posting needs in an empty chart', () => {
  const made: [(companyId: string) => Account, string][] = [
    [guaranteed.ensureCustomerParentAccount, '122 > 122000'],
    [guaranteed.ensureSupplierParentAccount, '231 > 231000'],
    [guaranteed.ensureCustomerAdvanceParentAccount, '233 > 233001'],
    [guaranteed.ensureWarehouseParentAccount, '12 > 123'],
    [guaranteed.ensureEmployeeParentAccount, '23 > 235'],
    [guaranteed.ensureCogsPostingAccount, '3 > 311 > 311006'],
    [guaranteed.ensureSalesReturnsPostingAccount, '411001'],
    [guaranteed.ensurePurchaseReturnsPostingAccount, '3 > 311 > 311004'],
    [guaranteed.ensureAllowedDiscountAccount, '411002'],
    [guaranteed.ensureReceivedDiscountAccount, '512001'],
  ]
  for (const [ensure, expected] of made) assert.equal(path(ensure(COMPANY)), expected)
  const accounts = codes()
  for (const [ensure, expected] of made) assert.equal(path(ensure(COMPANY)), expected)
  assert.deepEqual(codes(), accounts)
  assert.equal(new Set(accounts).size, accounts.length)
})

it('finds all guaranteed accounts in the chart of a new company', () => {
  seedDefaultAccounts(COMPANY)
  const accounts = () => db.all('SELECT * FROM accounts')
  const before = accounts()
  for (const code of Object.keys(GUARANTEED) as GuaranteedCode[]) guaranteed.ensureAccount(COMPANY, code)
  assert.deepEqual(accounts(), before)
})

it('puts foreign customers and suppliers, and the government, into separate groups', () => {
  const { ensureCustomerParentAccount: customers, ensureSupplierParentAccount: suppliers } = guaranteed
  const groups = ['LOCAL', 'PRIVATE', '', null, 'government', ' Foreign ', 'قطاع حكومي', 'أجنبي'].map(
    (sector) => [customers(COMPANY, sector).code, suppliers(COMPANY, sector).code],
  )
  const home = ['122000', '231000']
  const abroad = ['122001', '231001']
  const government = ['122001', '231000']
  assert.deepEqual(groups, [home, home, home, home, government, abroad, government, abroad])
})

it('repairs an existing account as far as postings require', () => {
  const elsewhere = add('9').id
  const wrong = { name_ar: 'اسم آخر', name_en: 'Another', parent_id: elsewhere, is_parent: 0, is_posting: 1 }
  const right: [GuaranteedCode, string, string][] = [
    ['122000', 'عملاء محليون', '122 > 122000'],
    ['231000', 'اسم آخر', '231 > 231000'],
    ['123', 'اسم آخر', '9 > 123'],
    ['235', 'اسم آخر', '9 > 235'],
  ]
  for (const [code, name, parents] of right) {
    const { id } = add(code, wrong)
    const account = guaranteed.ensureAccount(COMPANY, code)
    assert.deepEqual(account, getAccount(COMPANY, id))
    assert.deepEqual([account.name_ar, path(account)], [name, parents])
    assert.deepEqual([account.is_parent, account.is_posting], [1, 0])
  }
  updateRow('accounts', getAccountByCode(COMPANY, '235')?.id as string, { parent_id: null })
  assert.equal(path(guaranteed.ensureEmployeeParentAccount(COMPANY)), '23 > 235')

  const { id } = add('311006', { is_parent: 1, is_posting: 0 })
  const { is_parent, is_posting, ...cogs } = guaranteed.ensureCogsPostingAccount(COMPANY)
  assert.deepEqual([cogs.id, is_parent, is_posting], [id, 0, 1])
})

it('uses another account with the same purpose without changing it', () => {
  const { ensureAllowedDiscountAccount: allowed, ensureSalesReturnsPostingAccount: returns } = guaranteed
  const group = { is_parent: 1, is_posting: 0 }
  add('411001x', { ...group, name_ar: 'مردودات مبيعات' })
  const byName = add('4199', { name_ar: 'مردودات مبيعات الفروع' })
  assert.deepEqual(returns(COMPANY), byName)

  const discount = add('4198', { name_ar: 'خصم مسموح به للعملاء' })
  assert.deepEqual(allowed(COMPANY), discount)
  const own = add('411002', group)
  assert.deepEqual(allowed(COMPANY), { ...own, is_parent: 0, is_posting: 1 })
  updateRow('accounts', own.id, group)
  const other = add('412')
  assert.deepEqual(allowed(COMPANY), other)
})

it('posts stock without a warehouse to the first inventory account, or to the group', () => {
  const inventory = guaranteed.ensureInventoryPostingAccount(COMPANY)
  assert.equal(inventory.code, '123')
  for (const code of ['123004', '123001']) add(code, { parent_id: inventory.id })
  assert.equal(guaranteed.ensureInventoryPostingAccount(COMPANY).code, '123001')
})
