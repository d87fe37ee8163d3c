import { round } from '../../../core/numbers.ts'
import { findOneByOne } from '../../http/turns.ts'
import type { ProductionOrderStatus } from '../records.ts'
import { type CostedOrder, costedOrders, isCancelled, unlessCancelled } from './costedOrders.ts'
import { LATEST_FIRST } from './orders.ts'
import { buildRow, columnsOf, percent, type RowOf, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

const COLUMNS = columnsOf<CostedOrder>()(
  [['id', 'orderId'], null, ({ order }) => order.id],
  ['orderNumber', null, ({ order }) => order.order_number],
  ['status', null, ({ order }) => order.status],
  ['productId', null, ({ order }) => order.product_id],
  ['productName', null, ({ order }) => order.product_name],
  ['productSku', null, ({ order }) => order.product_sku],
  ['productUnit', null, ({ order }) => order.product_unit],
  ['bomId', null, ({ order }) => order.bom_id],
  ['bomCode', null, ({ order }) => order.bom_code],
  ['bomName', null, ({ order }) => order.bom_name],
  ['bomVersion', null, ({ order }) => order.bom_version || '1.0'],
  ['targetQuantity', null, unlessCancelled((costing) => costing.targetQuantity)],
  ['producedQuantity', null, unlessCancelled((costing) => costing.producedQuantity)],
  [
    'progressPercentage',
    2,
    unlessCancelled((costing) => Math.min(100, percent(costing.producedQuantity, costing.targetQuantity))),
  ],
  ['sourceWarehouseId', null, ({ order }) => order.source_warehouse_id],
  ['sourceWarehouseName', null, ({ order }) => order.source_warehouse_name || '-'],
  ['destinationWarehouseId', null, ({ order }) => order.destination_warehouse_id],
  ['destinationWarehouseName', null, ({ order }) => order.destination_warehouse_name || '-'],
  ['plannedStartDate', null, ({ order }) => order.planned_start_date || order.start_date || '-'],
  ['plannedCompletionDate', null, ({ order }) => order.planned_completion_date || order.end_date || '-'],
  ['actualStartDate', null, ({ order }) => order.started_at || order.start_date || '-'],
  ['actualCompletionDate', null, ({ order }) => order.completed_at || order.end_date || '-'],
  ['plannedCost', 2, unlessCancelled((costing) => costing.plannedProductionCost)],
  [['actualCost', 'totalCost'], 2, unlessCancelled((costing) => costing.totalActualProductionCost)],
  ['materialCost', 2, unlessCancelled(({ breakdown }) => breakdown.materials.actual)],
  ['laborCost', 2, unlessCancelled(({ breakdown }) => breakdown.labor.actual)],
  ['overheadCost', 2, unlessCancelled((costing) => costing.actualTotalOverheadCost)],
  ['machineCost', 2, unlessCancelled(({ breakdown }) => breakdown.machineAndOverhead.actualMachine)],
  ['packagingCost', 2, unlessCancelled(({ breakdown }) => breakdown.packaging.actual)],
  ['otherDirectCost', 2, unlessCancelled(({ breakdown }) => breakdown.otherDirectCosts.actual)],
  ['scrapCost', 2, unlessCancelled(({ breakdown }) => breakdown.scrapAndLoss.actual)],
  ['plannedMaterialCost', 2, ({ costing }) => costing.plannedDirectMaterialCost],
  ['plannedLaborCost', 2, ({ costing }) => costing.plannedLaborCost],
  ['plannedOverheadCost', 2, ({ costing }) => costing.plannedOverheadCost],
  ['plannedPackagingCost', 2, ({ costing }) => costing.plannedPackagingCost],
  ['plannedOtherDirectCost', 2, ({ costing }) => costing.plannedOtherDirectCost],
  ['plannedScrapCost', 2, ({ costing }) => costing.plannedScrapCost],
  ['plannedScrapQty', 4, ({ costing }) => costing.plannedScrapQuantity],
  ['actualScrapQty', 4, ({ costing }) => costing.actualScrapQuantity],
  ['scrapQtyVariance', 4, ({ costing }) => costing.scrapQuantityVariance],
  ['materialVariance', 2, ({ costing }) => costing.materialVariance],
  ['packagingVariance', 2, ({ costing }) => costing.packagingVariance],
  ['scrapVariance', 2, ({ costing }) => costing.scrapVariance],
  ['varianceCost', 2, varianceOf],
  ['variancePercentage', 2, ({ costing }) => costing.variancePercentage],
  ['wipCost', 2, unlessCancelled((costing) => costing.wipValue)],
  ['unitCost', 4, unlessCancelled((costing) => costing.costPerGoodFinishedUnit)],
  ['laborStatus', null, ({ costing }) => costing.laborStatus],
  ['laborStatusLabel', null, ({ costing }) => costing.laborStatusLabel],
  ['overheadStatus', null, ({ costing }) => costing.overheadStatus],
  ['overheadStatusLabel', null, ({ costing }) => costing.overheadStatusLabel],
  ['packagingStatus', null, ({ costing }) => costing.packagingStatus],
  ['packagingStatusLabel', null, ({ costing }) => costing.packagingStatusLabel],
  ['createdAt', null, ({ order }) => order.created_at],
)

/** Where the costs differ by less than a cent, their rounded figures may still differ by one. */
function varianceOf({ costing }: CostedOrder): number {
  const { totalVariance, totalActualProductionCost, plannedProductionCost } = costing
  const shown = isCancelled(costing) ? 0 : totalActualProductionCost - plannedProductionCost
  return totalVariance || shown
}

type ProductionOrderRow = RowOf<CostedOrder, typeof COLUMNS>

/** The orders with their progress and their costs, the latest first. */
export async function getProductionOrderRegister(run: ReportRun) {
  const { bomId } = run.filters
  const orders = await costedOrders(run, { join: ['product', 'bom'], sort: LATEST_FIRST }, [
    'bom_code',
    'bom_name',
    'source_warehouse_name',
    'destination_warehouse_name',
  ])
  const rows = await findOneByOne(orders, (costed) =>
    !bomId || costed.order.bom_id === bomId ? [buildRow(COLUMNS, costed)] : [],
  )
  return { summary: summaryOf(rows), rows }
}

const STATUSES = [
  'DRAFT',
  'RELEASED',
  'IN_PROGRESS',
  'PARTIALLY_COMPLETED',
  'COMPLETED',
  'CANCELLED',
] as const

function summaryOf(rows: readonly ProductionOrderRow[]) {
  const active = rows.filter(({ status }) => status !== 'CANCELLED')
  const countOf = (wanted: ProductionOrderStatus) =>
    rows.filter(({ status }) => (status || 'DRAFT') === wanted).length
  const sums = totals(
    active,
    ['totalTargetQty', 2, 'targetQuantity'],
    ['totalProducedQty', 2, 'producedQuantity'],
    ['totalPlannedCost', 2, 'plannedCost'],
    [['totalActualCost', 'totalCostValue'], 2, 'actualCost'],
    ['totalMaterialCost', 2, 'materialCost'],
    ['totalLaborCost', 2, 'laborCost'],
    ['totalOverheadCost', 2, 'overheadCost'],
    ['totalPackagingCost', 2, 'packagingCost'],
    ['totalOtherDirectCost', 2, 'otherDirectCost'],
    ['totalScrapCost', 2, 'scrapCost'],
    ['totalPlannedScrapCost', 2, 'plannedScrapCost'],
    ['totalPlannedScrapQty', 4, 'plannedScrapQty'],
    ['totalActualScrapQty', 4, 'actualScrapQty'],
    ['totalWipValue', 2, 'wipCost'],
  )
  const { target, produced } = totals(
    active,
    ['target', null, 'targetQuantity'],
    ['produced', null, 'producedQuantity'],
  )
  const netVariance = round(sums.totalActualCost - sums.totalPlannedCost)
  return {
    totalOrders: rows.length,
    activeOrdersCount: active.length,
    cancelledOrdersCount: rows.length - active.length,
    statusCounts: Object.fromEntries(STATUSES.map((status) => [status, countOf(status)])) as Record<
      ProductionOrderStatus,
      number
    >,
    ...sums,
    overallProgress: round(percent(produced, target)),
    totalScrapVariance: round(sums.totalScrapCost - sums.totalPlannedScrapCost),
    totalScrapQtyVariance: round(sums.totalActualScrapQty - sums.totalPlannedScrapQty, 4),
    netVariance,
    variancePercentage: round(percent(netVariance, sums.totalPlannedCost)),
  }
}
