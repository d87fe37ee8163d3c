import { flatMapInTurns } from '../../http/turns.ts'
import type { ProductionOrderStatus } from '../records.ts'
import {
  type CostedOrder,
  costedOrders,
  ORDER,
  unlessCancelled,
  unlessNotBegun,
  varianceOf,
  variancePercentageOf,
} from './costedOrders.ts'
import { LATEST_FIRST } from './orderSelection.ts'
import { buildRow, columnsOf, percent, type RowOf, shownPercent, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

const COLUMNS = columnsOf<CostedOrder>()(
  ['id', null, ({ order }) => order.id],
  ...ORDER,
  ['productId', null, ({ order }) => order.product_id],
  ['productUnit', null, ({ order }) => order.product_unit],
  ['bomId', null, ({ order }) => order.bom_id],
  ['bomCode', null, ({ order }) => order.bom_code],
  ['bomName', null, ({ order }) => order.bom_name],
  ['bomVersion', null, ({ order }) => order.bom_version || '1.0'],
  ['targetQuantity', null, unlessCancelled((costing) => costing.targetQuantity)],
  ['producedQuantity', null, unlessCancelled((costing) => costing.producedQuantity)],
  [
    'progressPercentage',
    'percent',
    unlessCancelled((costing) => Math.min(100, percent(costing.producedQuantity, costing.targetQuantity))),
  ],
  ['sourceWarehouseId', null, ({ order }) => order.source_warehouse_id],
  ['sourceWarehouseName', null, ({ order }) => order.source_warehouse_name || '-'],
  ['destinationWarehouseId', null, ({ order }) => order.destination_warehouse_id],
  ['destinationWarehouseName', null, ({ order }) => order.destination_warehouse_name || '-'],
  ['plannedStartDate', null, ({ order }) => order.planned_start_date || order.start_date || '-'],
  ['plannedCompletionDate', null, ({ order }) => order.planned_completion_date || order.end_date || '-'],
  ['actualStartDate', null, 'startedOn'],
  ['actualCompletionDate', null, 'completedOn'],
  ['plannedCost', 'money', unlessCancelled((costing) => costing.plannedTotalCost)],
  [['actualCost', 'totalCost'], 'money', unlessCancelled((costing) => costing.totalActualProductionCost)],
  ['materialCost', 'money', unlessCancelled(({ breakdown }) => breakdown.materials.actual)],
  ['laborCost', 'money', unlessCancelled(({ breakdown }) => breakdown.labor.actual)],
  ['overheadCost', 'money', unlessCancelled((costing) => costing.actualTotalOverheadCost)],
  ['machineCost', 'money', unlessCancelled(({ breakdown }) => breakdown.machineAndOverhead.actualMachine)],
  ['packagingCost', 'money', unlessCancelled(({ breakdown }) => breakdown.packaging.actual)],
  ['otherDirectCost', 'money', unlessCancelled(({ breakdown }) => breakdown.otherDirectCosts.actual)],
  ['scrapCost', 'money', unlessCancelled(({ breakdown }) => breakdown.scrapAndLoss.actual)],
  ['plannedMaterialCost', 'money', ({ costing }) => costing.plannedDirectMaterialCost],
  ['plannedLaborCost', 'money', ({ costing }) => costing.plannedLaborCost],
  ['plannedOverheadCost', 'money', ({ costing }) => costing.plannedOverheadCost],
  ['plannedPackagingCost', 'money', ({ costing }) => costing.plannedPackagingCost],
  ['plannedOtherDirectCost', 'money', ({ costing }) => costing.plannedOtherDirectCost],
  ['plannedScrapCost', 'money', ({ costing }) => costing.plannedScrapCost],
  ['plannedScrapQty', 4, ({ costing }) => costing.plannedScrapQuantity],
  ['actualScrapQty', 4, ({ costing }) => costing.actualScrapQuantity],
  ['scrapQtyVariance', 4, unlessNotBegun((costing) => costing.scrapQuantityVariance)],
  ['materialVariance', 'money', unlessNotBegun((costing) => costing.materialVariance)],
  ['packagingVariance', 'money', unlessNotBegun((costing) => costing.packagingVariance)],
  ['scrapVariance', 'money', unlessNotBegun((costing) => costing.scrapVariance)],
  ['varianceCost', 'money', varianceOf],
  ['variancePercentage', 'percent', variancePercentageOf],
  ['wipCost', 'money', unlessCancelled((costing) => costing.wipValue)],
  ['unitCost', 4, unlessCancelled((costing) => costing.costPerGoodFinishedUnit)],
  ['laborStatus', null, ({ costing }) => costing.laborStatus],
  ['laborStatusLabel', null, ({ costing }) => costing.laborStatusLabel],
  ['overheadStatus', null, ({ costing }) => costing.overheadStatus],
  ['overheadStatusLabel', null, ({ costing }) => costing.overheadStatusLabel],
  ['packagingStatus', null, ({ costing }) => costing.packagingStatus],
  ['packagingStatusLabel', null, ({ costing }) => costing.packagingStatusLabel],
  ['createdAt', null, ({ order }) => order.created_at],
)

type ProductionOrderRow = RowOf<CostedOrder, typeof COLUMNS>

/** Orders with their progress and costs, the latest first. */
export async function getProductionOrderRegister(run: ReportRun) {
  const { bomId } = run.filters
  const orders = await costedOrders(run, { join: ['product', 'bom'], sort: LATEST_FIRST }, [
    'bom_code',
    'bom_name',
    'source_warehouse_name',
    'destination_warehouse_name',
  ])
  const rows = await flatMapInTurns(orders, (costed) =>
    !bomId || costed.order.bom_id === bomId ? [buildRow(run, COLUMNS, costed)] : [],
  )
  return { summary: summaryOf(run, rows), rows }
}

const STATUSES = [
  'DRAFT',
  'RELEASED',
  'IN_PROGRESS',
  'PARTIALLY_COMPLETED',
  'COMPLETED',
  'CANCELLED',
] as const

function summaryOf(run: ReportRun, rows: readonly ProductionOrderRow[]) {
  const active = rows.filter(({ status }) => status !== 'CANCELLED')
  const countOf = (wanted: ProductionOrderStatus) =>
    rows.filter(({ status }) => (status || 'DRAFT') === wanted).length
  const sums = totals(
    run,
    active,
    ['totalTargetQty', 4, 'targetQuantity'],
    ['totalProducedQty', 4, 'producedQuantity'],
    ['totalPlannedCost', 'money', 'plannedCost'],
    [['totalActualCost', 'totalCostValue'], 'money', 'actualCost'],
    ['totalMaterialCost', 'money', 'materialCost'],
    ['totalLaborCost', 'money', 'laborCost'],
    ['totalOverheadCost', 'money', 'overheadCost'],
    ['totalPackagingCost', 'money', 'packagingCost'],
    ['totalOtherDirectCost', 'money', 'otherDirectCost'],
    ['totalScrapCost', 'money', 'scrapCost'],
    // As in `PLANNED_TOTALS`, the planned scrap of orders that have not begun does not count.
    ['totalPlannedScrapCost', 'money', ({ scrapCost, scrapVariance }) => scrapCost - scrapVariance],
    ['totalPlannedScrapQty', 4, ({ actualScrapQty, scrapQtyVariance }) => actualScrapQty - scrapQtyVariance],
    ['totalActualScrapQty', 4, 'actualScrapQty'],
    ['totalScrapVariance', 'money', 'scrapVariance'],
    ['totalScrapQtyVariance', 4, 'scrapQtyVariance'],
    ['netVariance', 'money', 'varianceCost'],
    ['totalWipValue', 'money', 'wipCost'],
  )
  const { target, produced } = totals(
    run,
    active,
    ['target', null, 'targetQuantity'],
    ['produced', null, 'producedQuantity'],
  )
  return {
    totalOrders: rows.length,
    activeOrdersCount: active.length,
    cancelledOrdersCount: rows.length - active.length,
    statusCounts: Object.fromEntries(STATUSES.map((status) => [status, countOf(status)])) as Record<
      ProductionOrderStatus,
      number
    >,
    ...sums,
    overallProgress: shownPercent(produced, target),
    variancePercentage: shownPercent(sums.netVariance, sums.totalPlannedCost),
  }
}
