import { mapInTurns } from '../../http/turns.ts'
import type { ProductionOrderFigures } from '../costing/orderCosting.ts'
import {
  ALL_BUT_CANCELLED,
  COST_STATES,
  type CostedOrder,
  costedOrders,
  countedRows,
  netVariance,
  ORDER,
  PLANNED_COSTS,
  PLANNED_TOTALS,
  unlessCancelled,
  unlessNotBegun,
  varianceOf,
  variancePercentageOf,
} from './costedOrders.ts'
import { buildRow, columnsOf, percent, shownPercent, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

/**
 * A cost in percent of the order's total. The shares of an order can add up to more than 100 %, because
 * recovered scrap reduces only the total.
 */
const shareOf = (read: (costing: ProductionOrderFigures) => number) =>
  unlessCancelled((costing) => percent(read(costing), costing.totalActualProductionCost))

const COLUMNS = columnsOf<CostedOrder>()(
  ...ORDER,
  ...PLANNED_COSTS,
  [
    ['materialCost', 'actualMaterialCost'],
    'money',
    unlessCancelled((costing) => costing.actualDirectMaterialCost),
  ],
  [['laborCost', 'actualLaborCost'], 'money', unlessCancelled((costing) => costing.actualLaborCost)],
  [
    ['overheadCost', 'actualOverheadCost', 'actualTotalOverheadCost'],
    'money',
    unlessCancelled((costing) => costing.actualTotalOverheadCost),
  ],
  ['machineCost', 'money', unlessCancelled((costing) => costing.actualMachineCost)],
  [
    'indirectOverheadCost',
    'money',
    unlessCancelled((costing) => Math.max(0, costing.actualTotalOverheadCost - costing.actualMachineCost)),
  ],
  [
    ['packagingCost', 'actualPackagingCost'],
    'money',
    unlessCancelled((costing) => costing.actualPackagingCost),
  ],
  [
    ['otherDirectCost', 'actualOtherDirectCost'],
    'money',
    unlessCancelled((costing) => costing.actualOtherDirectCost),
  ],
  [['scrapCost', 'actualScrapCost'], 'money', unlessCancelled((costing) => costing.actualScrapCost)],
  [
    ['totalCost', 'actualTotalCost'],
    'money',
    unlessCancelled((costing) => costing.totalActualProductionCost),
  ],
  ['varianceCost', 'money', varianceOf],
  ['variancePercentage', 'percent', variancePercentageOf],
  ['scrapVariance', 'money', unlessNotBegun((costing) => costing.scrapVariance)],
  ['packagingVariance', 'money', unlessNotBegun((costing) => costing.packagingVariance)],
  ['materialVariance', 'money', unlessNotBegun((costing) => costing.materialVariance)],
  ['materialSharePercentage', 'percent', shareOf((costing) => costing.actualDirectMaterialCost)],
  ['laborSharePercentage', 'percent', shareOf((costing) => costing.actualLaborCost)],
  ['overheadSharePercentage', 'percent', shareOf((costing) => costing.actualTotalOverheadCost)],
  ['packagingSharePercentage', 'percent', shareOf((costing) => costing.actualPackagingCost)],
  ['otherSharePercentage', 'percent', shareOf((costing) => costing.actualOtherDirectCost)],
  ['scrapSharePercentage', 'percent', shareOf((costing) => costing.actualScrapCost)],
  ['unitCost', 4, unlessCancelled((costing) => costing.costPerGoodFinishedUnit)],
  ...COST_STATES,
)

/** Actual costs of orders by type, with the share of each. */
export async function getOrderCostBreakdown(run: ReportRun) {
  const orders = await costedOrders(run, { ...ALL_BUT_CANCELLED, join: ['product'] })
  const rows = await mapInTurns(orders, (costed) => buildRow(run, COLUMNS, costed))
  const counted = countedRows(run, rows)
  const sums = totals(
    run,
    counted,
    ...PLANNED_TOTALS,
    [['grandTotalProductionCost', 'totalActualCost'], 'money', 'totalCost'],
    [['totalMaterialCost', 'totalActualMaterialCost'], 'money', 'materialCost'],
    [['totalLaborCost', 'totalActualLaborCost'], 'money', 'laborCost'],
    [['totalOverheadCost', 'totalActualOverheadCost'], 'money', 'overheadCost'],
    ['totalMachineCost', 'money', 'machineCost'],
    [['totalPackagingCost', 'totalActualPackagingCost'], 'money', 'packagingCost'],
    [['totalOtherDirectCost', 'totalActualOtherDirectCost'], 'money', 'otherDirectCost'],
    ['totalScrapCost', 'money', 'scrapCost'],
    ['totalScrapVariance', 'money', 'scrapVariance'],
  )
  const share = (part: number) => shownPercent(part, sums.totalActualCost)
  return {
    summary: {
      ordersCount: counted.length,
      ...sums,
      ...netVariance(run, counted),
      materialCostShare: share(sums.totalMaterialCost),
      laborCostShare: share(sums.totalLaborCost),
      overheadCostShare: share(sums.totalOverheadCost),
      packagingCostShare: share(sums.totalPackagingCost),
      otherCostShare: share(sums.totalOtherDirectCost),
      scrapCostShare: share(sums.totalScrapCost),
    },
    rows,
  }
}
