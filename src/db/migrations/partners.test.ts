import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import {
  addChart,
  addRows,
  chartOf,
  deletedCodes,
  linkedAccountCodes,
  migrate,
  namesOf,
  OLD_COMPANY,
  OTHER_OLD_COMPANY,
  postTo,
} from '../../../tests/oldChart.ts'
import { db } from '../connections.ts'
import { blockCodes } from './chart.ts'

const balances = (...codes: string[]) =>
  codes.map(
    (code) =>
      db.get('SELECT balance FROM accounts WHERE company_id = ? AND code = ?', OLD_COMPANY, code)?.balance,
  )

describe('migration 19', () => {
  it('gives every supplier an account in the group for local or foreign suppliers', () => {
    addChart({
      2: 'group',
      23: 'posting 2',
      231: 'posting 2',
      231000: 'posting 2',
      231001: 'group 231000',
      2310001: 'posting 231000',
      2310002: 'posting 231000',
      23100019: 'posting 231000',
      2100: 'posting 2',
      2200: 'posting 2',
    })
    db.exec("UPDATE accounts SET name_ar = 'النور' WHERE code = '2310002'")
    addRows('suppliers', {
      known: { name: 'النور' },
      first: { name: 'الأمل', balance: 75.5 },
      same: { name: 'الأمل' },
      foreign: { name: 'Delta', supplier_type: 'foreign', balance: 'none' },
      external: { name: 'Gamma', supplier_type: 'EXTERNAL' },
      old: { name: 'قديم', account_id: '2100', supplier_type: 'FOREIGN' },
      elsewhere: { name: 'بعيد', account_id: '2200' },
      group: { name: 'عام', account_id: '231' },
      otherGroup: { name: 'آخر', account_id: '231000', supplier_type: 'FOREIGN' },
    })
    migrate(19)
    assert.deepEqual(linkedAccountCodes('suppliers'), {
      known: '2310002',
      first: '23100020',
      same: '23100020',
      foreign: '23100101',
      external: '23100021',
      old: '2100',
      elsewhere: '2200',
      group: '23100022',
      otherGroup: '23100102',
    })
    assert.deepEqual(balances('23100020', '23100101'), [75.5, 0])
    assert.deepEqual(chartOf(), {
      2: 'group',
      23: 'posting 2',
      231: 'group 2',
      231000: 'group 231',
      231001: 'group 231',
      2310001: 'posting 231000',
      2310002: 'posting 231000',
      23100019: 'posting 231000',
      23100020: 'posting 231000',
      23100021: 'posting 231000',
      23100022: 'posting 231000',
      23100101: 'posting 231001',
      23100102: 'posting 231001',
      2100: 'posting 231001',
      2200: 'posting 2',
    })
    assert.deepEqual(chartOf(OTHER_OLD_COMPANY), {
      23: 'group',
      231: 'group 23',
      231000: 'group 231',
      231001: 'group 231',
    })
  })
})

describe('migration 21', () => {
  it('gives every employee an account in the group of employees, the oldest first', () => {
    addChart({ 2: 'group', 23: 'group 2', 233: 'group 23', 2331: 'group 233', 235: 'posting 2' })
    addChart({ 235001: 'posting 235', 235009: 'posting 235' })
    db.exec("UPDATE accounts SET name_ar = 'سلمى' WHERE code IN ('235001', '235009')")
    blockCodes(db.getDatabase(), OLD_COMPANY, '235010')
    addRows('employees', {
      young: { name: 'كريم', created_at: '2025' },
      b: { first_name: ' منى', last_name: 'علي ', created_at: '2024' },
      a: { created_at: '2024' },
      holder: { name: 'سلمى', created_at: '2020', account_id: '235001' },
      namesake: { name: ' سلمى ', created_at: '2021' },
      third: { name: 'سلمى', created_at: '2022' },
      elsewhere: { name: 'بعيد', created_at: '2023', account_id: '2331' },
      group: { name: 'عام', created_at: '2023', account_id: '235' },
    })
    addRows('employees', { alone: { company_id: OTHER_OLD_COMPANY } })
    migrate(21)
    assert.deepEqual(linkedAccountCodes('employees'), {
      holder: '235001',
      namesake: '235009',
      third: '235011',
      elsewhere: '2331',
      group: '235012',
      a: '235013',
      b: '235014',
      young: '235015',
      alone: '235004',
    })
    assert.deepEqual(namesOf('235013', '235014'), [
      ['موظف', 'موظف'],
      ['منى علي', 'منى علي'],
    ])
    const { 235: employees, 2331: moved, 235011: own } = chartOf()
    assert.deepEqual([employees, moved, own], ['group 23', 'posting 235', 'posting 235'])
    assert.deepEqual(chartOf(OTHER_OLD_COMPANY), { 23: 'group', 235: 'group 23', 235004: 'posting 235' })
    assert.deepEqual(deletedCodes(), ['235000', '235001', '235002', '235003', '235010'])
  })

  it('only blocks codes in a company without accounts and employees', () => {
    migrate(21)
    assert.deepEqual(chartOf(), {})
    assert.deepEqual(deletedCodes(), ['235000', '235001', '235002', '235003'])
  })
})

