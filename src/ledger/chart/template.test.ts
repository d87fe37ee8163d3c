import assert from 'node:assert/strict'
import { beforeEach, it } from 'node:test'
import { ADMIN, COMPANY, OTHER_COMPANY } from '../../../tests/company.ts'
import { ctxOf } from '../../../tests/users.ts'
import { db } from '../../db/connections.ts'
import { readAccounts } from './accountList.ts'
import {
  type Account,
  type AccountType,
  getAccountByCode,
  insertAccount,
  LEGACY_ACCOUNT_CODE_MAP,
  LEGACY_PARENT_CODE_MAP,
  type NewAccount,
  ROOT_CODES,
} from './accounts.ts'
import { AccountTree } from './accountTree.ts'
import { rememberDeletedCode } from './codes.ts'
import { ensureAccount } from './guaranteed.ts'
import { GUARANTEED, type GuaranteedCode } from './guaranteedChart.ts'
import {
  completeChart,
  executeMergeChartOfAccounts,
  previewMergeChartOfAccounts,
  seedDefaultAccounts,
} from './template.ts'
import { UNIVERSAL_CHART_OF_ACCOUNTS } from './templateChart.ts'

beforeEach(() => db.exec('DELETE FROM accounts; DELETE FROM deleted_account_codes;'))

const byCode = new Map(UNIVERSAL_CHART_OF_ACCOUNTS.map((account) => [account.code, account]))

const parentCode = (code: string, companyId = COMPANY): string | undefined => {
  const accounts = readAccounts(companyId)
  const account = accounts.find((one) => one.code === code)
  return account && new AccountTree(accounts).parent(account)?.code
}

const add = (code: string, row: Partial<NewAccount> = {}): Account =>
  insertAccount(COMPANY, { code, name_ar: `حساب ${code}`, type: 'ASSET', category: null, ...row })

const removeAccount = (code: string) => {
  const { id } = getAccountByCode(COMPANY, code) as Account
  db.run('UPDATE accounts SET parent_id = NULL WHERE parent_id = ?', id)
  db.run('DELETE FROM accounts WHERE id = ?', id)
}

it('the template is a complete chart with all accounts that the program looks up by code', () => {
  const chart = UNIVERSAL_CHART_OF_ACCOUNTS
  for (const names of [chart.map(({ name_ar }) => name_ar), chart.map(({ name_en }) => name_en)])
    assert.deepEqual(
      names.filter((name, i) => !name || names.indexOf(name) !== i),
      [],
    )
  assert.equal(byCode.size, chart.length)

  for (const [i, { code, type, parent_code = '' }] of chart.entries()) {
    if (ROOT_CODES.includes(code)) {
      assert.equal(parent_code, '')
      continue
    }
    const parent = chart.findIndex((one) => one.code === parent_code)
    assert.ok(parent >= 0 && parent < i, `${code} comes after its parent`)
    assert.ok(
      code.startsWith(parent_code) || LEGACY_ACCOUNT_CODE_MAP.has(code),
      `${code} below ${parent_code}`,
    )
    assert.ok(type === chart[parent]?.type || code === '21', `${code} has the type of ${parent_code}`)
  }

  const groups =
    '1 2 3 4 11 12 21 23 31 32 41 121 122 122000 122001 123 231 231000 231001 232 233 233001 235 311 412'
  const posting = `124000 125000 125001 211000 211002 233000 233002 311004 311005 311006 320000 321000 321001 321002
    321003 321004 322000 323000 324000 325000 329000 411000 411001 411002 421000 422001 1250 123000`
  const flags = (codes: string) =>
    new Set(codes.split(/\s+/).map((code) => `${byCode.get(code)?.is_parent}${byCode.get(code)?.is_posting}`))
  assert.deepEqual(flags(groups), new Set(['10']))
  assert.deepEqual(flags(posting), new Set(['01']))
  const inCategory = (category: string) =>
    chart.filter((account) => account.category === category).map(({ code }) => code)
  assert.deepEqual(inCategory('CASH'), ['121000', '121001', '121002', '121003'])
  assert.deepEqual(inCategory('BANK'), ['121004', '121005', '121006'])
  for (const code of [...LEGACY_ACCOUNT_CODE_MAP.values(), ...LEGACY_PARENT_CODE_MAP.values()])
    assert.ok(byCode.has(code), code)
})

it('postings find all their accounts in the template without changing it', () => {
  seedDefaultAccounts(COMPANY)
  const chart = readAccounts(COMPANY)
  const codes = Object.keys(GUARANTEED) as GuaranteedCode[]
  const found = codes.map((code) => [code, ensureAccount(COMPANY, code).code])
  // The template has its own accounts for discounts received and production variances.
  const standIns: Partial<Record<GuaranteedCode, string>> = { 512001: '422001', 5030: '311005' }
  const expected = codes.map((code) => [code, standIns[code] ?? code])
  assert.deepEqual(found, expected)
  assert.deepEqual(readAccounts(COMPANY), chart)
})

