import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { addBill, addOrder, BAG, BREAD, FLOUR, SALT, SHOP, STORE, stockUp } from '../../../tests/workshop.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { recomputeStockDays } from '../../db/stockDays.ts'
import { writeStockMove } from '../../stock/writer.ts'
import { cancelProductionOrder } from '../orders/ending.ts'
import { issueMaterialsToProduction } from '../orders/issue.ts'
import { releaseProductionOrder } from '../orders/lifecycle.ts'
import { receiveFinishedGoods } from '../orders/receipt.ts'
import { returnMaterialsFromProduction } from '../orders/returns.ts'
import { readFilters } from './filters.ts'
import { getReport } from './registry.ts'
import { openRun } from './run.ts'

const ctx = ctxOf()
const bread = addBill()
updateRow('products', BREAD, { sale_price: 5 })
for (const product of [FLOUR, BAG]) stockUp(product, 1000)

/**
 * Releases an order. Ten loaves are planned at 21: 10 for flour, 5 for bags, 4 for labour and 2 for overhead.
 */
const releaseOrder = (quantity: number): string =>
  releaseProductionOrder(ctx, addOrder(bread, quantity).id).id

/** Produced as planned. */
const finished = releaseOrder(100)
issueMaterialsToProduction(ctx, finished, {})
receiveFinishedGoods(ctx, finished, { quantity: 100, isFinalReceipt: true })

/** Used twice the planned flour and returned some bags. A third of the loaves is finished. */
const wasteful = releaseOrder(60)
issueMaterialsToProduction(ctx, wasteful, {
  items: [
    { productId: FLOUR, quantity: 60 },
    { productId: BAG, quantity: 60 },
  ],
})
returnMaterialsFromProduction(ctx, wasteful, { items: [{ productId: BAG, quantity: 10 }] })
receiveFinishedGoods(ctx, wasteful, { quantity: 20 })

const released = releaseOrder(10)
const draft = addOrder(bread, 10).id
const cancelled = releaseOrder(10)
cancelProductionOrder(ctx, cancelled, {})

type Row = Record<string, unknown>
type Findings = { summary: Row; rows: Row[] }
const report = async (key: string, filters: Record<string, string> = {}) =>
  (await getReport(key, openRun(COMPANY, readFilters(filters)))) as unknown as Findings

const rowOf = ({ rows }: Findings, orderId: string): Row => rows.find((row) => row.orderId === orderId) ?? {}

describe('cost reports', () => {
  it('compare actual and planned costs, with an evaluation', async () => {
    const found = await report('9')
    const judgements: [string, Row][] = [
      [
        finished,
        { varianceCost: 0, efficiencyStatus: 'FAVORABLE', evaluationNotes: 'مطابق للتكلفة المخططة' },
      ],
      // 120 for flour, 25 for bags, 24 for labour and 12 for overhead. The plan was 126.
      [
        wasteful,
        {
          actualCost: 181,
          varianceCost: 55,
          variancePercentage: 43.65,
          materialVariance: 60,
          packagingVariance: -5,
          efficiencyStatus: 'UNFAVORABLE',
        },
      ],
      [
        released,
        { actualCost: 6, varianceCost: 0, laborVariance: 0, evaluationNotes: 'لم يبدأ التشغيل بعد' },
      ],
      [
        draft,
        { plannedCost: 21, varianceCost: 0, materialVariance: 0, evaluationNotes: 'لم يبدأ التشغيل بعد' },
      ],
    ]
    for (const [id, expected] of judgements) assert.partialDeepStrictEqual(rowOf(found, id), expected)
    assert.deepEqual(rowOf(found, cancelled), {})
    // The released order has labour and overhead from its bill. The draft has no actual cost.
    assert.partialDeepStrictEqual(found.summary, {
      ordersCount: 4,
      totalPlannedCost: 378,
      totalActualCost: 210 + 181 + 6,
    })
  })

  it('show no cost for cancelled orders, and count them only if the filters select them', async () => {
    for (const key of ['9', '10']) {
      const alone = await report(key, { orderId: cancelled })
      assert.partialDeepStrictEqual(alone.rows[0], { status: 'CANCELLED', targetQuantity: 0, plannedCost: 0 })
      assert.equal(alone.summary.ordersCount, 0)
      assert.equal((await report(key, { status: 'CANCELLED' })).summary.ordersCount, 1)
    }
  })

  it('show variances only after net consumption or production, and the same in the totals', async () => {
    const begun = releaseOrder(10)
    issueMaterialsToProduction(ctx, begun, {})
    returnMaterialsFromProduction(ctx, begun, {
      items: [
        { productId: FLOUR, quantity: 5 },
        { productId: BAG, quantity: 10 },
      ],
    })
    for (const key of ['1', '9', '10']) {
      const { summary, rows } = await report(key, { search: 'PRD' })
      assert.partialDeepStrictEqual(summary, { netVariance: 55, variancePercentage: 13.78 }, key)
      const others = rows.filter(({ orderId }) => orderId !== wasteful)
      const variances = others.flatMap((row) =>
        Object.entries(row).filter(([name, value]) => /variance/i.test(name) && value !== 0),
      )
      assert.deepEqual([others.length, variances], [key === '1' ? 5 : 4, []], key)
    }
    cancelProductionOrder(ctx, begun, {})
  })

  it('show the share of each type of cost', async () => {
    const found = await report('cost-breakdown')
    assert.partialDeepStrictEqual(rowOf(found, finished), {
      totalCost: 210,
      materialCost: 100,
      materialSharePercentage: 47.62,
      packagingSharePercentage: 23.81,
      unitCost: 2.1,
    })
    assert.partialDeepStrictEqual(rowOf(found, draft), {
      varianceCost: 0,
      materialVariance: 0,
      laborSharePercentage: 0,
    })
    assert.partialDeepStrictEqual(found.summary, { grandTotalProductionCost: 397, materialCostShare: 55.42 })
  })

  it('show the cost per unit', async () => {
    const found = await report('unit-cost')
    assert.deepEqual(new Set(found.rows.map(({ orderId }) => orderId)), new Set([finished, wasteful]))
    assert.partialDeepStrictEqual(rowOf(found, wasteful), {
      plannedUnitCost: 2.1,
      // The 20 finished loaves take a third of flour, labour and overhead, and 20 of the 50 bags.
      actualUnitCost: 3.1,
      unitCostDifference: 1,
      unitGrossMargin: 1.9,
      unitGrossMarginPercentage: 38,
    })
    // 100 at 2.10 and 20 at 3.10.
    assert.deepEqual(found.summary, {
      batchesEvaluated: 2,
      totalProducedQuantity: 120,
      weightedAverageUnitCost: 2.2667,
    })
    assert.equal((await report('unit-cost', { status: 'DRAFT' })).rows.length, 1)
  })
})