describe('migration 22', () => {
  it('gives customers that share an account their own, except for the oldest', () => {
    addChart({ 122: 'group', 122000: 'posting 122', 1220005: 'posting 122000', 122000007: 'posting 122000' })
    addChart({ 122001: 'posting 122', 1100: 'posting', 231000: 'posting' })
    addChart({ 1100: 'posting', 122000: 'group' }, OTHER_OLD_COMPANY)
    db.exec("UPDATE accounts SET balance = 900 WHERE code = '1100'")
    addRows('customers', {
      late: { name: 'ج', created_at: '2023', account_id: '1100', balance: 40 },
      early: { name: 'أ', created_at: '2021', account_id: '1100', balance: 10 },
      public: { created_at: '2022', account_id: '1100', sector: 'جهة حكومية' },
      abroad: { created_at: '2024', account_id: '1100', sector: ' foreign ' },
      alone: { account_id: '1220005' },
      none: { account_id: null },
      none2: { account_id: null },
    })
    const company_id = OTHER_OLD_COMPANY
    addRows('customers', {
      first: { company_id, created_at: '1', account_id: "1100'" },
      noGroup: { company_id, created_at: '2', account_id: "1100'", sector: 'EXTERNAL' },
    })
    migrate(22)
    assert.deepEqual(linkedAccountCodes('customers'), {
      early: '1100',
      late: '122000008',
      public: '122001001',
      abroad: '122001002',
      alone: '1220005',
      none: null,
      none2: null,
      first: '1100',
      noGroup: '1100',
    })
    assert.deepEqual(balances('1100', '122000008'), [900, 40])
    assert.deepEqual(namesOf('122000', '122001', '122001001', '231000'), [
      ['عملاء محليون', 'Local Customers'],
      ['عملاء خارجيون', 'External Customers'],
      ['عميل', 'Customer'],
      ['حساب 231000', null],
    ])
    assert.equal(chartOf()[231000], 'group')
  })
})

describe('migration 23', () => {
  it('deletes the collective account 2310010, or deactivates it if it is used', () => {
    addChart({ 231: 'group', 231001: 'posting 231', 2310010: 'posting 231001', 1220010: 'posting' })
    addChart({ 2310010: 'posting' }, OTHER_OLD_COMPANY)
    addRows('suppliers', { s: { company_id: OTHER_OLD_COMPANY, account_id: "2310010'" } })
    migrate(23)
    assert.deepEqual(chartOf(), { 231: 'group', 231001: 'group 231', 1220010: 'posting' })
    assert.deepEqual(chartOf(OTHER_OLD_COMPANY), { 2310010: 'closed' })
    assert.deepEqual([deletedCodes(), deletedCodes(OTHER_OLD_COMPANY)], [['2310010'], []])
    assert.deepEqual(namesOf('1220010', '231001'), [
      ['عملاء خارجيون (متنوعون)', 'External Customers (Sundry)'],
      ['موردون خارجيون', 'Foreign Suppliers'],
    ])
  })
})

