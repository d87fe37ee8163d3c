/**
 * During random production without any sales, a workshop makes no profit, and its stock, accounts and reports
 * agree.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { sum } from '../core/aggregates.ts'
import { round } from '../core/numbers.ts'
import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { Refusal } from '../src/http/refusal.ts'
import { createBom, updateBom } from '../src/manufacturing/bills/maintenance.ts'
import { recordProductionCostAllocation } from '../src/manufacturing/orders/costs.ts'
import { cancelProductionOrder, closeProductionOrder } from '../src/manufacturing/orders/ending.ts'
import { issueMaterialsToProduction } from '../src/manufacturing/orders/issue.ts'
import { reverseMaterialIssue } from '../src/manufacturing/orders/issueReversal.ts'
import { releaseProductionOrder } from '../src/manufacturing/orders/lifecycle.ts'
import { receiveFinishedGoods } from '../src/manufacturing/orders/receipt.ts'
import { returnMaterialsFromProduction } from '../src/manufacturing/orders/returns.ts'
import { readFilters } from '../src/manufacturing/reports/filters.ts'
import { getReport } from '../src/manufacturing/reports/registry.ts'
import { openRun } from '../src/manufacturing/reports/run.ts'
import { updateProduct } from '../src/stock/products/maintenance.ts'
import { getProducts } from '../src/stock/products/products.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { SIDES } from '../src/trading/sides.ts'
import { assertBooksAgree, assertStockAgrees } from './books.ts'
import { COMPANY, ctxOf } from './harness.ts'
import { performRandomAction, pick, randomBelow } from './random.ts'
import { addOrder, STORE } from './workshop.ts'

const ctx = ctxOf()
const { purchases } = SIDES
insertRow('suppliers', { id: 'sup', company_id: COMPANY, code: 'S1', name: 'مورد الأخشاب' })

const [BOARD, GLUE, DRAWER, CUPBOARD] = ['prd_board', 'prd_glue', 'prd_drawer', 'prd_cupboard'] as const
const GOODS = [BOARD, GLUE, DRAWER, CUPBOARD]
for (const id of GOODS)
  insertRow('products', { id, company_id: COMPANY, name: id, sku: id, unit: 'piece', cost_price: 0 })

const buy = (product_id: string, quantity: number, price: number) =>
  createInvoice(ctx, purchases, {
    [purchases.partyId]: 'sup',
    invoice_date: '2026-03-01',
    warehouse_id: STORE,
    auto_post: true,
    items: [{ product_id, quantity, [purchases.priceColumn]: price }],
  })
buy(BOARD, 100, 200)
buy(GLUE, 100, 3.333)

const recipe = (finishedProductId: string, yieldQuantity: number, parts: Record<string, number>) =>
  createBom(ctx, {
    name: finishedProductId,
    finishedProductId,
    yieldQuantity,
    outputUnit: 'piece',
    laborCost: 10,
    items: Object.entries(parts).map(([rawMaterialId, quantity]) => ({
      rawMaterialId,
      quantity,
      scrapPercentage: rawMaterialId === BOARD ? 5 : 0,
    })),
  }).id
const RECIPES = [
  recipe(DRAWER, 4, { [BOARD]: 4, [GLUE]: 1 }),
  recipe(CUPBOARD, 1, { [DRAWER]: 2, [BOARD]: 1 }),
]

interface Order {
  id: string
  left: number
}

/** A random order in progress. Materials can be returned only if it has not produced anything yet. */
function randomOpenOrder(condition = 'TRUE'): Order {
  const orders = db.all<Order>(
    `SELECT id, target_quantity - produced_quantity AS left FROM production_orders
     WHERE status IN ('RELEASED', 'IN_PROGRESS', 'PARTIALLY_COMPLETED') AND ${condition} ORDER BY rowid`,
  )
  if (orders.length === 0) throw new Refusal('Nothing is at work.')
  return pick(orders)
}
const randomUnproducedOrder = () => randomOpenOrder('produced_quantity = 0').id
const someMaterial = () => ({ productId: pick([BOARD, GLUE, DRAWER]), quantity: 1 + randomBelow(3) })

const ACTIONS: Readonly<Record<string, () => unknown>> = {
  purchase: () => buy(pick(GOODS), 1 + randomBelow(9), (1 + randomBelow(60_000)) / 100),
  order: () =>
    releaseProductionOrder(
      ctx,
      addOrder(pick(RECIPES), 1 + randomBelow(6), { destinationWarehouseId: STORE, startDate: '2026-03-02' })
        .id,
    ),
  issue: () => issueMaterialsToProduction(ctx, randomOpenOrder().id, {}),
  waste: () => issueMaterialsToProduction(ctx, randomOpenOrder().id, { items: [someMaterial()] }),
  return: () => returnMaterialsFromProduction(ctx, randomUnproducedOrder(), someMaterial()),
  reversal: () => reverseMaterialIssue(ctx, randomUnproducedOrder(), { productId: someMaterial().productId }),
  wages: () => recordProductionCostAllocation(ctx, randomOpenOrder().id, { costType: 'LABOR', amount: 7.77 }),
  part: () =>
    receiveFinishedGoods(ctx, randomOpenOrder().id, { quantity: 1, markAsCompleted: randomBelow(4) === 0 }),
  rest() {
    const { id, left } = randomOpenOrder()
    receiveFinishedGoods(ctx, id, { quantity: left })
  },
  closing: () => closeProductionOrder(ctx, randomOpenOrder('produced_quantity > 0').id),
  cancellation: () => cancelProductionOrder(ctx, randomUnproducedOrder(), {}),
  recipe: () => updateBom(ctx, pick(RECIPES), { laborCost: randomBelow(100) }),
  look: () => getProducts(COMPANY),
}

