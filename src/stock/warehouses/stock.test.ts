import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { assertStockAgrees } from '../../../tests/books.ts'
import { addYear, clearCalendar } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf, OTHER_COMPANY } from '../../../tests/harness.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { createStockMove } from '../moves/recording.ts'
import { assignWarehouse } from '../products/productWarehouses.ts'
import { getProductWarehouseStock, getWarehouseStock, getWarehouseVoucherProducts } from './stock.ts'
import { transferStock } from './transfers.ts'

const ctx = ctxOf()
const [MAIN, SHOP, CLOSED] = ['wh_main', 'wh_shop', 'wh_closed']
const [TEA, SALT, OLD] = ['prd_tea', 'prd_salt', 'prd_old']

beforeEach(() => {
  clearCalendar()
  for (const table of ['stock_moves', 'sales_invoices', 'products', 'warehouses'])
    db.run(`DELETE FROM ${table}`)
  addYear(2026, { is_active: 1 })
  for (const [id, name] of [
    [MAIN, 'الرئيسي'],
    [SHOP, 'المعرض'],
    [CLOSED, 'القديم'],
  ])
    insertRow('warehouses', { id, company_id: COMPANY, code: id, name, is_active: Number(id !== CLOSED) })
  insertRow('warehouses', { id: 'wh_theirs', company_id: OTHER_COMPANY, name: 'الدلتا' })
  const product = { company_id: COMPANY, min_quantity: 5 }
  insertRow('products', { ...product, id: TEA, name: 'شاي', sku: 'TEA', cost_price: 3 })
  insertRow('products', { ...product, id: SALT, name: 'ملح', barcode: '622', cost_price: 10 })
  insertRow('products', { ...product, id: OLD, name: 'قديم', is_active: 0 })
})

const move = (type: string, quantity: number, more: object = {}) =>
  createStockMove(ctx, { type, quantity, productId: TEA, warehouseId: MAIN, date: '2026-03-01', ...more })

describe('the stock report of a warehouse', () => {
  const linesOf = (warehouseId: string) =>
    getWarehouseStock(COMPANY, warehouseId).items.map((item) => [
      item.product_id,
      item.quantity,
      item.stock_status,
      item.total_value,
      item.last_movement_type,
    ])

  it('lists all products that are, were or should be there, with their value', () => {
    settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
    move('IN', 5.0001)
    move('OUT', 3, { productId: SALT })
    assignWarehouse(SHOP, COMPANY, SALT)
    assert.deepEqual(linesOf(MAIN), [
      [TEA, 5.0001, 'IN_STOCK', 15, 'IN'],
      [SALT, -3, 'OUT_OF_STOCK', 0, 'OUT'],
    ])
    assert.deepEqual(linesOf(SHOP), [[SALT, 0, 'OUT_OF_STOCK', 0, null]])
    move('OUT', 0.0001)
    assert.deepEqual(linesOf(MAIN)[0], [TEA, 5, 'LOW_STOCK', 15, 'OUT'])
    const { summary } = getWarehouseStock(COMPANY, MAIN)
    assert.deepEqual(summary, {
      itemsCount: 2,
      totalQuantity: 2,
      totalValue: 15,
      inStockCount: 0,
      lowStockCount: 1,
      outOfStockCount: 1,
    })
    settings.remove(COMPANY, 'allow_negative_stock')
    assert.throws(() => getWarehouseStock(COMPANY, 'wh_theirs'), { message: 'المستودع غير موجود.' })
  })

  it('covers the active fiscal year, or the stored totals if the company has none', () => {
    move('IN', 10)
    move('ADJUSTMENT', 7)
    assert.deepEqual(linesOf(MAIN), [[TEA, 7, 'IN_STOCK', 21, 'ADJUSTMENT']])
    db.run('UPDATE fiscal_years SET is_active = 0')
    addYear(2027, { is_active: 1 })
    assert.deepEqual(linesOf(MAIN), [[TEA, 0, 'OUT_OF_STOCK', 0, null]])
    assert.equal(getWarehouseStock(COMPANY, MAIN, '2026-03-02').items[0]?.quantity, 7)
    clearCalendar()
    assert.deepEqual(linesOf(MAIN), [[TEA, 7, 'IN_STOCK', 21, 'ADJUSTMENT']])
    assert.equal(getProductWarehouseStock(COMPANY, MAIN, TEA), 7)
  })

  it('shows the quantity at the end of a given day next to that of its fiscal year', () => {
    move('IN', 10)
    move('OUT', 2, { date: '2026-03-05' })
    const on = (day: string) => getWarehouseStock(COMPANY, MAIN, day).items[0]
    assert.deepEqual(
      ['2026-02-28', '2026-03-04', '2026-03-05'].map((day) => [on(day)?.quantity, on(day)?.held_on_day]),
      [
        [8, 0],
        [8, 10],
        [8, 8],
      ],
    )
  })

  it('does not count a voided sale', () => {
    insertRow('sales_invoices', { id: 'sinv_1', company_id: COMPANY, status: 'POSTED' })
    move('IN', 10)
    move('OUT', 4, { referenceType: 'SALES_INVOICE', referenceId: 'sinv_1' })
    assert.equal(getProductWarehouseStock(COMPANY, MAIN, TEA), 6)
    move('IN', 4, { referenceType: 'SALES_INVOICE_CANCEL', referenceId: 'sinv_1' })
    db.run("UPDATE sales_invoices SET status = 'VOID'")
    assert.equal(getProductWarehouseStock(COMPANY, MAIN, TEA), 10)
    assert.deepEqual(linesOf(MAIN), [[TEA, 10, 'IN_STOCK', 30, 'IN']])
  })
})

