import { matchesSearch } from '../../../core/reportMatching.ts'
import { equal } from '../../db/sql.ts'
import { TOLERANCE } from '../requests.ts'
import { filterValue } from './filters.ts'
import { categoryFilter, ORDER_DAY, productsMade } from './madeProducts.ts'
import { within } from './orderSelection.ts'
import { buildRow, columnsOf, percent, totals } from './rows.ts'
import type { ReportProduct, ReportRun } from './run.ts'
import { activeWarehouses, stockInYear, type Warehouse } from './yearStock.ts'

interface Stocked {
  product: ReportProduct
  warehouse: Warehouse
  quantity: number
  worth: number
  revenue: number
}

const COLUMNS = columnsOf<Stocked>()(
  ['productId', null, ({ product }) => product.id],
  ['productName', null, ({ product }) => product.name],
  ['productSku', null, ({ product }) => product.sku],
  ['unit', null, ({ product }) => product.unit],
  ['warehouseId', null, ({ warehouse }) => warehouse.id],
  ['warehouseName', null, ({ warehouse }) => warehouse.name],
  ['quantityOnHand', 4, 'quantity'],
  ['movingWacUnitCost', 4, ({ product }) => product.cost_price],
  ['totalValuation', 'money', 'worth'],
  ['catalogSalePrice', 'money', ({ product }) => product.sale_price],
  ['potentialRevenue', 'money', 'revenue'],
  ['potentialGrossProfit', 'money', ({ revenue, worth }) => revenue - worth],
  ['potentialMarginPercentage', 'percent', ({ revenue, worth }) => percent(revenue - worth, revenue)],
)

/** Finished goods in stock, valued at cost and at sale price. */
export function getFinishedGoodsInventoryValuation(run: ReportRun) {
  const { showZeroStock, search } = run.filters
  const products = finishedProducts(run)
  const stockOf = stockInYear(run)
  const rows = activeWarehouses(run)
    .flatMap((warehouse) =>
      products.map((product) => {
        const quantity = stockOf(product.id, warehouse.id)
        const worth = quantity * product.cost_price
        const revenue = quantity * product.sale_price
        return buildRow(run, COLUMNS, { product, warehouse, quantity, worth, revenue })
      }),
    )
    .filter((row) => showZeroStock || Math.abs(row.quantityOnHand) > TOLERANCE)
    .filter((row) => matchesSearch(row, search, ['productName', 'productSku', 'warehouseName']))
  const sums = totals(
    run,
    rows,
    ['totalFinishedStockQuantity', 4, 'quantityOnHand'],
    ['totalFinishedGoodsValuation', 'money', 'totalValuation'],
    ['totalPotentialRevenue', 'money', 'potentialRevenue'],
  )
  return {
    summary: {
      totalFinishedProductsCount: new Set(rows.map(({ productId }) => productId)).size,
      ...sums,
      totalPotentialGrossMargin: run.money(sums.totalPotentialRevenue - sums.totalFinishedGoodsValuation),
    },
    rows,
    rulesNotice:
      'مخزون المنتجات التامة غير المباعة يمثل أصلاً متداولاً في قائمة المركز المالي ولا يُعد إيراداً مبيعات لحين إصدار فاتورة بيع فعلية.',
  }
}

const FINISHED = ['FINISHED_GOODS', 'FINISHED_GOOD', 'PRODUCT']

/** The names of products and categories do not count: "عصير - عبوة 1 لتر" is no packaging. */
const isFinished = ({ item_type }: ReportProduct): boolean => FINISHED.includes(item_type ?? '')

/** Finished goods of the orders that match the filters. */
function finishedProducts(run: ReportRun): ReportProduct[] {
  const { companyId, filters, range } = run
  const status = filterValue(filters.status) ?? 'COMPLETED'
  const made = productsMade(companyId, equal('own.status', status), within(range, ORDER_DAY))
  const asked = productsOfFilter(run)
  const isOfCategory = categoryFilter(run)
  return [...run.products.values()].filter(
    (product) =>
      made.has(product.id) &&
      isFinished(product) &&
      (asked?.has(product.id) ?? true) &&
      isOfCategory(product),
  )
}

/** The filtered product and everything that it is a material of. Undefined without a product filter. */
function productsOfFilter({ companyId, filters: { productId } }: ReportRun): ReadonlySet<string> | undefined {
  if (!productId) return undefined
  const made = productsMade(companyId, {
    sql: `own.bom_id IN (SELECT bom_id FROM bom_items WHERE raw_material_id = ?)
      OR own.id IN (SELECT production_order_id FROM production_material_issues WHERE product_id = ?)`,
    params: [productId, productId],
  })
  return new Set([productId, ...made])
}