/**
 * Once a user has set a cost by hand, any correction of the real cost is a profit or loss. So this action
 * takes part only at the end.
 */
const MANUAL_COST_ACTIONS = {
  'cost by hand': () => updateProduct(ctx, pick(GOODS), { cost_price: (1 + randomBelow(60_000)) / 100 }),
}

const read = (query: string): number => round(db.get<{ value: number }>(query, COMPANY)?.value)
const profit = () =>
  read(`SELECT TOTAL(CASE type WHEN 'REVENUE' THEN balance WHEN 'EXPENSE' THEN -balance END) AS value
    FROM accounts WHERE company_id = ?`)
const stockValue = () =>
  read('SELECT TOTAL(stock_quantity * cost_price) AS value FROM products WHERE company_id = ?')
const inventoryBalance = () =>
  read(`SELECT TOTAL(balance) AS value FROM accounts
    WHERE company_id = ? AND id IN (SELECT account_id FROM warehouses)`)

/**
 * What closed orders have written off, including later changes in the cost of their materials. The few
 * entries with these texts are selected first, because otherwise each order would search all of them.
 */
const SUM_OF_LOSSES = `WITH lost AS MATERIALIZED (
    SELECT * FROM journal_entries entry JOIN journal_lines line ON line.entry_id = entry.id
    WHERE description LIKE 'إثبات انحرافات وخسائر%' OR memo LIKE 'فرق تكلفة خامات أمر الإنتاج %')
  SELECT TOTAL(IIF(own.id = reference_id, debit, debit - credit)) AS value
  FROM production_orders own JOIN lost
  WHERE own.company_id = ? AND own.status = 'COMPLETED' AND (
    own.id = reference_id AND description LIKE 'إثبات انحرافات وخسائر%'
    OR memo = 'فرق تكلفة خامات أمر الإنتاج ' || order_number
      AND account_id IN (SELECT id FROM accounts WHERE type = 'EXPENSE'))`

type Row = Record<string, unknown>
type Report = { summary: Row; rows: Row[] }
const runReport = async (key: string) =>
  (await getReport(key, openRun(COMPANY, readFilters({})))) as unknown as Report

/**
 * Asserts that the totals of each report equal the sum of its rows, and that all reports agree on orders and
 * materials.
 */
async function assertReportsAgree(after: string): Promise<void> {
  const [register, scrap, materials, costs, parts] = (await Promise.all(
    ['1', '7', '8', '9', '10'].map(runReport),
  )) as [Report, Report, Report, Report, Report]
  const [first, ...others] = [register, costs, parts].map(({ summary, rows }) => {
    const counted = rows.filter(({ status }) => status !== 'CANCELLED')
    const { netVariance, totalActualCost, totalPlannedCost } = summary
    assert.equal(netVariance, round(sum(counted as { varianceCost: number }[], 'varianceCost')), after)
    const ofOrders = counted.map(({ orderId, varianceCost, variancePercentage, plannedCost }) => [
      orderId,
      varianceCost,
      variancePercentage,
      plannedCost,
    ])
    return { netVariance, totalActualCost, totalPlannedCost, ofOrders }
  })
  for (const other of others) assert.deepEqual(other, first, after)
  // The scrap report includes losses of orders that produced too little, which belong to no material.
  const lost = sum(
    scrap.rows.filter(({ id }) => String(id).endsWith('_order_loss')) as { actualScrapCost: number }[],
    'actualScrapCost',
  )
  // Each material is rounded separately.
  for (const [one, other] of [
    [register.summary.totalScrapVariance, Number(scrap.summary.netScrapCostVariance) - lost],
    [register.summary.totalScrapVariance, materials.summary.netScrapCostVariance],
    [costs.summary.materialVariance, materials.summary.netVarianceCost],
    [lost, read(SUM_OF_LOSSES)],
  ])
    assert.ok(Math.abs(Number(one) - Number(other)) < 0.5, `${one} and ${other} after ${after}`)
}

it('makes no profit in a month without sales, and stock, accounts and reports agree after each action', async () => {
  const done = new Map<string, number>()
  // A closed order loses less if its materials turn out to be cheaper, which is no profit.
  const profitWithLosses = () => profit() + read(SUM_OF_LOSSES)
  let before = profitWithLosses()
  for (let step = 1; step <= 2000; step++) {
    const isEarlier = step <= 1500
    const name = performRandomAction(isEarlier ? ACTIONS : { ...ACTIONS, ...MANUAL_COST_ACTIONS })
    if (!name) continue
    done.set(name, (done.get(name) ?? 0) + 1)
    const after = `${name} in step ${step}`
    const now = profitWithLosses()
    // A purchase changes the cost of earlier issues, which are rounded one by one. The cents are booked
    // together later.
    const rounding = name === 'purchase' ? 0.1 : 0.02
    if (isEarlier) assert.ok(now - before < rounding, `${round(now - before)} of profit after ${after}`)
    before = now
    const [stock, booked] = [stockValue(), inventoryBalance()]
    assert.ok(Math.abs(stock - booked) < 0.1, `${stock} in stock, ${booked} in accounts after ${after}`)
    assertStockAgrees(after)
    if (step % 10 === 0) await assertReportsAgree(after)
  }
  assertBooksAgree()
  for (const name of Object.keys({ ...ACTIONS, ...MANUAL_COST_ACTIONS }))
    assert.ok((done.get(name) ?? 0) > 1, `Too seldom: ${name}`)
})