describe('migration 24', () => {
  it('reserves the codes of collective accounts for these', () => {
    addChart({
      122: 'group',
      122000: 'group',
      122001: 'group 122000',
      1220000: 'posting 122',
      1221000: 'posting 122001',
      1221001: 'posting 122001',
      1220010: 'group 122',
      231001: 'group',
      2311000: 'closed',
    })
    db.exec("UPDATE accounts SET name_ar = 'موردون متنوعون', balance = 5 WHERE code = '2311000'")
    blockCodes(db.getDatabase(), OLD_COMPANY, '1221000', '1221002', '2311000')
    postTo('1220010')
    migrate(24)
    assert.deepEqual(chartOf(), {
      122: 'group',
      122000: 'group 122',
      122001: 'group 122',
      1220000: 'posting 122000',
      1221000: 'posting 122001',
      1221001: 'posting 122001',
      1221003: 'posting 122001',
      231001: 'group',
      2311000: 'posting 231001',
    })
    assert.deepEqual(deletedCodes(), ['1221002'])
    assert.deepEqual(namesOf('1221000', '1221003', '2311000'), [
      ['عملاء خارجيون (متنوعون)', 'External Customers (Sundry)'],
      ['حساب 1221000', null],
      ['موردون خارجيون (متنوعون)', 'Foreign Suppliers (Sundry)'],
    ])
    assert.deepEqual(balances('2311000'), [5])
    assert.equal(
      db.get('SELECT code FROM journal_lines JOIN accounts a ON a.id = account_id')?.code,
      '1221000',
    )
  })

  it('never gives two accounts the same code', () => {
    addChart({ 122001: 'group', 1220010: 'posting 122001', 1221000: 'posting 122001' })
    db.exec("UPDATE accounts SET name_ar = 'عملاء متنوعون' WHERE code = '1221000'")
    migrate(24)
    assert.deepEqual(chartOf(), { 122001: 'group', 1220010: 'posting 122001', 1221000: 'posting 122001' })
  })
})

describe('migration 31', () => {
  it('releases the first codes of customers and suppliers, and ensures the account for the cost of goods sold', () => {
    addChart({ 3: 'group', 31: 'posting 3', 311006: 'group 31', 122000: 'posting', 1220000: 'group' })
    addChart({ 231000: 'posting', 2310000: 'group', 23100001: 'posting 2310000' })
    blockCodes(db.getDatabase(), OLD_COMPANY, '1220001', '1220004', '2310003')
    migrate(31)
    assert.deepEqual(chartOf(), {
      3: 'group',
      31: 'posting 3',
      311: 'group 31',
      311006: 'posting 311',
      122000: 'group',
      1220000: 'posting',
      231000: 'group',
      2310000: 'group',
      23100001: 'posting 2310000',
    })
    assert.deepEqual(chartOf(OTHER_OLD_COMPANY), { 31: 'group', 311: 'group 31', 311006: 'posting 311' })
    assert.deepEqual(deletedCodes(), ['1220004'])
    assert.deepEqual(namesOf('311006'), [['حساب 311006', null]])
  })
})

describe('migration 32', () => {
  it('deletes empty rent accounts, and releases codes of customers without entries', () => {
    addChart({ 324001: 'group', 3240010: 'posting 324001', 324002: 'group', 3240020: 'posting 324002' })
    addChart({ 3240010: 'posting', 1220007: 'posting' }, OTHER_OLD_COMPANY)
    db.exec(`UPDATE accounts SET balance = 10 WHERE id = '3240020'`)
    blockCodes(db.getDatabase(), OLD_COMPANY, '122000', '1220000', '1220007', '1220008', '2310001')
    postTo("1220007'", "3240010'")
    migrate(32)
    assert.deepEqual(chartOf(), { 324001: 'posting', 324002: 'group', 3240020: 'posting 324002' })
    assert.deepEqual(chartOf(OTHER_OLD_COMPANY), { 3240010: 'posting', 1220007: 'posting' })
    assert.deepEqual(deletedCodes(), ['122000', '1220000', '1220007', '2310001'])
  })
})

describe('migration 33', () => {
  it('deletes account 125004 and blocks its code, unless it is used', () => {
    addChart({ 125: 'posting', 125004: 'posting 125' })
    addChart({ 125004: 'posting' }, OTHER_OLD_COMPANY)
    addRows('customers', { c: { company_id: OTHER_OLD_COMPANY, advance_account_id: "125004'" } })
    migrate(33)
    assert.deepEqual([chartOf(), chartOf(OTHER_OLD_COMPANY)], [{ 125: 'group' }, { 125004: 'posting' }])
    assert.deepEqual([deletedCodes(), deletedCodes(OTHER_OLD_COMPANY)], [['125004'], []])
  })
})
