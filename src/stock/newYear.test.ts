/** Each fiscal year has its own stock and accounts: moves in one year don't change the other. */
import assert from 'node:assert/strict'
import { beforeEach, it } from 'node:test'
import { sum } from '../../core/aggregates.ts'
import { assertStockAgrees } from '../../tests/books.ts'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { v88 } from '../db/migrations/088_costs_of_each_year.ts'
import { insertRow } from '../db/rows.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { type FiscalYear, getFiscalYear, VIEWED_YEAR } from '../ledger/fiscal/context.ts'
import { computeAccountMovementsMapForFy } from '../ledger/fiscal/maps.ts'
import { reconcileLowStock } from '../platform/notifications/reconcilers.ts'
import { createDocument } from './documents/drafts.ts'
import { postDocument } from './documents/posting.ts'
import { reverseDocument } from './documents/reversal.ts'
import { getWarehouseMovementReport } from './moves/movementReport.ts'
import { createManualMove } from './moves/recording.ts'
import { getLowStockProducts } from './products/lowStock.ts'
import { deleteProduct, updateProduct } from './products/maintenance.ts'
import { getProduct } from './products/products.ts'
import { availableStock, stockInYear } from './reading.ts'
import { generateReplenishmentPlan } from './replenishment/planning.ts'
import { getInventoryValuationReport } from './replenishment/valuation.ts'
import { createWarehouse, deleteWarehouse } from './warehouses/maintenance.ts'
import { getWarehouseVoucherProducts } from './warehouses/stock.ts'
import { transferStock } from './warehouses/transfers.ts'
import { computeWarehouseStatsMapForFy } from './yearMaps.ts'

const ctx = ctxOf()
ctx.clientLocalDate = '2027-01-20'
const years = [addYear(2026), addYear(2027, { is_active: 1 })]
seedDefaultAccounts(COMPANY)
const [main, shop] = ['المخزن', 'المعرض'].map((name) => createWarehouse(ctx, { name }).id) as [string, string]

let productId: string
let products = 0
beforeEach(() => {
  productId = `prd_${++products}`
  insertRow('products', { id: productId, company_id: COMPANY, name: productId, cost_price: 10 })
})

function write(docType: string, documentDate: string, quantity: number, warehouse = main) {
  const warehouses = { sourceWarehouseId: warehouse, destinationWarehouseId: warehouse }
  const items = [{ productId, quantity, unitCost: 10 }]
  const { id } = createDocument(ctx, { docType, documentDate, items, ...warehouses })
  return postDocument(ctx, id).document
}

/** The quantity in each fiscal year. */
const held = () => years.map((fiscalYearId) => availableStock(COMPANY, { productId, fiscalYearId }))
function moved(code: string): number[] {
  const account = db.get<{ id: string }>('SELECT id FROM accounts WHERE code = ?', code)?.id ?? ''
  return years.map((id) => {
    const of = computeAccountMovementsMapForFy(COMPANY, getFiscalYear(COMPANY, id)).get(account)
    return (of?.debit ?? 0) - (of?.credit ?? 0)
  })
}
function changesOf(code: string): () => number[] {
  const before = moved(code)
  return () => moved(code).map((amount, year) => amount - (before[year] ?? 0))
}

it('a count covers only its own fiscal year, even if moves are dated into the previous one', () => {
  const [goods, lost] = [changesOf('123000'), changesOf('311005')]
  write('RECEIPT', '2026-06-01', 8)
  write('RECEIPT', '2027-01-02', 8)
  const count = write('COUNT', '2027-01-10', 8)
  const [line] = count.items
  assert.deepEqual([line?.system_quantity, line?.difference_quantity, count.journal_entry_id], [8, 0, null])

  write('RECEIPT', '2026-12-30', 5)
  assert.deepEqual(
    [held(), goods(), lost()],
    [
      [13, 8],
      [130, 80],
      [0, 0],
    ],
  )
  reverseDocument(ctx, count.id, '')
  assert.deepEqual(
    [held(), goods()],
    [
      [13, 8],
      [130, 80],
    ],
  )
})