it('creates the template once, even if another company uses the same ids', () => {
  const twin = `x${COMPANY.slice(-6)}`
  db.run(
    `INSERT INTO companies (id, name, slug) VALUES (?, 'شركة توأم', 'twin') ON CONFLICT DO NOTHING`,
    twin,
  )
  for (const company of [COMPANY, twin]) {
    assert.equal(seedDefaultAccounts(company).count, byCode.size)
    assert.equal(seedDefaultAccounts(company).count, undefined)
    const accounts = readAccounts(company)
    assert.equal(accounts.length, byCode.size)
    const ids = new Set(accounts.map(({ id }) => id))
    const strange = accounts.filter(({ parent_id }) => parent_id && !ids.has(parent_id))
    assert.deepEqual(strange, [])
    assert.equal(new AccountTree(accounts).roots.length, 4)
  }
  assert.ok(db.get('SELECT 1 FROM accounts WHERE id = ?', `acc_${COMPANY.slice(-4)}_121000`))
})

it('repairs a damaged tree without moving accounts that have a parent', () => {
  seedDefaultAccounts(COMPANY)
  removeAccount('3')
  removeAccount('329002')
  rememberDeletedCode(COMPANY, '329002')
  const groups: readonly (readonly [code: string, type: AccountType, group: string])[] = [
    ['1010', 'ASSET', '121'],
    ['5030', 'EXPENSE', '311'],
    ['411000', 'REVENUE', '411'],
    ['7001', 'ASSET', '12'],
    ['5999', 'EXPENSE', '31'],
    ['39', 'EXPENSE', '32'],
    ['2999', 'LIABILITY', '23'],
    ['49', 'REVENUE', '41'],
    // If the first digit belongs to another type, the type decides.
    ['3101', 'EQUITY', '21'],
    ['4101', 'EXPENSE', '32'],
    ['5030-1', 'ASSET', '12'],
  ]
  db.run("DELETE FROM accounts WHERE code = '411000'")
  for (const [code, type] of groups) add(code, { type })
  const elsewhere = getAccountByCode(COMPANY, '125')?.id
  db.run("UPDATE accounts SET parent_id = ? WHERE code = '121003'", elsewhere)

  completeChart(COMPANY)

  for (const [code, , group] of groups) assert.equal(parentCode(code), group, code)
  assert.equal(getAccountByCode(COMPANY, '3')?.id, `acc_${COMPANY.slice(-6)}_3`)
  assert.equal(parentCode('31'), '3')
  assert.equal(parentCode('121003'), '125')
  assert.equal(getAccountByCode(COMPANY, '329002'), undefined)
})

it('never puts a group below itself', () => {
  seedDefaultAccounts(COMPANY)
  const idOf = (code: string) => getAccountByCode(COMPANY, code)?.id
  db.run("UPDATE accounts SET parent_id = ? WHERE code = '1'", idOf('121'))
  db.run("UPDATE accounts SET parent_id = NULL WHERE code = '12'")
  completeChart(COMPANY)
  assert.equal(parentCode('12'), undefined)
})

it('merging adds missing accounts, including deleted ones, and changes no others', () => {
  const old = add('1010', { balance: 75 })
  const cash = add('121', { name_ar: 'خزائن الشركة', balance: 20 })
  rememberDeletedCode(COMPANY, '329002')

  const preview = previewMergeChartOfAccounts(COMPANY)
  assert.deepEqual(
    preview.existing.map(({ code, suggestedCode }) => [code, suggestedCode]),
    [
      ['1010', '121000'],
      ['121', null],
    ],
  )
  assert.equal(preview.toAddCount, byCode.size - 1)
  assert.ok(preview.toAdd.some(({ code }) => code === '329002'))

  const ctx = ctxOf(ADMIN)
  const first = executeMergeChartOfAccounts(ctx)
  assert.deepEqual([first.addedCount, first.linkedCount], [byCode.size - 1, byCode.size - 4])
  const second = executeMergeChartOfAccounts(ctx)
  assert.deepEqual([second.addedCount, second.linkedCount], [0, 0])

  assert.deepEqual(getAccountByCode(COMPANY, '1010'), old)
  const group = { parent_id: getAccountByCode(COMPANY, '12')?.id, is_parent: 1, is_posting: 0 }
  assert.deepEqual(getAccountByCode(COMPANY, '121'), { ...cash, ...group })
  assert.equal(readAccounts(OTHER_COMPANY).length, 0)
})