it('orders start and end on the dates of their stock moves, not on the dates of entry', async () => {
  assert.equal(rowOf(await report('unit-cost'), finished).completionDate, '2026-03-01')
  assert.equal(rowOf(await report('wip'), wasteful).startDate, '2026-03-01')
})

describe('the report on work in progress', () => {
  it('agrees with the ledger regardless of its filters', async () => {
    const all = await report('wip')
    assert.deepEqual(new Set(all.rows.map(({ orderId }) => orderId)), new Set([wasteful, released]))
    assert.equal(all.summary.isReconciled, true)
    const some = await report('wip', { search: 'لا شيء' })
    assert.partialDeepStrictEqual(some.summary, {
      openOrdersCount: 0,
      totalWipBalance: 0,
      glAccount1250Balance: all.summary.glAccount1250Balance,
      isReconciled: true,
    })
    assert.deepEqual((await report('wip', { orderId: finished })).rows, [])
  })

  it('shows a discrepancy from 0.05 on', async () => {
    const moveBy = (amount: number) =>
      db.run('UPDATE production_orders SET wip_cost = wip_cost + ? WHERE id = ?', amount, wasteful)
    for (const [amount, isReconciled] of [
      [0.04, true],
      [0.05, false],
    ] as const) {
      moveBy(amount)
      assert.partialDeepStrictEqual((await report('wip')).summary, {
        reconciliationDiscrepancy: amount,
        isReconciled,
      })
      moveBy(-amount)
    }
  })

  it('counts days from the first issue, or else from the start time in UTC', async () => {
    const { startDate, daysInProgress } = rowOf(await report('wip'), wasteful)
    assert.equal(daysInProgress, Math.floor((Date.now() - Date.parse(String(startDate))) / 86_400_000))
    const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString().slice(0, 19)
    for (const [hours, days] of [
      [23, 0],
      [25, 1],
      [-5, 0],
    ] as const) {
      updateRow('production_orders', released, { started_at: hoursAgo(hours).replace('T', ' ') })
      assert.equal(rowOf(await report('wip'), released).daysInProgress, days)
    }
  })
})