it('a receipt is opening stock for new products, and for goods left from the previous year up to their quantity', () => {
  /** Posts a receipt. `booked` contains the pieces credited to capital and to suppliers. */
  const receive = (date: string, quantity = 5, warehouse = main) => {
    const accounts = ['211000', '2310000'].map(changesOf)
    const { id } = write('RECEIPT', date, quantity, warehouse)
    return { id, booked: accounts.map((changes) => 0 - sum(changes()) / 10) }
  }
  const another = () => {
    productId = `prd_${++products}`
    insertRow('products', { id: productId, company_id: COMPANY, name: productId, cost_price: 10 })
  }
  const [opening, owed] = [
    [5, 0],
    [0, 5],
  ]
  assert.deepEqual(receive('2026-12-01').booked, opening)
  write('ISSUE', '2026-12-02', 5)
  assert.deepEqual(receive('2027-03-01').booked, owed, 'sold out in December')

  another()
  write('COUNT', '2027-01-10', 3)
  assert.deepEqual(receive('2027-03-01').booked, owed, 'counted in January')

  another()
  receive('2026-12-01')
  for (const type of ['ADJUSTMENT', 'OUT'])
    createManualMove(ctx, { productId, type, quantity: 5, warehouseId: main, date: '2027-01-01' })
  assert.equal(getWarehouseVoucherProducts(COMPANY, main).find(({ id }) => id === productId)?.left_stock, 0)
  assert.deepEqual(receive('2027-01-02').booked, opening, 'a manual count books nothing')

  another()
  receive('2026-12-01')
  write('COUNT', '2027-01-10', 5)
  assert.deepEqual(receive('2027-01-01').booked, opening, 'received before the count')

  another()
  for (const warehouse of [main, shop]) receive('2026-12-01', 5, warehouse)
  write('COUNT', '2027-01-02', 5)
  assert.deepEqual(receive('2027-01-03').booked, owed, 'left in the previous year, but counted since')
  assert.deepEqual(receive('2027-01-03', 5, shop).booked, opening, 'left in another warehouse')

  another()
  for (const warehouse of [main, shop]) receive('2026-12-01', 5, warehouse)
  write('FG_RECEIPT', '2027-01-02', 9)
  for (const { id } of [
    write('COUNT', '2027-01-03', 5),
    write('ISSUE', '2027-01-03', 3),
    receive('2027-01-03'),
  ])
    reverseDocument(ctx, id, '')
  const goods = { fromWarehouseId: main, toWarehouseId: shop, productId, quantity: 5, date: '2027-01-04' }
  transferStock(ctx, goods)
  assert.deepEqual(
    receive('2027-01-05', 5, shop).booked,
    opening,
    'transferred from another warehouse before',
  )
  assert.deepEqual(receive('2027-01-05', 2).booked, [2, 0])
  assert.deepEqual(receive('2027-01-06', 4).booked, [3, 1], 'more than the previous year has left')
  assert.deepEqual(receive('2027-01-07').booked, owed, 'everything was already received')
})

it('a refusal mentions goods left in the previous year, and a receipt offers them at their old cost', () => {
  write('RECEIPT', '2026-12-01', 7)
  const issue = () => write('ISSUE', '2027-01-05', 9)
  assert.throws(
    issue,
    /المتاح: 0، المطلوب صرفه: 9\. بقي منه 7 من السنة المالية السابقة .* بسند إضافة مخزنية\.$/,
  )
  const isScarce = () => getLowStockProducts(COMPANY).some(({ id }) => id === productId)
  assert.equal(isScarce(), false)
  const items = [{ productId, quantity: 2, unitCost: 40 }]
  const bought = { docType: 'FG_RECEIPT', destinationWarehouseId: main, documentDate: '2027-01-05', items }
  postDocument(ctx, createDocument(ctx, bought).id)
  const offered = () => getWarehouseVoucherProducts(COMPANY, main).find(({ id }) => id === productId)
  assert.partialDeepStrictEqual(offered(), { cost_price: 10, left_stock: 7, available_stock: 2 })
  write('RECEIPT', '2027-01-06', 6)
  assert.throws(issue, /المتاح: 8.* بقي منه 1 /)
  write('RECEIPT', '2027-01-06', 1)
  assert.doesNotThrow(issue)
  assert.equal(isScarce(), true)
  assert.throws(issue, /المطلوب صرفه: 9\.$/)
  assert.partialDeepStrictEqual(offered(), { cost_price: 10, left_stock: 0 })
})

