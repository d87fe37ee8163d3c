/** Orders can run for months. Reports count consumption and production once, in the month of the movement. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { sum } from '../../../core/aggregates.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { addBill, addOrder, BAG, FLOUR, SALT, stockUp } from '../../../tests/workshop.ts'
import { issueMaterialsToProduction } from '../orders/issue.ts'
import { reverseMaterialIssue } from '../orders/issueReversal.ts'
import { releaseProductionOrder } from '../orders/lifecycle.ts'
import { receiveFinishedGoods } from '../orders/receipt.ts'
import { returnMaterialsFromProduction } from '../orders/returns.ts'
import { recordScrapAndLoss } from '../orders/scrap.ts'
import { readFilters } from './filters.ts'
import { getReport } from './registry.ts'
import { openRun } from './run.ts'

const ctx = ctxOf()
for (const product of [FLOUR, BAG, SALT]) stockUp(product, 1000)
const recipe = addBill({
  items: [
    { rawMaterialId: BAG, quantity: 10, itemCategory: 'PACKAGING' },
    { rawMaterialId: FLOUR, quantity: 5, scrapPercentage: 10 },
  ],
})
const start = (quantity: number) => releaseProductionOrder(ctx, addOrder(recipe, quantity).id).id
const issue = (id: string, date: string, ...items: [productId: string, quantity: number][]) =>
  issueMaterialsToProduction(ctx, id, {
    date,
    items: items.map(([productId, quantity]) => ({ productId, quantity })),
  })

const long = start(100)
issue(long, '2026-03-05', [FLOUR, 30], [BAG, 100])
issue(long, '2026-05-05', [FLOUR, 40], [SALT, 4])
reverseMaterialIssue(ctx, long, { productId: SALT, date: '2026-06-05' })
returnMaterialsFromProduction(ctx, long, { productId: FLOUR, quantity: 10, date: '2026-06-05' })
recordScrapAndLoss(ctx, long, { productId: FLOUR, quantity: 2, date: '2026-06-06' })
receiveFinishedGoods(ctx, long, { quantity: 30, rejectedQuantity: 1, date: '2026-04-05' })
receiveFinishedGoods(ctx, long, { quantity: 20, date: '2026-07-05' })
const spoiled = start(10)
issue(spoiled, '2026-04-10', [FLOUR, 5.5], [BAG, 10])
receiveFinishedGoods(ctx, spoiled, { quantity: 2, markAsCompleted: true, date: '2026-08-05' })
start(10)

type Row = Record<string, number | string>
const report = async (key: string, days: Record<string, string> = {}) =>
  (await getReport(key, openRun(COMPANY, readFilters(days)))) as unknown as { rows: Row[]; summary: Row }
const months = Array.from({ length: 12 }, (_, i) => `2026-${String(i + 1).padStart(2, '0')}`)
const inMonth = (key: string, month: string) =>
  report(key, {
    dateFrom: `${month}-01`,
    dateTo: `${month}-31`.replace(/(0[469]|11)-31/, '$1-30').replace('02-31', '02-28'),
  })

it('the totals of all months add up to those of the year', async () => {
  const sums: Record<string, string[]> = {
    '5': [
      'totalGoodConsumedQuantity',
      'totalPlannedCost',
      'totalActualCost',
      'totalScrapCost',
      'netVariance',
    ],
    '6': ['totalAcceptedQuantity', 'totalRejectedQuantity', 'totalValuation'],
    '7': ['totalPlannedScrapCost', 'totalActualScrapCost', 'netScrapCostVariance', 'totalLossIncidents'],
    '8': ['totalPlannedCost', 'totalActualCost', 'totalActualScrapCost', 'netVarianceCost'],
    '11': ['totalProducedQuantity'],
    '14': ['totalValueIn', 'totalValueOut'],
  }
  for (const [key, members] of Object.entries(sums)) {
    const { summary } = await report(key)
    const parts = await Promise.all(months.map((month) => inMonth(key, month)))
    for (const member of members) {
      const whole = Number(summary[member])
      const all = sum(parts, (part) => Number(part.summary[member]))
      assert.ok(
        whole !== 0 && Math.abs(all - whole) < 0.05,
        `report ${key}, ${member}: ${all} is not ${whole}`,
      )
    }
  }
})

it('material consumption is dated to the issue, not to the order', async () => {
  const flour = async (month: string) =>
    (await inMonth('5', month)).rows
      .filter(({ rawMaterialId, orderId }) => rawMaterialId === FLOUR && orderId === long)
      .map(({ issuedQuantity, consumedDate }) => [issuedQuantity, consumedDate])
  assert.deepEqual(await flour('2026-03'), [[30, '2026-03-05']])
  assert.deepEqual(await flour('2026-04'), [])
  assert.deepEqual(await flour('2026-05'), [[40, '2026-05-05']])
})

it('an order completed below its planned quantity shows its unit cost and the loss', async () => {
  const rowsOfSpoiled = async (key: string) =>
    (await report(key)).rows.filter(({ orderId }) => orderId === spoiled)
  const [unit] = await rowsOfSpoiled('11')
  const [variance] = await rowsOfSpoiled('9')
  // 11 for flour, 5 for bags, 4 for labour and 2 for overhead.
  assert.partialDeepStrictEqual(unit, { actualTotalCost: 22, producedQuantity: 2, actualUnitCost: 11 })
  assert.partialDeepStrictEqual(variance, {
    efficiencyStatus: 'UNFAVORABLE',
    evaluationNotes: 'تجاوز في تكلفة الوحدة',
  })
  assert.deepEqual(
    (await rowsOfSpoiled('7'))
      .filter(({ rawMaterialId }) => rawMaterialId === null)
      .map(({ actualScrapCost }) => actualScrapCost),
    [17.6],
  )
})

it('missing units count as a loss only below the planned quantity, not because of rounding', async () => {
  const id = start(5)
  for (let part = 0; part < 7; part++) issue(id, '2026-09-01', [FLOUR, 0.327])
  issue(id, '2026-09-02', [FLOUR, 0.461], [BAG, 5])
  assert.equal(receiveFinishedGoods(ctx, id, { quantity: 5, date: '2026-09-03' }).status, 'COMPLETED')
  const { rows } = await report('7')
  const lost = rows.filter((row) => String(row.id).endsWith('_order_loss')).map((row) => row.orderId)
  assert.deepEqual(lost, [spoiled])
})
