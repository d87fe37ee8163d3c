import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import {
  addChart,
  addRows,
  type Chart,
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

const column = (sql: string) => db.all(sql).map((row) => Object.values(row)[0])

describe('migration 17', () => {
  it('deletes accounts of warehouses unless they have entries, a balance or references', (test) => {
    addChart({
      1: 'group',
      12: 'group 1',
      123: 'posting 1',
      1200: 'group 12',
      1250: 'posting 1200',
      12301: 'posting 123',
      12302: 'posting 123',
      12303: 'posting 123',
      12304: 'posting 123',
      12305: 'group 123',
      123051: 'posting 12305',
      12306: 'posting 123',
    })
    addChart({ 12: 'group' }, OTHER_OLD_COMPANY)
    postTo('12302')
    db.exec(`UPDATE accounts SET balance = 0.0005 WHERE code = '12301';
      UPDATE accounts SET balance = 0.002 WHERE code = '12303'`)
    const voucher = { voucher_number: 'V', type: 'SUPPLIER_PAYMENT', party_name: '', amount: 1 }
    addRows('erp_payments', { v: { ...voucher, account_id: '12304' } })
    addRows('warehouses', { w1: { account_id: '12301' }, w2: { account_id: '12302' } })
    const log = test.mock.method(console, 'log', () => {})

    migrate(17)
    assert.deepEqual(chartOf(), {
      1: 'group',
      12: 'group 1',
      123: 'group 12',
      1200: 'posting 123',
      1250: 'posting 123',
      12302: 'posting 123',
      12303: 'posting 123',
      12304: 'posting 123',
      12305: 'group 123',
      123051: 'posting 12305',
    })
    assert.deepEqual(linkedAccountCodes('warehouses'), { w1: null, w2: '12302' })
    assert.equal(
      log.mock.calls[0]?.arguments[0],
      '[Migration 17] Preserving warehouse account with historical transactions: 12302 - حساب 12302 (JLs: 1, Bal: 0)',
    )
    assert.deepEqual(chartOf(OTHER_OLD_COMPANY), { 12: 'group' })
  })
})

describe('migration 18', () => {
  it('gives every warehouse an account of its own company', () => {
    addChart({ 12: 'group', 123: 'posting', 125: 'posting 12' })
    addChart({ 125: 'posting' }, OTHER_OLD_COMPANY)
    addRows('warehouses', { none: {}, own: { account_id: '125' }, foreign: { account_id: "125'" } })
    addRows('warehouses', { other: { company_id: OTHER_OLD_COMPANY } })
    migrate(18)
    assert.deepEqual(linkedAccountCodes('warehouses'), {
      none: '1200',
      own: '125',
      foreign: '1200',
      other: '1200',
    })
    assert.deepEqual(chartOf(), { 12: 'group', 123: 'group', 125: 'posting 12', 1200: 'posting 123' })
    assert.deepEqual(chartOf(OTHER_OLD_COMPANY), { 123: 'group', 125: 'posting', 1200: 'posting 123' })
  })
})

describe('default warehouses', () => {
  /** How the automatically created warehouse was used, and whether it is kept by migrations 26 and 30. */
  const cases: [name: string, use: () => void, survives: [in26: boolean, in30: boolean]][] = [
    ['never used', () => {}, [false, false]],
    ['with zero stock', () => stock(0), [false, false]],
    ['with negative stock', () => stock(-5), [true, true]],
    [
      'that received a transfer',
      () => addRows('stock_moves', { m: { destination_warehouse_id: 'w' } }),
      [true, true],
    ],
    ['named in an invoice', () => addRows('purchase_invoices', { i: { warehouse_id: 'w' } }), [true, true]],
    ['that contain a lot', () => lot(), [true, true]],
    ['whose account has entries', () => postTo('123000'), [false, true]],
  ]
  const product = () => addRows('products', { p: {} })
  const stock = (quantity: number) => {
    product()
    addRows('warehouse_stock', { s: { warehouse_id: 'w', product_id: 'p', quantity } })
    addRows('product_warehouses', { pw: { warehouse_id: 'w', product_id: 'p' } })
  }
  const lot = () => {
    product()
    addRows('product_lots', { l: { product_id: 'p', lot_number: '1', warehouse_id: 'w' } })
  }

  for (const [name, use, survives] of cases)
    for (const [index, version] of [26, 30].entries())
      it(`${name} ${survives[index] ? 'are kept' : 'are deleted'} by migration ${version}`, () => {
        addChart({ 12: 'group', 123: 'group 12', 123000: 'posting 123' })
        addRows('warehouses', { w: { code: 'WH-01', account_id: '123000' } })
        use()
        migrate(version)
        assert.deepEqual(linkedAccountCodes('warehouses'), survives[index] ? { w: '123000' } : {})
        assert.equal('123000' in chartOf(), version === 26 || survives[index])
      })
})

describe('migration 26', () => {
  it('gives every warehouse its own account below the inventory group', () => {
    addChart({ 1: 'group', 12: 'group 1', 123: 'group 12', 1200: 'posting 123', 129: 'posting 12' })
    db.exec(`INSERT INTO deleted_account_codes (company_id, code) VALUES ('${OLD_COMPANY}', '123000')`)
    addRows('warehouses', {
      b: { name: 'طنطا', created_at: '2024', account_id: '1200' },
      a: { name: ' مخزون — القاهرة', created_at: '2023', account_id: '12' },
      main: { name: '', created_at: '2025', is_default: 1 },
      own: { name: 'أسوان', created_at: '2022', account_id: '129' },
    })
    addRows('sales_invoices', { i: { warehouse_id: 'main' } })
    migrate(26)
    assert.deepEqual(linkedAccountCodes('warehouses'), {
      main: '123000',
      a: '123001',
      b: '123002',
      own: '129',
    })
    assert.deepEqual(namesOf('123000', '123001', '123002'), [
      ['مخزون — المستودع', 'Inventory - المستودع'],
      ['مخزون — القاهرة', 'Inventory - مخزون — القاهرة'],
      ['مخزون — طنطا', 'Inventory - طنطا'],
    ])
    assert.deepEqual(chartOf()[129], 'posting 123')
    assert.equal(chartOf()[1200], undefined)
    assert.deepEqual(deletedCodes(), ['1200', '123000'])
  })

  it('deactivates the common account if it is used, and keeps the accounts below it', () => {
    addChart({ 1: 'group', 1200: 'group', 1250: 'posting 1200' })
    migrate(26)
    assert.deepEqual(chartOf(), {
      1: 'group',
      12: 'group 1',
      123: 'group 12',
      1200: 'closed 123',
      1250: 'posting 123',
    })
    assert.deepEqual(deletedCodes(), [])
  })
})

describe('the common account 1200', () => {
  const goods = { 12: 'group', 123: 'group 12', 1200: 'closed 123' }
  const both = { ...goods, 123000: 'posting 123' }
  /** The accounts with entries before, and the accounts that have the entries afterwards. */
  const cases: [version: number, before: Chart, used: string[], after: Chart, lines: string[]][] = [
    [27, goods, ['1200'], { 123000: 'posting 123' }, ['123000']],
    [27, both, [], { 123000: 'posting 123' }, []],
    [27, both, ['1200'], { 1200: 'closed 123', 123000: 'posting 123' }, ['1200']],
    [29, goods, ['1200'], { 123000: 'posting 123' }, ['123000']],
    [29, both, ['123000'], { 123000: 'posting 123' }, ['123000']],
    [29, both, ['1200'], { 123000: 'posting 123' }, ['123000']],
    [29, both, ['1200', '123000'], { 123000: 'posting 123', 123001: 'closed 123' }, ['123001', '123000']],
  ]
  for (const [version, before, used, after, lines] of cases)
    it(`with ${used.join(' and ') || 'no'} lines becomes ${Object.keys(after)} in migration ${version}`, () => {
      addChart(before)
      if (used.length > 0) postTo(...used)
      addRows('warehouses', { w: { name: 'المعادي', account_id: before['123000'] && '123000' } })
      migrate(version)
      assert.deepEqual(chartOf(), { 12: 'group', 123: 'group 12', ...after })
      assert.deepEqual(
        column(`SELECT code FROM journal_lines JOIN accounts ON accounts.id = account_id
          WHERE company_id = '${OLD_COMPANY}' ORDER BY journal_lines.rowid`),
        lines,
      )
      assert.deepEqual(linkedAccountCodes('warehouses'), { w: '123000' })
      assert.deepEqual(namesOf('123000'), [['المعادي', 'المعادي']])
    })
})

describe('migration 27', () => {
  it('removes the old prefix from names, and restores the groups of customers and suppliers', () => {
    addChart({
      1: 'group',
      122: 'posting',
      122000: 'posting 122',
      122001: 'posting 1',
      231: 'posting',
      231000: 'group 231',
      231001: 'posting 231000',
      123: 'posting 1',
      123000: 'posting 1',
      123001: 'posting 123',
      123002: 'posting 123',
    })
    db.exec(
      `UPDATE accounts SET name_ar = 'مخزون — قديم', name_en = 'Inventory - Old' WHERE id LIKE '12300_'`,
    )
    addRows('warehouses', {
      a: { name: 'مخزون — الجيزة', account_id: '123000' },
      b: { account_id: '123001' },
    })
    migrate(27)
    assert.deepEqual(namesOf('123000', '123001', '123002'), [
      ['الجيزة', 'Old'],
      ['قديم', 'Old'],
      ['قديم', 'Old'],
    ])
    assert.deepEqual(chartOf(), {
      1: 'group',
      122: 'group',
      122000: 'group 122',
      122001: 'group 122',
      231: 'group',
      231000: 'group 231',
      231001: 'group 231',
      123: 'group 1',
      123000: 'posting 123',
      123001: 'posting 123',
      123002: 'posting 123',
    })
  })
})

describe('migration 28', () => {
  it('distinguishes cash and banks by code and name, and does not change groups with accounts below them', () => {
    addChart({
      1010: 'posting',
      121: 'posting',
      121000: 'group 121',
      121005: 'posting 121',
      121007: 'posting 121',
      121008: 'group 121',
      1210081: 'posting 121008',
      121009: 'group 121',
      122: 'posting',
    })
    const names = { 121005: 'صندوق', 121008: 'بنوك', 1210081: 'بنك مصر', 122: 'صندوق' }
    for (const [code, name] of Object.entries(names))
      db.run('UPDATE accounts SET name_ar = ? WHERE id = ?', name, code)
    db.exec("UPDATE accounts SET name_en = 'petty cash' WHERE id = '121007'")
    migrate(28)
    assert.deepEqual(
      Object.fromEntries(
        db
          .all(`SELECT code, category FROM accounts WHERE company_id = '${OLD_COMPANY}'`)
          .map(({ code, category }) => [code, category]),
      ),
      {
        1010: 'CASH',
        121: 'CURRENT_ASSET',
        121000: 'CASH',
        121005: 'BANK',
        121007: 'CASH',
        121008: null,
        1210081: 'BANK',
        121009: null,
        122: null,
      },
    )
    assert.deepEqual(chartOf(), {
      1010: 'posting',
      121: 'group',
      121000: 'posting 121',
      121005: 'posting 121',
      121007: 'posting 121',
      121008: 'group 121',
      1210081: 'posting 121008',
      121009: 'posting 121',
      122: 'posting',
    })
  })
})

describe('migrations 17 to 33 together', () => {
  it('keep the entries of goods and of work in progress', () => {
    addChart({ 1: 'group', 12: 'group 1', 123: 'group 12', 1200: 'posting 12', 1250: 'posting 1200' })
    postTo('1200', '1250')
    addRows('warehouses', { a: { name: 'الإسكندرية', account_id: '1200' }, b: { name: 'دمياط' } })
    migrate(17, 33)
    assert.deepEqual(linkedAccountCodes('warehouses'), { a: '123000', b: '123001' })
    const inventory = Object.entries(chartOf()).filter(([, account]) => account.endsWith(' 123'))
    assert.deepEqual(Object.fromEntries(inventory), {
      1250: 'posting 123',
      123000: 'posting 123',
      123001: 'posting 123',
    })
    assert.deepEqual(
      column(`SELECT code FROM journal_lines JOIN accounts ON accounts.id = account_id
        WHERE company_id = '${OLD_COMPANY}' ORDER BY code`),
      ['123000', '1250'],
    )
  })
})
