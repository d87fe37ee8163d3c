import { round, safeDivide } from '../../../core/numbers.ts'
import { flatMapInTurns } from '../../http/turns.ts'
import type { ProductionOrderFigures } from '../costing/orderCosting.ts'
import { type CostedOrder, costedOrders, ORDER } from './costedOrders.ts'
import { buildRow, columnsOf, percent, totals } from './rows.ts'
import type { ReportProduct, ReportRun } from './run.ts'

interface Priced extends CostedOrder {
  product: ReportProduct
  /** The share of the order's goods that was received in the report's range of days. */
  share: number
  /** Actual less planned cost of one unit. */
  difference: number
  /** Sale price less actual cost of one unit. */
  margin: number
}

/** The part of a cost that belongs to the goods received in the range. */
const shareOf =
  (read: (costing: ProductionOrderFigures) => number) =>
  ({ costing, share }: Priced): number =>
    read(costing) * share

const COLUMNS = columnsOf<Priced>()(
  ...ORDER,
  ['productId', null, ({ order }) => order.product_id],
  ['unit', null, ({ order }) => order.product_unit],
  ['completionDate', null, 'completedOn'],
  ['producedQuantity', 4, ({ costing, share }) => costing.producedQuantity * share],
  ['targetQuantity', 4, ({ costing }) => costing.targetQuantity],
  ['plannedUnitCost', 4, ({ costing }) => costing.plannedUnitCost],
  ['actualUnitCost', 4, ({ costing }) => costing.costPerGoodFinishedUnit],
  ['unitCostDifference', 4, 'difference'],
  [
    'variancePercentage',
    'percent',
    ({ difference, costing }) => percent(difference, costing.plannedUnitCost),
  ],
  ['currentMovingWac', 4, ({ product }) => product.cost_price],
  ['catalogSalePrice', 'money', ({ product }) => product.sale_price],
  ['unitGrossMargin', 'money', 'margin'],
  ['unitGrossMarginPercentage', 'percent', ({ margin, product }) => percent(margin, product.sale_price)],
  [
    ['plannedMaterialCost', 'plannedDirectMaterialCost'],
    'money',
    shareOf((costing) => costing.plannedDirectMaterialCost),
  ],
  ['plannedPackagingCost', 'money', shareOf((costing) => costing.plannedPackagingCost)],
  ['plannedScrapCost', 'money', shareOf((costing) => costing.plannedScrapCost)],
  ['plannedLaborCost', 'money', shareOf((costing) => costing.plannedLaborCost)],
  ['plannedOverheadCost', 'money', shareOf((costing) => costing.plannedOverheadCost)],
  ['plannedTotalCost', 'money', shareOf((costing) => costing.plannedTotalCost)],
  [
    ['actualMaterialCost', 'actualDirectMaterialCost'],
    'money',
    shareOf((costing) => costing.actualDirectMaterialCost),
  ],
  ['actualPackagingCost', 'money', shareOf((costing) => costing.actualPackagingCost)],
  ['actualScrapCost', 'money', shareOf((costing) => costing.actualScrapCost)],
  ['scrapVariance', 'money', shareOf((costing) => costing.scrapVariance)],
  ['actualLaborCost', 'money', shareOf((costing) => costing.actualLaborCost)],
  ['actualTotalCost', 'money', shareOf((costing) => costing.totalActualProductionCost)],
  ['laborStatus', null, ({ costing }) => costing.laborStatus],
  ['overheadStatus', null, ({ costing }) => costing.overheadStatus],
  ['actualOverheadCost', 'money', shareOf((costing) => costing.actualTotalOverheadCost)],
)

/**
 * The actual unit cost of each order, compared with its plan, the product's average cost and its sale price.
 */
export async function getCostPerFinishedUnit(run: ReportRun) {
  const orders = await costedOrders(run, {
    join: ['product'],
    ignoresStatusForOrderId: true,
    defaultStatuses: ['COMPLETED', 'PARTIALLY_COMPLETED', 'IN_PROGRESS'],
    sort: 'own.completed_at DESC, own.created_at DESC, own.rowid DESC',
  })
  const rows = await flatMapInTurns(orders, (costed) => {
    const { costing, order } = costed
    const { share } = run.receivedInRange(order.id)
    if (share === 0) return []
    const product = run.product(order.product_id) as ReportProduct
    const actual = costing.costPerGoodFinishedUnit
    const difference = actual - costing.plannedUnitCost
    const margin = product.sale_price - actual
    return [buildRow(run, COLUMNS, { ...costed, product, share, difference, margin })]
  })
  const { produced, worth } = totals(
    run,
    rows,
    ['produced', 4, 'producedQuantity'],
    ['worth', null, (row) => row.producedQuantity * row.actualUnitCost],
  )
  return {
    summary: {
      batchesEvaluated: rows.length,
      totalProducedQuantity: produced,
      weightedAverageUnitCost: round(safeDivide(worth, produced), 4),
    },
    rows,
  }
}