it('low stock is reported for the active year, including goods left from the previous one', (t) => {
  const look = () => settings.write(COMPANY, VIEWED_YEAR, years[0] as string, 'general')
  const lookAway = () => settings.remove(COMPANY, VIEWED_YEAR)
  t.after(lookAway)
  db.run('UPDATE products SET min_quantity = 10 WHERE id = ?', productId)
  write('RECEIPT', '2026-12-01', 7)
  const bell = () => {
    reconcileLowStock(COMPANY)
    return db.all<{ id: string; message: string }>(
      'SELECT id, message FROM notifications WHERE dedup_key = ?',
      `LOW_STOCK_${productId}`,
    )
  }
  const said = () => getLowStockProducts(COMPANY).find(({ id }) => id === productId)
  const [noticed, listed] = [bell(), said()]
  assert.match(noticed[0]?.message ?? '', / إلى 7 \(منه 7 من السنة السابقة/)
  assert.partialDeepStrictEqual(listed, { current_quantity: 7, left_quantity: 7, status: 'LOW_STOCK' })
  assert.equal(listed?.warehouse_names, 'المخزن (7)')

  write('ISSUE', '2026-12-02', 1)
  look()
  const [updated] = bell()
  assert.deepEqual([updated?.id, said()?.current_quantity], [noticed[0]?.id, 6])
  assert.match(updated?.message ?? '', / إلى 6 \(منه 6 من السنة السابقة/)
  lookAway()
  write('RECEIPT', '2027-01-05', 20)
  look()
  assert.deepEqual([bell(), said()], [[], undefined])
})

it('goods left in the previous year are not ordered again and do not prevent changing the warehouses of a product', () => {
  write('RECEIPT', '2026-12-01', 100)
  const { plans } = generateReplenishmentPlan(ctx)
  assert.equal(
    plans.some(({ product_id }) => product_id === productId),
    false,
    'goods left in the previous year are not ordered again',
  )
  updateProduct(ctx, productId, { warehouse_ids: [main, shop] })
  write('RECEIPT', '2027-01-05', 30, shop)
  const stockByWarehouse = () =>
    getProduct(COMPANY, productId)?.assigned_warehouses.map(({ id, quantity }) => [id, quantity])
  assert.throws(() => updateProduct(ctx, productId, { warehouse_ids: [main] }), /لوجود رصيد حالي \(30\)/)
  updateProduct(ctx, productId, { warehouse_ids: [shop] })
  assert.deepEqual(stockByWarehouse(), [[shop, 30]])
  assert.deepEqual(held(), [100, 30])
  assertStockAgrees()
  assert.throws(() => deleteProduct(ctx, productId), /رصيد مخزني قائم \(30\)/)
  const old = createWarehouse(ctx, { name: 'القديم' }).id
  write('RECEIPT', '2026-12-01', 100, old)
  assert.throws(() => deleteWarehouse(ctx, old), /لوجود حركات وسجلات تاريخية/)
})

it('reports of a viewed year use its own costs and accounts', async (t) => {
  const worth = () => years.map((id) => stockInYear(COMPANY, id, productId).cost)
  write('RECEIPT', '2027-01-05', 10)
  const items = [{ productId, quantity: 10, unitCost: 30 }]
  const late = createDocument(ctx, {
    docType: 'RECEIPT',
    documentDate: '2026-12-30',
    destinationWarehouseId: main,
    items,
  })
  postDocument(ctx, late.id)
  assert.deepEqual(worth(), [30, 10])
  t.after(() => settings.remove(COMPANY, VIEWED_YEAR))
  for (const [i, fiscalYearId] of years.entries()) {
    settings.write(COMPANY, VIEWED_YEAR, fiscalYearId, 'general')
    const { summary, reconciliation, product } = await getWarehouseMovementReport(COMPANY, { productId })
    const cost = worth()[i] as number
    assert.deepEqual(
      [summary.current_total_valuation, product?.cost_price, getProduct(COMPANY, productId)?.cost_price],
      [10 * cost, cost, cost],
    )
    assert.deepEqual(
      [reconciliation.discrepancy, getInventoryValuationReport(COMPANY).reconciliationDiscrepancy],
      [0, 0],
    )
    const inWarehouses = [
      ...computeWarehouseStatsMapForFy(COMPANY, getFiscalYear(COMPANY, fiscalYearId) as FiscalYear).values(),
    ]
    assert.equal(sum(inWarehouses, 'stock_valuation'), reconciliation.gl_account_balance)
    updateProduct(ctx, productId, { name: `${i}`, cost_price: cost })
    assert.deepEqual(worth(), [30, 10], 'sending back the displayed cost changes nothing')
  }
  settings.write(COMPANY, VIEWED_YEAR, years[0] as string, 'general')
  assert.throws(() => updateProduct(ctx, productId, { cost_price: 7 }), /وضع العرض/)
})

it('the migration keeps the costs stored for each year, and uses the current ones for the others', () => {
  const worth = () => years.map((id) => stockInYear(COMPANY, id, productId).cost)
  const entries = () => db.get('SELECT COUNT(*) FROM journal_entries')
  const before = entries()
  db.exec(`DROP TABLE product_costs;
    CREATE TABLE left_goods (fiscal_year_id TEXT, product_id TEXT, cost_price REAL);
    INSERT INTO left_goods SELECT id, '${productId}', 7 FROM fiscal_years`)
  for (const _ of [1, 2]) v88.up(db.getDatabase())
  assert.deepEqual([worth(), entries()], [[7, 10], before])
})
