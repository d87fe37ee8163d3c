import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { assertStockAgrees } from '../../../tests/books.ts'
import { addYear, clearCalendar, withYearUntilNext } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf, OTHER_COMPANY } from '../../../tests/harness.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { createFiscalYear } from '../../ledger/fiscal/years.ts'
import { availableStock } from '../reading.ts'
import { writeStockMove } from '../writer.ts'
import { getStockMoves, type MovePage, moveList } from './history.ts'
import { createManualMove, createStockMove, type StockMoveData } from './recording.ts'

const ctx = ctxOf()
const [MAIN, SHOP, TEA] = ['wh_main', 'wh_shop', 'prd_tea']

beforeEach(() => {
  clearCalendar()
  settings.remove(COMPANY, 'allow_negative_stock')
  for (const table of ['stock_moves', 'warehouse_documents', 'products', 'warehouses'])
    db.run(`DELETE FROM ${table}`)
  addYear(2026, { is_active: 1 })
  insertRow('warehouses', { id: SHOP, company_id: COMPANY, name: 'المعرض' })
  insertRow('warehouses', { id: MAIN, company_id: COMPANY, name: 'الرئيسي', is_default: 1 })
  insertRow('warehouses', { id: 'wh_theirs', company_id: OTHER_COMPANY, name: 'الدلتا' })
  insertRow('products', { id: TEA, company_id: COMPANY, name: 'شاي', unit: 'kg', cost_price: 3 })
})

const move = (data: StockMoveData) => createStockMove(ctx, { productId: TEA, date: '2026-03-01', ...data })
const kept = () =>
  [
    ...db.all<{ quantity: number }>('SELECT quantity FROM warehouse_stock ORDER BY warehouse_id'),
    ...db.all<{ quantity: number }>('SELECT stock_quantity AS quantity FROM products'),
  ].map(({ quantity }) => quantity)

