/** Each year stands alone: what is written into one leaves the shelf and the accounts of the other as they are. */
import assert from 'node:assert/strict'
import { beforeEach, it } from 'node:test'
import { sum } from '../../core/aggregates.ts'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { v76 } from '../db/migrations/076_counts_of_their_year.ts'
import { v88 } from '../db/migrations/088_costs_of_each_year.ts'
import { insertRow } from '../db/rows.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { type FiscalYear, getFiscalYear, VIEWED_YEAR } from '../ledger/fiscal/context.ts'
import { computeAccountMovementsMapForFy } from '../ledger/fiscal/maps.ts'
import { createDocument } from './documents/drafts.ts'
import { postDocument } from './documents/posting.ts'
import { reverseDocument } from './documents/reversal.ts'
import { getWarehouseMovementReport } from './moves/movementReport.ts'
import { updateProduct } from './products/maintenance.ts'
import { getProduct } from './products/products.ts'
import { availableStock, shelfInYear } from './reading.ts'
import { getInventoryValuationReport } from './replenishment/valuation.ts'
import { createWarehouse } from './warehouses/maintenance.ts'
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
  const places = { sourceWarehouseId: warehouse, destinationWarehouseId: warehouse }
  const items = [{ productId, quantity, unitCost: 10 }]
  const { id } = createDocument(ctx, { docType, documentDate, items, ...places })
  return postDocument(ctx, id).document
}

/** What each year has of the product, and what it has moved on an account since the test began. */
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

it('a count speaks for its own year, whatever is dated into the one before', () => {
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
  // Files of earlier versions say of the count what it has changed over all years.
  db.run('UPDATE stock_moves SET stock_change = -8 WHERE reference_id = ?', count.id)
  db.run("UPDATE stock_moves SET is_swallowed = 1 WHERE move_date = '2026-12-30'")
  for (const _ of [1, 2]) v76.up(db.getDatabase())
  assert.deepEqual(db.all('SELECT 1 FROM stock_moves WHERE is_swallowed'), [])
  reverseDocument(ctx, count.id, '')
  assert.deepEqual(
    [held(), goods()],
    [
      [13, 8],
      [130, 80],
    ],
  )
})

it('an opening is what the company never had, or what the year before has left and this one has not had yet', () => {
  const receive = (date: string, warehouse = main) => {
    const [capital, owed] = [changesOf('211000'), changesOf('2310000')]
    write('RECEIPT', date, 5, warehouse)
    const total = (amounts: number[]) => amounts.reduce((a, b) => a - b, 0)
    return total(capital()) ? 'capital' : total(owed()) ? 'owed' : 'nothing'
  }
  const another = () => {
    productId = `prd_${++products}`
    insertRow('products', { id: productId, company_id: COMPANY, name: productId, cost_price: 10 })
  }
  assert.equal(receive('2026-12-01'), 'capital')
  write('ISSUE', '2026-12-02', 5)
  assert.equal(receive('2027-03-01'), 'owed', 'sold out in December')

  another()
  write('COUNT', '2027-01-10', 3)
  assert.equal(receive('2027-03-01'), 'owed', 'counted in January')

  another()
  for (const warehouse of [main, shop]) receive('2026-12-01', warehouse)
  write('COUNT', '2027-01-02', 5)
  assert.equal(receive('2027-01-03'), 'owed', 'left behind, and counted since')
  assert.equal(receive('2027-01-03', shop), 'capital', 'left behind in another warehouse')

  another()
  for (const warehouse of [main, shop]) receive('2026-12-01', warehouse)
  assert.equal(receive('2027-01-03'), 'capital', 'left behind')
  const goods = { fromWarehouseId: main, toWarehouseId: shop, productId, quantity: 1, date: '2027-01-04' }
  transferStock(ctx, goods)
  assert.equal(receive('2027-01-05', shop), 'owed', 'brought from another warehouse')
})

it('a year that is only looked at is worth what its own accounts say', async (t) => {
  const worth = () => years.map((id) => shelfInYear(COMPANY, id, productId).cost)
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
  for (const [place, fiscalYearId] of years.entries()) {
    settings.write(COMPANY, VIEWED_YEAR, fiscalYearId, 'general')
    const { summary, reconciliation, product } = await getWarehouseMovementReport(COMPANY, { productId })
    const cost = worth()[place] as number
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
    updateProduct(ctx, productId, { name: `${place}`, cost_price: cost })
    assert.deepEqual(worth(), [30, 10], 'The form is sent back as it was.')
  }
  settings.write(COMPANY, VIEWED_YEAR, years[0] as string, 'general')
  assert.throws(() => updateProduct(ctx, productId, { cost_price: 7 }), /وضع العرض/)
})

it('a file of an earlier version gives each year the costs that it was left with, or else those of today', () => {
  const worth = () => years.map((id) => shelfInYear(COMPANY, id, productId).cost)
  const entries = () => db.get('SELECT COUNT(*) FROM journal_entries')
  const before = entries()
  db.exec(`DROP TABLE product_costs;
    CREATE TABLE left_goods (fiscal_year_id TEXT, product_id TEXT, cost_price REAL);
    INSERT INTO left_goods SELECT id, '${productId}', 7 FROM fiscal_years`)
  for (const _ of [1, 2]) v88.up(db.getDatabase())
  assert.deepEqual([worth(), entries()], [[7, 10], before])
})
