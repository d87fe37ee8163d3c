import { equal } from '../../db/sql.ts'
import { flatMapInTurns } from '../../http/turns.ts'
import { calculateProductProfitability, type ProductProfitabilityRow } from '../costing/profitability.ts'
import { filterValue, resolveYear } from './filters.ts'
import { categoryFilter, ORDER_DAY, productsMade } from './madeProducts.ts'
import { within } from './orderSelection.ts'
import { buildRow, columnsOf, rowIfFound, shownPercent, totals } from './rows.ts'
import type { ReportRun } from './run.ts'
import { stockInYear } from './yearStock.ts'

interface Sold {
  earned: ProductProfitabilityRow
  unsold: number
}

const COLUMNS = columnsOf<Sold>()(
  ['productId', null, ({ earned }) => earned.productId],
  ['productName', null, ({ earned }) => earned.productName],
  ['unit', null, ({ earned }) => earned.unit],
  ['productSku', null, ({ earned }) => earned.sku],
  ['category', null, ({ earned }) => earned.category],
  ['unitsSold', 4, ({ earned }) => earned.unitsSold],
  ['currentWacCost', 4, ({ earned }) => earned.currentUnitCost],
  ['catalogSalePrice', 'money', ({ earned }) => earned.catalogPrice],
  ['grossRevenue', 'money', ({ earned }) => earned.grossRevenue],
  ['discounts', 'money', ({ earned }) => earned.discounts],
  ['netRevenue', 'money', ({ earned }) => earned.netRevenue],
  ['costOfGoodsSold', 'money', ({ earned }) => earned.costOfGoodsSold],
  ['grossProfit', 'money', ({ earned }) => earned.grossProfit],
  ['grossMarginPercentage', 'percent', ({ earned }) => earned.grossMarginPercentage],
  ['markupPercentage', 'percent', ({ earned }) => earned.markupPercentage],
  ['unsoldStockQuantity', 4, 'unsold'],
  ['unsoldStockValuation', 'money', ({ earned, unsold }) => unsold * earned.currentUnitCost],
  ['isProfitable', null, ({ earned }) => earned.isProfitable],
)

/** Sales, cost and profit of each product, with its unsold stock. Unsold stock counts as no revenue. */
export async function getProductProfitabilityAndMargin(run: ReportRun) {
  const warehouse = filterValue(run.filters.warehouseId)
  const stockOf = stockInYear(run)
  const rows = await flatMapInTurns(await filteredProducts(run), (earned) =>
    rowIfFound(
      buildRow(run, COLUMNS, { earned, unsold: stockOf(earned.productId, warehouse) }),
      run.filters.search,
      ['productName', 'productSku', 'category'],
    ),
  )
  const sums = totals(
    run,
    rows,
    ['totalUnitsSold', 4, 'unitsSold'],
    ['totalNetRevenue', 'money', 'netRevenue'],
    ['totalCostOfGoodsSold', 'money', 'costOfGoodsSold'],
    ['totalGrossProfit', 'money', 'grossProfit'],
    ['totalUnsoldStockValuation', 'money', 'unsoldStockValuation'],
  )
  return {
    summary: {
      productsCount: rows.length,
      ...sums,
      overallGrossMarginPercentage: shownPercent(sums.totalGrossProfit, sums.totalNetRevenue),
      overallMarkupPercentage: shownPercent(sums.totalGrossProfit, sums.totalCostOfGoodsSold),
    },
    rows,
    calculationRule:
      'هامش الربح الإجمالي (Gross Margin %) = (مجمل الربح / صافي الإيراد) × 100 | نسبة الإضافة (Markup %) = (مجمل الربح / تكلفة البضاعة المباعة) × 100. لا يُحسب المخزون غير المباع كإيراد.',
  }
}

/**
 * The products that match the filters. The dates come from the range of the report, so the fiscal year is
 * needed only for the cost of the products.
 */
async function filteredProducts(run: ReportRun): Promise<ProductProfitabilityRow[]> {
  const { companyId, filters, range } = run
  const { dateFrom, dateTo } = range
  const warehouse = filterValue(filters.warehouseId)
  const isOfCategory = categoryFilter(run)
  const status = filterValue(filters.status)
  const madeWithStatus = status ? productsMade(companyId, equal('own.status', status)) : undefined
  const madeInRange = productsMade(companyId, within(range, ORDER_DAY))
  const earned = await calculateProductProfitability(companyId, {
    productId: filters.productId ?? undefined,
    warehouseId: warehouse,
    fiscalYearId: resolveYear(companyId, filters.fiscalYearId)?.id ?? 'ALL',
    fromDate: dateFrom ?? undefined,
    toDate: dateTo ?? undefined,
  })
  const matchesFilters = ({ productId, isTraded }: ProductProfitabilityRow) => {
    const product = run.product(productId)
    return (
      product !== undefined &&
      isOfCategory(product) &&
      (!warehouse || run.warehouseProducts.has(productId)) &&
      (madeWithStatus?.has(productId) ?? true) &&
      (isTraded || (!dateFrom && !dateTo) || madeInRange.has(productId))
    )
  }
  return flatMapInTurns(earned, (one) => (matchesFilters(one) ? [one] : []))
}
