/**
 * Orders that run across New Year belong to both years. Their consumption and production belong to the year
 * of the movement.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { addYear } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { addBill, addOrder, BAG, FLOUR, STORE, stockUp } from '../../../tests/workshop.ts'
import { db } from '../../db/connections.ts'
import { v74 } from '../../db/migrations/074_days_of_receipts_and_scrap.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { getAccountByCode } from '../../ledger/chart/accounts.ts'
import { makeActive } from '../../ledger/fiscal/context.ts'
import { insertEntry } from '../../ledger/journal/writer.ts'
import { createStockMove } from '../../stock/moves/recording.ts'
import { updateProduct } from '../../stock/products/maintenance.ts'
import { issueMaterialsToProduction } from '../orders/issue.ts'
import { releaseProductionOrder } from '../orders/lifecycle.ts'
import { getProductionOrders } from '../orders/orders.ts'
import { receiveFinishedGoods } from '../orders/receipt.ts'
import { readFilters } from './filters.ts'
import { getReport } from './registry.ts'
import { openRun } from './run.ts'

const ctx = ctxOf()
addYear(2027)
const bread = addBill()
for (const product of [FLOUR, BAG]) stockUp(product, 1000)

/** Starts an order for ten loaves at 2.10 each. */
function start(startDate: string, more: { endDate?: string; finished?: string } = {}): string {
  const { id } = releaseProductionOrder(ctx, addOrder(bread, 10, { startDate, ...more }).id)
  issueMaterialsToProduction(ctx, id, { date: startDate })
  if (more.finished) receiveFinishedGoods(ctx, id, { quantity: 10, date: more.finished })
  return id
}

const orders = {
  early: start('2026-12-01', { endDate: '2027-01-31', finished: '2026-12-28' }),
  late: start('2026-12-15', { endDate: '2026-12-24', finished: '2027-01-05' }),
  open: start('2026-12-20', { endDate: '2026-12-30' }),
  planned: releaseProductionOrder(ctx, addOrder(bread, 10, { startDate: '2027-01-10' }).id).id,
}

it('the order list contains open orders in both years, also if they were planned for the next one', () => {
  updateRow('production_orders', orders.planned, { created_at: '2026-12-20 10:00:00' })
  const listed = (fiscalYearId: string) => {
    const found = getProductionOrders(COMPANY, { fiscalYearId })
    return Object.entries(orders).flatMap(([name, id]) => (found.some((one) => one.id === id) ? [name] : []))
  }
  assert.deepEqual(listed('fy_2026'), ['early', 'late', 'open', 'planned'])
  assert.deepEqual(listed('fy_2027'), ['late', 'open', 'planned'])
})

it('a draft of December is listed in both years until it ends, whenever it was entered', () => {
  for (const created_at of ['2026-12-31 08:00:00', '2027-01-02 08:00:00']) {
    const { id } = addOrder(bread, 10, { startDate: '2026-12-31' })
    updateRow('production_orders', id, { created_at })
    const years = () =>
      ['fy_2026', 'fy_2027'].filter((fiscalYearId) =>
        getProductionOrders(COMPANY, { fiscalYearId }).some((one) => one.id === id),
      )
    assert.deepEqual(years(), ['fy_2026', 'fy_2027'], created_at)
    updateRow('production_orders', id, { status: 'CANCELLED' })
    assert.deepEqual(years(), ['fy_2026'], created_at)
  }
})

type Report = { summary: Record<string, unknown>; rows: { orderId: string }[] }
const report = async (key: string, fiscalYearId: string) =>
  (await getReport(key, openRun(COMPANY, readFilters({ fiscalYearId })))) as unknown as Report

async function ordersOf(key: string, year: string): Promise<string[]> {
  const found = new Set((await report(key, year)).rows.map(({ orderId }) => orderId))
  return Object.entries(orders).flatMap(([name, id]) => (found.has(id) ? [name] : []))
}

it('each report lists the orders that were open in its year or had movements in it', async () => {
  const all = [
    ['early', 'late', 'open'],
    ['late', 'open', 'planned'],
  ]
  const used = [['early', 'late', 'open'], ['planned']]
  const expected: Record<string, string[][]> = {
    '1': all,
    '3': [['open'], ['open', 'planned']],
    '5': [['early', 'late', 'open'], []],
    '7': used,
    '8': used,
    '9': all,
    '10': all,
    // The open order has produced nothing yet.
    '11': [['early', 'open'], ['late']],
    '12': [['open'], ['open', 'planned']],
  }
  for (const [key, years] of Object.entries(expected))
    assert.deepEqual([await ordersOf(key, 'fy_2026'), await ordersOf(key, 'fy_2027')], years, `report ${key}`)
})

it('finished goods belong to the year of their receipt, not of its entry', async () => {
  const received = async () => [await ordersOf('6', 'fy_2026'), await ordersOf('6', 'fy_2027')]
  assert.deepEqual(await received(), [['early'], ['late']])
  db.run('UPDATE production_finished_goods_receipts SET receipt_date = NULL')
  v74.up(db.getDatabase())
  assert.deepEqual(await received(), [['early'], ['late']], 'after the migration of an earlier version')
})

it('work in progress matches its account in both years, also with an opening entry', async () => {
  const idOf = (code: string) => getAccountByCode(COMPANY, code)?.id ?? ''
  const entry = { company_id: COMPANY, entry_number: 'OP-1', date: '2027-01-01', reference_type: 'OPENING' }
  insertEntry({ ...entry, description: 'أرصدة مدورة', created_by: null }, [
    { account_id: idOf('1250'), debit: 21 },
    { account_id: idOf('211000'), credit: 21 },
  ])
  for (const [year, count] of [
    ['fy_2026', 1],
    ['fy_2027', 2],
  ] as const)
    assert.partialDeepStrictEqual((await report('12', year)).summary, {
      openOrdersCount: count,
      totalWipBalance: 21,
      glAccount1250Balance: 21,
      isReconciled: true,
    })
})

it('each year has its own stock and unit costs', async () => {
  const sold = { company_id: COMPANY, id: 'inv', invoice_number: 'inv', status: 'POSTED' }
  insertRow('sales_invoices', { ...sold, invoice_date: '2026-04-01' })
  insertRow('sales_invoice_lines', {
    id: 'line',
    invoice_id: 'inv',
    product_id: FLOUR,
    quantity: 10,
    unit_price: 6,
  })
  makeActive(COMPANY, 'fy_2027')
  createStockMove(ctx, { type: 'IN', productId: FLOUR, warehouseId: STORE, quantity: 30, date: '2027-01-12' })
  updateProduct(ctx, FLOUR, { cost_price: 4.4 })

  const flour = async (key: string, year: string) =>
    (await report(key, year)).rows.find((row) => Object.values(row).includes(FLOUR))
  const { id } = addOrder(bread, 260, { startDate: '2027-01-12' })
  for (const year of ['', 'fy_2027', 'ALL'])
    assert.partialDeepStrictEqual(await flour('4', year), { availableWarehouseStock: 30 }, year)
  assert.throws(() => releaseProductionOrder(ctx, id), /المتاح: 30، المطلوب: 130/)
  assert.partialDeepStrictEqual(await flour('15', 'fy_2026'), { currentWacCost: 2, grossProfit: 40 })
})
