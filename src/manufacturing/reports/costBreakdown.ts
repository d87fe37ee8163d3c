import { round } from '../../../core/numbers.ts'
import { oneByOne } from '../../http/turns.ts'
import type { ProductionOrderFigures } from '../costing/orderCosting.ts'
import {
  ALL_BUT_CANCELLED,
  COST_STATES,
  type CostedOrder,
  costedOrders,
  countedRows,
  isCancelled,
  isUnstarted,
  netVariance,
  PLANNED_COSTS,
  PLANNED_TOTALS,
  unlessCancelled,
} from './costedOrders.ts'
import { buildRow, columnsOf, percent, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

/** A part of the costs in per cent of what the order has cost. What scrap has brought in is off that, not off the parts. */
const shareOf = (read: (costing: ProductionOrderFigures) => number) =>
  unlessCancelled((costing) => percent(read(costing), costing.totalActualProductionCost))

const variance = ({ costing }: CostedOrder): number =>
  isCancelled(costing) || isUnstarted(costing)
    ? 0
    : round(costing.totalActualProductionCost - costing.plannedTotalCost)

const COLUMNS = columnsOf<CostedOrder>()(
  ['orderId', null, ({ order }) => order.id],
  ['orderNumber', null, ({ order }) => order.order_number],
  ['productName', null, ({ order }) => order.product_name],
  ['productSku', null, ({ order }) => order.product_sku],
  ['status', null, ({ order }) => order.status],
  ...PLANNED_COSTS,
  [['materialCost', 'actualMaterialCost'], 2, unlessCancelled((costing) => costing.actualDirectMaterialCost)],
  [['laborCost', 'actualLaborCost'], 2, unlessCancelled((costing) => costing.actualLaborCost)],
  [
    ['overheadCost', 'actualOverheadCost', 'actualTotalOverheadCost'],
    2,
    unlessCancelled((costing) => costing.actualTotalOverheadCost),
  ],
  ['machineCost', 2, unlessCancelled((costing) => costing.actualMachineCost)],
  [
    'indirectOverheadCost',
    2,
    unlessCancelled((costing) => Math.max(0, costing.actualTotalOverheadCost - costing.actualMachineCost)),
  ],
  [['packagingCost', 'actualPackagingCost'], 2, unlessCancelled((costing) => costing.actualPackagingCost)],
  [
    ['otherDirectCost', 'actualOtherDirectCost'],
    2,
    unlessCancelled((costing) => costing.actualOtherDirectCost),
  ],
  [['scrapCost', 'actualScrapCost'], 2, unlessCancelled((costing) => costing.actualScrapCost)],
  [['totalCost', 'actualTotalCost'], 2, unlessCancelled((costing) => costing.totalActualProductionCost)],
  ['varianceCost', 2, variance],
  ['variancePercentage', 2, (costed) => percent(variance(costed), costed.costing.plannedTotalCost)],
  ['scrapVariance', 2, unlessCancelled((costing) => costing.actualScrapCost - costing.plannedScrapCost)],
  [
    'packagingVariance',
    2,
    unlessCancelled((costing) => costing.actualPackagingCost - costing.plannedPackagingCost),
  ],
  [
    'materialVariance',
    2,
    unlessCancelled((costing) => costing.actualDirectMaterialCost - costing.plannedDirectMaterialCost),
  ],
  ['materialSharePercentage', 2, shareOf((costing) => costing.actualDirectMaterialCost)],
  ['laborSharePercentage', 2, shareOf((costing) => costing.actualLaborCost)],
  ['overheadSharePercentage', 2, shareOf((costing) => costing.actualTotalOverheadCost)],
  ['packagingSharePercentage', 2, shareOf((costing) => costing.actualPackagingCost)],
  ['otherSharePercentage', 2, shareOf((costing) => costing.actualOtherDirectCost)],
  ['scrapSharePercentage', 2, shareOf((costing) => costing.actualScrapCost)],
  ['unitCost', 4, unlessCancelled((costing) => costing.costPerGoodFinishedUnit)],
  ...COST_STATES,
)

/** What the costs of orders are made of. */
export async function getOrderCostBreakdown(run: ReportRun) {
  const orders = await costedOrders(run, { ...ALL_BUT_CANCELLED, join: ['product'] })
  const rows = await oneByOne(orders, (costed) => buildRow(COLUMNS, costed))
  const counted = countedRows(run, rows)
  const sums = totals(
    counted,
    ...PLANNED_TOTALS,
    [['grandTotalProductionCost', 'totalActualCost'], 2, 'totalCost'],
    [['totalMaterialCost', 'totalActualMaterialCost'], 2, 'materialCost'],
    [['totalLaborCost', 'totalActualLaborCost'], 2, 'laborCost'],
    [['totalOverheadCost', 'totalActualOverheadCost'], 2, 'overheadCost'],
    ['totalMachineCost', 2, 'machineCost'],
    [['totalPackagingCost', 'totalActualPackagingCost'], 2, 'packagingCost'],
    [['totalOtherDirectCost', 'totalActualOtherDirectCost'], 2, 'otherDirectCost'],
    ['totalScrapCost', 2, 'scrapCost'],
  )
  const share = (part: number) => round(percent(part, sums.totalActualCost))
  return {
    summary: {
      ordersCount: counted.length,
      ...sums,
      totalScrapVariance: round(sums.totalScrapCost - sums.totalPlannedScrapCost),
      ...netVariance(sums),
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
