import { matchesSearch } from '../../../core/reportMatching.ts'
import { findOneByOne, oneByOne } from '../../http/turns.ts'
import type { ProductionOrderFigures } from '../costing/orderCosting.ts'
import {
  LATEST_FIRST,
  matchesProductAndCategory,
  NOT_CANCELLED,
  type OrderSelection,
  type SelectedOrder,
  selectOrders,
} from './orders.ts'
import { columnsOf, shownPercent, totals } from './rows.ts'
import type { ReportRun, WorkDays } from './run.ts'

export interface CostedOrder extends WorkDays {
  order: SelectedOrder
  costing: ProductionOrderFigures
  hasBegun: boolean
}

/** The orders of a report on costs, each with what it has cost. One that cannot be costed would make the sums wrong. */
export async function costedOrders(
  run: ReportRun,
  selection: Omit<OrderSelection, 'warehouse'>,
  searched: readonly (keyof SelectedOrder)[] = [],
): Promise<CostedOrder[]> {
  const isAskedFor = (order: SelectedOrder) =>
    matchesProductAndCategory(run, order) &&
    matchesSearch(order, run.filters.search, ['order_number', 'product_name', 'product_sku', ...searched])
  const orders = await findOneByOne(selectOrders(run, { ...selection, warehouse: 'links' }), (order) =>
    isAskedFor(order) ? [order] : [],
  )
  run.about(orders)
  return oneByOne(orders, (order) => ({
    order,
    costing: run.requireCosting(order.id),
    hasBegun: run.hasBegun(order.id),
    ...run.workDays(order),
  }))
}

/** Cancelled orders are shown only to those who ask for them. */
export const ALL_BUT_CANCELLED: Omit<OrderSelection, 'warehouse'> = {
  orderIdLifts: true,
  defaultStatuses: NOT_CANCELLED,
  sort: LATEST_FIRST,
}

export const isCancelled = ({ status }: ProductionOrderFigures): boolean => status === 'CANCELLED'

/** A figure of the costing. A cancelled order has neither planned nor cost anything. */
export const unlessCancelled =
  (read: (costing: ProductionOrderFigures) => number) =>
  ({ costing }: CostedOrder): number =>
    isCancelled(costing) ? 0 : read(costing)

/** How far a cost or a quantity is from its plan. What nobody has begun, or goes on with, has saved nothing. */
export const sinceBegun =
  (read: (costing: ProductionOrderFigures) => number) =>
  ({ costing, hasBegun }: CostedOrder): number =>
    hasBegun && !isCancelled(costing) ? read(costing) : 0

export const varianceOf = sinceBegun(
  ({ totalActualProductionCost, plannedTotalCost }) => totalActualProductionCost - plannedTotalCost,
)

/** The same in per cent of the plan. */
export const variancePercentageOf = sinceBegun((costing) => costing.variancePercentage)

/** Which order it is, what it makes, and how far it is. */
export const ORDER = columnsOf<CostedOrder>()(
  ['orderId', null, ({ order }) => order.id],
  ['orderNumber', null, ({ order }) => order.order_number],
  ['productName', null, ({ order }) => order.product_name],
  ['productSku', null, ({ order }) => order.product_sku],
  ['status', null, ({ order }) => order.status],
)

/** What was planned, and what has come of the quantity. */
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

/** The scrap that was planned beside what there is: an order that nobody has begun has spared none. */
const plannedScrapOf = ({ actualScrapCost, scrapVariance }: ScrapCosts): number =>
  actualScrapCost - scrapVariance

/** The sums of these. */
export const PLANNED_TOTALS = [
  ['totalPlannedCost', 'money', 'plannedCost'],
  ['totalPlannedMaterialCost', 'money', 'plannedMaterialCost'],
  ['totalPlannedPackagingCost', 'money', 'plannedPackagingCost'],
  ['totalPlannedLaborCost', 'money', 'plannedLaborCost'],
  ['totalPlannedOverheadCost', 'money', 'plannedOverheadCost'],
  ['totalPlannedOtherDirectCost', 'money', 'plannedOtherDirectCost'],
  ['totalPlannedScrapCost', 'money', plannedScrapOf],
] as const

/** Whether wages, overhead and packaging were planned, and whether they have been counted yet. */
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

/** Sums leave cancelled orders out, unless it is they that were asked for. */
export const countedRows = <Row extends { status: string }>({ filters }: ReportRun, rows: readonly Row[]) =>
  filters.status === 'CANCELLED' ? rows : rows.filter(({ status }) => status !== 'CANCELLED')

/** How far all orders together are from their plan: as far as their rows say it. */
export function netVariance(run: ReportRun, rows: readonly Record<'varianceCost' | 'plannedCost', number>[]) {
  const { planned, ...sums } = totals(
    run,
    rows,
    [['netVariance', 'totalCostVariance'], 'money', 'varianceCost'],
    ['planned', 'money', 'plannedCost'],
  )
  return { ...sums, variancePercentage: shownPercent(sums.netVariance, planned) }
}