it('offers all active products for receipts, and only available ones for issues', () => {
  move('IN', 10)
  const offered = (options: { type?: string; search?: string }, warehouseId = MAIN) =>
    getWarehouseVoucherProducts(COMPANY, warehouseId, options).map((product) => [
      product.id,
      product.available_stock,
    ])
  assert.deepEqual(offered({}), [
    [TEA, 10],
    [SALT, 0],
  ])
  assert.deepEqual(offered({ type: 'prod_issue' }), [[TEA, 10]])
  assert.deepEqual(offered({ type: 'ISSUE' }, SHOP), [])
  assert.deepEqual(offered({ search: ' 62 ' }), [[SALT, 0]])
  assert.throws(() => offered({}, 'wh_theirs'), { message: 'المستودع المحدد غير موجود.' })
})

describe('a transfer', () => {
  const transfer = (data: object) =>
    transferStock(ctx, { fromWarehouseId: MAIN, toWarehouseId: SHOP, date: '2026-03-02', ...data })

  it('moves several products under one number and continues the numbering of moves', () => {
    move('IN', 10)
    move('IN', 10, { productId: SALT })
    const items = [
      { productId: TEA, quantity: 4 },
      { product_id: SALT, quantity: '2.5' },
    ]
    const { batchMoveNumber, items: moved, transferId, ...answer } = transfer({ items })
    assert.equal(batchMoveNumber, 'TR-00003')
    assert.deepEqual(
      moved.map(({ moveNumber, productName, quantity }) => [moveNumber, productName, quantity]),
      [
        ['TR-00003-1', 'شاي', 4],
        ['TR-00003-2', 'ملح', 2.5],
      ],
    )
    assert.deepEqual([answer.fromWarehouse, answer.toWarehouse, answer.itemsCount], ['الرئيسي', 'المعرض', 2])
    const stored = db.all(
      'SELECT DISTINCT reference_id, notes, move_date FROM stock_moves WHERE type = ?',
      'TRANSFER',
    )
    assert.deepEqual(stored, [
      { reference_id: transferId, notes: 'تحويل مخزني من الرئيسي إلى المعرض', move_date: '2026-03-02' },
    ])
    assert.equal(move('IN', 1).moveNumber, 'SM-00005')
    assert.equal(transfer({ productId: TEA, quantity: 1 }).moveNumber, 'TR-00006')
    assert.deepEqual(
      [MAIN, SHOP].map((id) => getProductWarehouseStock(COMPANY, id, TEA)),
      [6, 5],
    )
    assertStockAgrees()
  })

  it('is refused completely if one line is wrong, and names that line', () => {
    move('IN', 5)
    const line = { productId: TEA, quantity: 1 }
    for (const [data, message] of [
      [{ toWarehouseId: '' }, 'يجب تحديد مستودع المصدر ومستودع الوجهة.'],
      [{ toWarehouseId: MAIN }, 'لا يمكن التحويل لنفس المستودع. اختر مستودع وجهة مختلف.'],
      [{ fromWarehouseId: 'wh_theirs' }, 'مستودع المصدر غير موجود.'],
      [{ fromWarehouseId: CLOSED }, 'مستودع المصدر غير مفعّل.'],
      [{ toWarehouseId: 'wh_theirs' }, 'مستودع الوجهة غير موجود.'],
      [{ toWarehouseId: CLOSED }, 'مستودع الوجهة غير مفعّل.'],
      [{ items: [] }, 'يجب تحديد صنف واحد على الأقل للتحويل.'],
      [{ items: [line, { quantity: 1 }] }, 'السطر رقم 2: يجب تحديد المنتج المراد تحويله.'],
      [{ items: [{ ...line, quantity: 'x' }] }, 'السطر رقم 1: كمية التحويل يجب أن تكون أكبر من الصفر.'],
      [{ items: [{ ...line, productId: 'prd_x' }] }, 'السطر رقم 1: المنتج المحدد غير موجود.'],
      [{ items: [{ ...line, productId: OLD }] }, 'السطر رقم 1: المنتج (قديم) غير مفعّل.'],
      [{ items: [line, line] }, 'الصنف (شاي) مكرر في أكثر من سطر. يرجى تعديل الكمية في سطر واحد.'],
      [
        { items: [{ ...line, quantity: 5.0001 }] },
        'الرصيد المتاح من الصنف (شاي) في مستودع المصدر (5) غير كافٍ لإتمام التحويل (المطلوب: 5.0001).',
      ],
      [{ date: '30/02/2026' }, /غير صحيح/],
    ] as const)
      assert.throws(() => transfer(data), { message })
    addYear(2025)
    assert.throws(() => transfer({ items: [line], date: '2025-05-01' }), /في مستودع المصدر \(0\)/)
    db.run("UPDATE fiscal_years SET is_closed = 1 WHERE id = 'fy_2025'")
    assert.throws(() => transfer({ items: [line], date: '2025-05-01' }), /السنة المالية المغلقة/)
    assert.equal(transfer({ items: [{ ...line, quantity: 5 }] }).itemsCount, 1)
  })
})
