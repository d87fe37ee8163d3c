/** If manufacturing is kept out of the ledger, only purchases and sales change the value of its inventory. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { withYearUntilNext } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { addBill, addOrder, BAG, BREAD, FLOUR, SALT, SHOP, STORE } from '../../tests/workshop.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { generateFiscalYearPeriods } from '../ledger/fiscal/generation.ts'
import { createFiscalYear } from '../ledger/fiscal/years.ts'
import { createManualMove } from '../stock/moves/recording.ts'
import { createInvoice } from '../trading/invoices/creation.ts'
import { SIDES, type TradeSide } from '../trading/sides.ts'
import { createBom } from './bills/maintenance.ts'
import { recordProductionCostAllocation } from './orders/costs.ts'
import { issueMaterialsToProduction } from './orders/issue.ts'
import { releaseProductionOrder } from './orders/lifecycle.ts'
import { receiveFinishedGoods } from './orders/receipt.ts'

const ctx = ctxOf()
generateFiscalYearPeriods(ctx, 'fy_2026')
settings.write(COMPANY, 'manufacturing_gl_posting_enabled', 'false', 'manufacturing')
const bomId = addBill()

function trade(side: TradeSide, date: string, prices: Record<string, number>, warehouse_id: string): void {
  const items = Object.entries(prices).map(([product_id, price]) => ({
    product_id,
    quantity: 100,
    [side.priceColumn]: price,
    tax_rate: 0,
  }))
  createInvoice(ctx, side, { auto_post: true, invoice_date: date, warehouse_id, items })
}

function bake(date: string): void {
  trade(SIDES.purchases, date, { [FLOUR]: 2, [BAG]: 0.5, [SALT]: 1 }, STORE)
  const { id } = releaseProductionOrder(ctx, addOrder(bomId, 100, { startDate: date }).id)
  issueMaterialsToProduction(ctx, id, {})
  receiveFinishedGoods(ctx, id, { quantity: 100 })
  createManualMove(ctx, { productId: FLOUR, warehouseId: STORE, quantity: 10, type: 'IN', date })
}

const costChangeEntries = () =>
  db.all(`SELECT date, total_debit FROM journal_entries WHERE reference_type = 'COST_CHANGE'`)

it('many documents in one transaction cause no gain or loss', () => {
  db.transaction(() => {
    bake('2026-03-01')
    trade(SIDES.sales, '2026-03-02', { [BREAD]: 9 }, SHOP)
  })
  assert.deepEqual(costChangeEntries(), [])
})

it('a count by hand before late production documents causes no gain', () => {
  const counted = { warehouseId: SHOP, quantity: 100, type: 'ADJUSTMENT', date: '2026-03-20' }
  createManualMove(ctx, { productId: BREAD, ...counted })
  db.transaction(() => bake('2026-03-10'))
  assert.deepEqual(costChangeEntries(), [])
})

it('goods issued to an order before their own production cause no gain', () => {
  settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
  const cake = 'cake'
  const roll = 'roll'
  const day = { date: '2026-03-25' }
  for (const id of [cake, roll])
    insertRow('products', { id, company_id: COMPANY, name: id, sku: id, unit: 'piece', cost_price: 0 })
  const orderOf = (made: string, rawMaterialId: string) => {
    const bill = { name: made, finishedProductId: made, yieldQuantity: 1, outputUnit: 'piece' }
    const { id } = createBom(ctx, { ...bill, items: [{ rawMaterialId, quantity: 1 }] })
    return releaseProductionOrder(ctx, addOrder(id, 10, { destinationWarehouseId: STORE }).id).id
  }
  const rolls = orderOf(roll, FLOUR)
  const cakes = orderOf(cake, roll)
  issueMaterialsToProduction(ctx, cakes, day)
  issueMaterialsToProduction(ctx, rolls, day)
  recordProductionCostAllocation(ctx, rolls, { ...day, costType: 'LABOR', amount: 70 })
  receiveFinishedGoods(ctx, rolls, { ...day, quantity: 10 })
  assert.deepEqual(costChangeEntries(), [])
})

it('a fiscal year created after its documents causes no gain or loss', () => {
  withYearUntilNext(2026, () => bake('2027-01-05'))
  createFiscalYear(ctx, { name: '2027', start_date: '2027-01-01', end_date: '2027-12-31' })
  assert.deepEqual(costChangeEntries(), [])
})