describe('stock reports', () => {
  it('list stock moves with their order, including returns', async () => {
    const found = await report('warehouse-movements', { orderId: wasteful })
    const bags = found.rows.filter(({ productId }) => productId === BAG)
    const { order_number } = db.get<{ order_number: string }>(
      'SELECT order_number FROM production_orders WHERE id = ?',
      wasteful,
    ) as { order_number: string }
    assert.deepEqual(
      bags.map(({ type, quantity, orderNumber }) => [type, quantity, orderNumber]),
      [
        ['IN', 10, order_number],
        ['OUT', 60, order_number],
      ],
    )
    assert.partialDeepStrictEqual(found.summary, { totalQuantityIn: 30, totalQuantityOut: 120 })
  })

  it('list moves without an order only if they have no document and their notes mention production', async () => {
    const goods = { productId: SALT, type: 'IN', quantity: 1, unitCost: 1, warehouseId: STORE } as const
    const notes = 'من مصنع تصنيع الملح'
    const listed = async (referenceType: string) => {
      const { id } = writeStockMove(ctx, { ...goods, notes, referenceType, date: '2026-03-01' })
      return (await report('warehouse-movements')).rows.some((row) => row.id === id)
    }
    assert.deepEqual([await listed('MANUAL'), await listed('PURCHASE_INVOICE')], [true, false])
  })

  it('use the date of the movement, not of its entry', async () => {
    const moves = async (dateFrom: string, dateTo: string) =>
      (await report('warehouse-movements', { orderId: wasteful, dateFrom, dateTo })).rows
    assert.deepEqual(
      (await moves('2026-03-01', '2026-03-01')).map(({ moveDate }) => String(moveDate).slice(0, 10)),
      Array(4).fill('2026-03-01'),
    )
    assert.deepEqual(await moves('2026-03-02', '2026-12-31'), [])
  })

  it('value finished goods at average cost, by warehouse', async () => {
    const [row, ...others] = (await report('fg-valuation')).rows
    assert.deepEqual(others, [])
    assert.partialDeepStrictEqual(row, {
      productId: BREAD,
      warehouseId: SHOP,
      quantityOnHand: 120,
      potentialRevenue: 600,
    })
    updateRow('products', BREAD, { name: 'خبز - عبوة 5 أرغفة', category: 'خبز التغليف' })
    const everywhere = await report('fg-valuation', { showZeroStock: 'true' })
    assert.deepEqual(new Set(everywhere.rows.map(({ warehouseId }) => warehouseId)), new Set([STORE, SHOP]))
    assert.equal(everywhere.summary.totalFinishedProductsCount, 1)
    const filters: [Record<string, string>, number][] = [
      [{ productId: FLOUR }, 1],
      [{ productId: SALT }, 0],
      [{ category: 'PACKAGING' }, 1],
      [{ category: 'SERVICE' }, 0],
      [{ status: 'CANCELLED' }, 1],
      [{ dateFrom: '2026-03-02' }, 0],
    ]
    for (const [filter, count] of filters)
      assert.equal((await report('fg-valuation', filter)).rows.length, count, JSON.stringify(filter))
  })
})

describe('the profitability report', () => {
  const sold = { company_id: COMPANY, warehouse_id: SHOP, status: 'POSTED' }
  insertRow('sales_invoices', { ...sold, id: 'inv', invoice_number: 'inv', invoice_date: '2026-04-01' })
  insertRow('sales_invoice_lines', {
    id: 'line',
    invoice_id: 'inv',
    product_id: BREAD,
    quantity: 50,
    unit_price: 5,
  })
  insertRow('sales_returns', {
    ...sold,
    id: 'ret',
    return_number: 'ret',
    return_date: '2026-04-02',
    original_invoice_id: 'inv',
    original_invoice_number: 'inv',
  })
  insertRow('sales_return_lines', {
    id: 'back',
    return_id: 'ret',
    product_id: SALT,
    quantity: 3,
    unit_price: 2,
  })

  it('includes returns of products sold earlier', async () => {
    const found = await report('profitability')
    assert.deepEqual(
      found.rows.map(({ productId, unitsSold, netRevenue }) => [productId, unitsSold, netRevenue]),
      [
        [BREAD, 50, 250],
        [SALT, -3, -6],
      ],
    )
    assert.equal(found.summary.totalNetRevenue, 244)
    assert.equal((await report('profitability', { fiscalYearId: 'ALL' })).rows.length, 4)
    assert.deepEqual(
      (await report('profitability', { status: 'COMPLETED' })).rows.map(({ productId }) => productId),
      [BREAD],
    )
  })

  it('uses sales and stock of the same fiscal year, even if that year has no record', async () => {
    const { id } = writeStockMove(ctx, {
      productId: BREAD,
      type: 'IN',
      quantity: 7,
      unitCost: 2,
      warehouseId: SHOP,
      date: '2026-05-01',
      referenceType: 'MANUAL',
    })
    // A move of a fiscal year whose record was deleted.
    updateRow('stock_moves', id, { move_date: '2025-05-01', fiscal_year_id: null })
    recomputeStockDays(db)
    const years: [string, [sold: number, unsold: number]][] = [
      ['', [50, 120]],
      ['fy_2026', [50, 120]],
      ['سنة 2026', [50, 120]],
      ['ALL', [50, 127]],
    ]
    for (const [fiscalYearId, expected] of years) {
      const row = (await report('profitability', { fiscalYearId })).rows.find(
        ({ productId }) => productId === BREAD,
      )
      assert.deepEqual([row?.unitsSold, row?.unsoldStockQuantity], expected, fiscalYearId)
    }
    updateRow('sales_invoices', 'inv', { invoice_date: '2025-06-01' })
    const [before] = (await report('profitability', { fiscalYearId: '2025' })).rows
    assert.partialDeepStrictEqual(before, { productId: BREAD, unitsSold: 50, unsoldStockQuantity: 7 })
  })
})
