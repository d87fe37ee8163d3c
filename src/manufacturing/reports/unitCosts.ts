import { round, safeDivide } from '../../../core/numbers.ts'
import { oneByOne } from '../../http/turns.ts'
import { type CostedOrder, costedOrders } from './costedOrders.ts'
import { buildRow, columnsOf, percent, totals } from './rows.ts'
import type { ReportProduct, ReportRun } from './run.ts'

interface Priced extends CostedOrder {
  product: ReportProduct
  /** What one unit has cost more than planned. */
  difference: number
  /** What is left of the catalogue's price. */
  margin: number
}

const COLUMNS = columnsOf<Priced>()(
  ['orderId', null, ({ order }) => order.id],
  ['orderNumber', null, ({ order }) => order.order_number],
  ['productId', null, ({ order }) => order.product_id],
  ['productName', null, ({ order }) => order.product_name],
  ['productSku', null, ({ order }) => order.product_sku],
  ['status', null, ({ order }) => order.status],
  ['unit', null, ({ order }) => order.product_unit],
  ['completionDate', null, 'completedOn'],
  ['producedQuantity', 4, ({ costing }) => costing.producedQuantity],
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
  ['plannedMaterialCost', null, ({ costing }) => costing.plannedMaterialCost],
  ['plannedDirectMaterialCost', null, ({ costing }) => costing.plannedDirectMaterialCost],
  ['plannedPackagingCost', null, ({ costing }) => costing.plannedPackagingCost],
  ['plannedScrapCost', null, ({ costing }) => costing.plannedScrapCost],
  ['plannedLaborCost', null, ({ costing }) => costing.plannedLaborCost],
  ['plannedOverheadCost', null, ({ costing }) => costing.plannedOverheadCost],
  ['plannedTotalCost', null, ({ costing }) => costing.plannedTotalCost],
  ['actualMaterialCost', null, ({ costing }) => costing.actualMaterialCost],
  ['actualDirectMaterialCost', null, ({ costing }) => costing.actualDirectMaterialCost],
  ['actualPackagingCost', null, ({ costing }) => costing.actualPackagingCost],
  ['actualScrapCost', null, ({ costing }) => costing.actualScrapCost],
  ['scrapVariance', null, ({ costing }) => costing.scrapVariance],
  ['actualLaborCost', null, ({ costing }) => costing.actualLaborCost],
  ['actualTotalCost', null, ({ costing }) => costing.actualTotalCost],
  ['laborStatus', null, ({ costing }) => costing.laborStatus],
  ['overheadStatus', null, ({ costing }) => costing.overheadStatus],
  ['actualOverheadCost', null, ({ costing }) => costing.actualTotalOverheadCost],
)

/** What one good unit of each order has cost, beside its plan, the average cost of the product and its price. */
export async function getCostPerFinishedUnit(run: ReportRun) {
  const orders = await costedOrders(run, {
    join: ['product'],
    orderIdLifts: true,
    defaultStatuses: ['COMPLETED', 'PARTIALLY_COMPLETED', 'IN_PROGRESS'],
    sort: 'own.completed_at DESC, own.created_at DESC, own.rowid DESC',
  })
  const rows = await oneByOne(orders, (costed) => {
    const { costing, order } = costed
    const product = run.product(order.product_id) as ReportProduct
    const actual = costing.costPerGoodFinishedUnit
    return buildRow(run, COLUMNS, {
      ...costed,
      product,
      difference: actual - costing.plannedUnitCost,
      margin: product.sale_price - actual,
    })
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
