import { matchesSearch } from '../../../core/reportMatching.ts'
import { flatMapInTurns, mapInTurns } from '../../http/turns.ts'
import type { ProductionOrderFigures } from '../costing/orderCosting.ts'
import {
  LATEST_FIRST,
  matchesProductAndCategory,
  NOT_CANCELLED,
  type OrderSelection,
  type SelectedOrder,
  selectOrders,
} from './orderSelection.ts'
import { columnsOf, shownPercent, totals } from './rows.ts'
import type { ReportRun, WorkDays } from './run.ts'

export interface CostedOrder extends WorkDays {
  order: SelectedOrder
  costing: ProductionOrderFigures
  hasBegun: boolean
}

/**
 * The orders of a cost report with their costing. Throws if one cannot be costed, because the sums would be
 * wrong without it.
 */
export async function costedOrders(
  run: ReportRun,
  selection: Omit<OrderSelection, 'warehouse'>,
  searched: readonly (keyof SelectedOrder)[] = [],
): Promise<CostedOrder[]> {
  const matchesFilters = (order: SelectedOrder) =>
    matchesProductAndCategory(run, order) &&
    matchesSearch(order, run.filters.search, ['order_number', 'product_name', 'product_sku', ...searched])
  const orders = await flatMapInTurns(selectOrders(run, { ...selection, warehouse: 'links' }), (order) =>
    matchesFilters(order) ? [order] : [],
  )
  run.expectOrders(orders)
  return mapInTurns(orders, (order) => ({
    order,
    costing: run.requireCosting(order.id),
    hasBegun: run.hasBegun(order.id),
    ...run.workDays(order),
  }))
}

/** Lists cancelled orders only if the filters ask for them. */
export const ALL_BUT_CANCELLED: Omit<OrderSelection, 'warehouse'> = {
  ignoresStatusForOrderId: true,
  defaultStatuses: NOT_CANCELLED,
  sort: LATEST_FIRST,
}

export const isCancelled = ({ status }: ProductionOrderFigures): boolean => status === 'CANCELLED'

/** A figure of the costing; 0 for a cancelled order, even if it is a planned one. */
export const unlessCancelled =
  (read: (costing: ProductionOrderFigures) => number) =>
  ({ costing }: CostedOrder): number =>
    isCancelled(costing) ? 0 : read(costing)

/**
 * A deviation from the plan; 0 for an order that is cancelled or has not begun, because it has saved nothing.
 */
export const unlessNotBegun =
  (read: (costing: ProductionOrderFigures) => number) =>
  ({ costing, hasBegun }: CostedOrder): number =>
    hasBegun && !isCancelled(costing) ? read(costing) : 0

export const varianceOf = unlessNotBegun(
  ({ totalActualProductionCost, plannedTotalCost }) => totalActualProductionCost - plannedTotalCost,
)

/** In percent of the planned cost. */
export const variancePercentageOf = unlessNotBegun((costing) => costing.variancePercentage)

export const ORDER = columnsOf<CostedOrder>()(
  ['orderId', null, ({ order }) => order.id],
  ['orderNumber', null, ({ order }) => order.order_number],
  ['productName', null, ({ order }) => order.product_name],
  ['productSku', null, ({ order }) => order.product_sku],
  ['status', null, ({ order }) => order.status],
)

export const PLANNED_COSTS = columnsOf<CostedOrder>()(
  ['targetQuantity', null, unlessCancelled((costing) => costing.targetQuantity)],
  ['producedQuantity', null, unlessCancelled((costing) => costing.producedQuantity)],
  [
    ['plannedMaterialCost', 'plannedDirectMaterialCost'],
    'money',
    unlessCancelled((costing) => costing.plannedDirectMaterialCost),
  ],
  ['plannedPackagingCost', 'money', unlessCancelled((costing) => costing.plannedPackagingCost)],
  ['plannedLaborCost', 'money', unlessCancelled((costing) => costing.plannedLaborCost)],
  ['plannedOverheadCost', 'money', unlessCancelled((costing) => costing.plannedOverheadCost)],
  ['plannedOtherDirectCost', 'money', unlessCancelled((costing) => costing.plannedOtherDirectCost)],
  ['plannedScrapCost', 'money', unlessCancelled((costing) => costing.plannedScrapCost)],
  [['plannedCost', 'plannedTotalCost'], 'money', unlessCancelled((costing) => costing.plannedTotalCost)],
)

interface ScrapCosts {
  actualScrapCost: number
  scrapVariance: number
}

/** The planned scrap cost to compare with the actual one: 0 for orders that have not begun. */
const plannedScrapOf = ({ actualScrapCost, scrapVariance }: ScrapCosts): number =>
  actualScrapCost - scrapVariance

/** Sums of `PLANNED_COSTS`. */
export const PLANNED_TOTALS = [
  ['totalPlannedCost', 'money', 'plannedCost'],
  ['totalPlannedMaterialCost', 'money', 'plannedMaterialCost'],
  ['totalPlannedPackagingCost', 'money', 'plannedPackagingCost'],
  ['totalPlannedLaborCost', 'money', 'plannedLaborCost'],
  ['totalPlannedOverheadCost', 'money', 'plannedOverheadCost'],
  ['totalPlannedOtherDirectCost', 'money', 'plannedOtherDirectCost'],
  ['totalPlannedScrapCost', 'money', plannedScrapOf],
] as const

/** Whether labour, overhead and packaging are planned, and whether their actual costs are recorded. */
export const COST_STATES = columnsOf<CostedOrder>()(
  ['laborConfigured', null, ({ costing }) => costing.laborConfigured],
  ['overheadConfigured', null, ({ costing }) => costing.overheadConfigured],
  ['packagingConfigured', null, ({ costing }) => costing.packagingConfigured],
  ['laborStatus', null, ({ costing }) => costing.laborStatus],
  ['laborStatusLabel', null, ({ costing }) => costing.laborStatusLabel],
  ['overheadStatus', null, ({ costing }) => costing.overheadStatus],
  ['overheadStatusLabel', null, ({ costing }) => costing.overheadStatusLabel],
  ['packagingStatus', null, ({ costing }) => costing.packagingStatus],
  ['packagingStatusLabel', null, ({ costing }) => costing.packagingStatusLabel],
)

/** The rows that count in the sums: cancelled orders only if the filters ask for these. */
export const countedRows = <Row extends { status: string }>({ filters }: ReportRun, rows: readonly Row[]) =>
  filters.status === 'CANCELLED' ? rows : rows.filter(({ status }) => status !== 'CANCELLED')

/** The total deviation from the plan, as a sum of the rounded rows. */
export function netVariance(run: ReportRun, rows: readonly Record<'varianceCost' | 'plannedCost', number>[]) {
  const { planned, ...sums } = totals(
    run,
    rows,
    [['netVariance', 'totalCostVariance'], 'money', 'varianceCost'],
    ['planned', 'money', 'plannedCost'],
  )
  return { ...sums, variancePercentage: shownPercent(sums.netVariance, planned) }
}