describe('a stock move', () => {
  it('updates its warehouses and the total of the product', () => {
    const { id, ...answer } = move({ type: 'IN', quantity: '10' })
    assert.deepEqual(answer, { moveNumber: 'SM-00001', newStock: 10 })
    const [stored] = getStockMoves(COMPANY)
    assert.deepEqual(
      [stored?.id, stored?.warehouse_id, stored?.unit_cost, stored?.reference_type, stored?.fiscal_year_id],
      [id, MAIN, 3, 'MANUAL', 'fy_2026'],
    )
    move({ type: 'IN', quantity: 5, warehouseId: SHOP, unitCost: 4 })
    assert.equal(move({ type: 'ADJUSTMENT', quantity: 7 }).newStock, 12)
    assert.deepEqual(kept(), [7, 5, 12])
    assert.equal(move({ type: 'TRANSFER', quantity: 2, destinationWarehouseId: SHOP }).newStock, 12)
    assert.equal(move({ type: 'OUT', quantity: 5 }).newStock, 7)
    assert.deepEqual(kept(), [0, 7, 7])
    assertStockAgrees()
  })

  it('does not change the result of a later count', () => {
    move({ type: 'ADJUSTMENT', quantity: 7, date: '2026-03-10' })
    move({ type: 'IN', quantity: 3, date: '2026-03-05' })
    assert.deepEqual(kept(), [7, 7])
    move({ type: 'IN', quantity: 4, date: '2026-03-12' })
    move({ type: 'ADJUSTMENT', quantity: 1, date: '2026-03-11' })
    assert.deepEqual(kept(), [5, 5])
    assertStockAgrees()
  })

  it('is refused if a back-dated count would make the current stock negative', () => {
    move({ type: 'IN', quantity: 10 })
    move({ type: 'OUT', quantity: 8, date: '2026-03-10' })
    const count = (quantity: number) => move({ type: 'ADJUSTMENT', quantity, date: '2026-03-05' })
    assert.throws(() => count(7), /سيصبح سالباً \(-1\)/)
    assert.deepEqual(kept(), [2, 2])
    assert.equal(count(8).newStock, 0)
    settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
    assert.equal(count(7).newStock, -1)
    assertStockAgrees()
  })

  it('accepts a counted quantity of zero and rounds to four decimals, but refuses a missing one', () => {
    move({ type: 'IN', quantity: 20.5 })
    assert.equal(move({ type: 'ADJUSTMENT', quantity: '12.34567' }).newStock, 12.3457)
    for (const quantity of [undefined, null, '', ' ', 'x', -1])
      assert.throws(() => move({ type: 'ADJUSTMENT', quantity }), {
        message: /الكمية المجرودة يجب أن تكون صفراً/,
      })
    assert.equal(move({ type: 'ADJUSTMENT', quantity: 0 }).newStock, 0)
    assert.deepEqual(kept(), [0, 0])
    assertStockAgrees()
  })

  it('entered by hand cannot refer to a document', () => {
    const enter = (referenceType?: string) =>
      createManualMove(ctx, { productId: TEA, type: 'IN', quantity: 1, referenceType })
    for (const reference of ['FOO', 'SALES_INVOICE', 'OPENING'])
      assert.throws(() => enter(reference), new RegExp(reference))
    assert.deepEqual(kept(), [0])
    enter()
    enter('MANUAL')
    assert.deepEqual(kept(), [2, 2])
  })

  it('entered by hand is refused for a deactivated warehouse, while moves of documents are not', () => {
    move({ type: 'IN', quantity: 5, warehouseId: SHOP })
    move({ type: 'IN', quantity: 5 })
    db.run('UPDATE warehouses SET is_active = 0 WHERE id = ?', SHOP)
    const enter = (data: StockMoveData) => createManualMove(ctx, { productId: TEA, quantity: 1, ...data })
    for (const type of ['IN', 'OUT', 'ADJUSTMENT'])
      assert.throws(() => enter({ type, warehouseId: SHOP }), /المعرض\) غير مفعّل/)
    assert.throws(() => enter({ type: 'TRANSFER', destinationWarehouseId: SHOP }), /المعرض\) غير مفعّل/)
    move({ type: 'OUT', quantity: 5, warehouseId: SHOP })
    assert.deepEqual(kept(), [5, 0, 5])
  })

  it('is listed for all days, for a range of days, or by pages', () => {
    for (const day of ['01', '02', '03', '04']) move({ type: 'IN', quantity: 1, date: `2026-03-${day}` })
    const days = (page?: MovePage) =>
      getStockMoves(COMPANY, page).map(({ move_date }) => move_date?.slice(-2))
    assert.deepEqual(days(), ['04', '03', '02', '01'])
    assert.deepEqual(days({ startDate: '2026-03-02', endDate: '2026-03-03' }), ['03', '02'])
    assert.deepEqual(days({ limit: '2', offset: '1' }), ['03', '02'])
    assert.deepEqual(days({ offset: '3' }), ['01'])
    // Old databases contain moves whose date lies outside their fiscal year.
    db.run("UPDATE stock_moves SET move_date = '2025-12-30' WHERE move_date = '2026-03-01'")
    const inParts = [...moveList(COMPANY).parts()].flatMap(({ rows }) => rows)
    assert.deepEqual(inParts, getStockMoves(COMPANY))
    assert.equal(inParts.length, 4)
  })

  it("gets today's date in the user's time zone if none is given", () => {
    const { id } = move({ type: 'IN', quantity: 1, date: undefined })
    assert.equal(getStockMoves(COMPANY).find((stored) => stored.id === id)?.move_date, ctx.clientLocalDate)
  })

  it('adds the quantity of an adjustment, and sets the stock to that of a count', () => {
    const facts = { productId: TEA, warehouseId: MAIN, unitCost: 3, date: '2026-03-01' }
    const write = (quantity: number, isCount: boolean) =>
      writeStockMove(ctx, { ...facts, type: 'ADJUSTMENT', quantity, isCount, referenceType: 'MANUAL' })
        .newStock
    move({ type: 'IN', quantity: 10 })
    assert.deepEqual([write(-3, false), write(8, true)], [7, 8])
    assertStockAgrees()
  })

  it('gets the next unused number', () => {
    move({ type: 'IN', quantity: 1 })
    db.run("UPDATE stock_moves SET move_number = 'old'")
    insertRow('stock_moves', { id: 'sm_x', company_id: COMPANY, product_id: TEA, move_number: 'SM-00003' })
    assert.equal(move({ type: 'IN', quantity: 1 }).moveNumber, 'SM-00004')
  })

  it('changes only the total of the product if the company has no warehouses', () => {
    db.run('DELETE FROM warehouses')
    move({ type: 'IN', quantity: 5 })
    assert.equal(move({ type: 'ADJUSTMENT', quantity: 3 }).newStock, 3)
    assert.equal(move({ type: 'OUT', quantity: 3 }).newStock, 0)
    assert.deepEqual(kept(), [0])
  })

  it('is refused if it exceeds the stock of its fiscal year, unless negative stock is allowed', () => {
    move({ type: 'IN', quantity: 10 })
    assert.throws(() => move({ type: 'OUT', quantity: 10.5 }), {
      message:
        'الرصيد المتاح من الصنف (شاي) في (الرئيسي) غير كافٍ لإتمام العملية (الرصيد الحالي: 10، المطلوب: 10.5).',
    })
    addYear(2025)
    assert.throws(
      () => move({ type: 'OUT', quantity: 1, date: '2025-03-01' }),
      /الرصيد الحالي: 0، المطلوب: 1/,
    )
    for (const [value, allowed] of [
      ['yes', false],
      ['1', true],
      ['true', true],
    ] as const) {
      settings.write(COMPANY, 'allow_negative_stock', value, 'inventory')
      const issue = () => move({ type: 'OUT', quantity: 11 })
      if (allowed) issue()
      else assert.throws(issue, /غير كافٍ/)
    }
    assert.equal(availableStock(COMPANY, { productId: TEA, warehouseId: MAIN }), -12)

    // Negative stock in one warehouse reduces the total of the company.
    settings.remove(COMPANY, 'allow_negative_stock')
    move({ type: 'IN', quantity: 5, warehouseId: SHOP })
    assert.throws(() => move({ type: 'OUT', quantity: 5, warehouseId: SHOP }), {
      message: 'الرصيد المتاح من الصنف (شاي) غير كافٍ لإتمام العملية (الرصيد الحالي: -7، المطلوب: 5).',
    })
  })

  it('counts in the active year until the fiscal year of its date is created', () => {
    withYearUntilNext(2026, () => move({ type: 'IN', quantity: 5, date: '2027-01-02' }))
    const heldIn = (fiscalYearId: string) => availableStock(COMPANY, { productId: TEA, fiscalYearId })
    assert.equal(heldIn('fy_2026'), 5)
    const { id } = createFiscalYear(ctx, { name: '2027', start_date: '2027-01-01', end_date: '2027-12-31' })
    assert.deepEqual([heldIn('fy_2026'), heldIn(id)], [0, 5])
  })

  it('is refused for invalid data before anything is written', () => {
    addYear(2025, { is_closed: 1 })
    const quantity = 'كمية الحركة المخزنية يجب أن تكون أكبر من الصفر.'
    for (const [data, message] of [
      [{ productId: 'prd_x' }, 'Product not found.'],
      [{ quantity: 0 }, quantity],
      [{ quantity: -1 }, quantity],
      [{ quantity: 'x' }, quantity],
      [{ quantity: 6_221_234_567_890 }, /أكبر من أن يحفظها المخزون بدقة/],
      [{ type: 'GIFT' }, /نوع الحركة المخزنية غير صالح/],
      [{ type: 'TRANSFER' }, 'يجب تحديد مستودع المصدر ومستودع الوجهة.'],
      [{ type: 'TRANSFER', destinationWarehouseId: MAIN }, /لنفس المستودع/],
      [{ type: 'TRANSFER', destinationWarehouseId: 'wh_theirs' }, 'مستودع الوجهة غير موجود.'],
      [{ warehouseId: 'wh_theirs' }, 'المستودع غير موجود.'],
      [{ date: '10/05/2026' }, /غير صحيح/],
      [{ date: '2025-05-10' }, /السنة المالية المغلقة/],
      [{ date: undefined, createdAt: '2025-05-10 10:00:00' }, /السنة المالية المغلقة/],
      [
        { unit: 'pack' },
        'لا يمكن تسجيل حركة مخزنية بوحدة (عبوة) غير متوافقة مع وحدة المنتج (كيلو جرام) لعدم وجود قاعدة تحويل.',
      ],
    ] as const)
      assert.throws(() => move({ type: 'IN', quantity: 1, ...data }), { message })
    assert.deepEqual(getStockMoves(COMPANY), [])
    move({ type: 'IN', quantity: 1, unit: 'كجم' })
    move({ type: 'IN', quantity: 1, unit: 'pack', conversionRules: [{ from: 'pack', to: 'kg' }] })
  })
})
