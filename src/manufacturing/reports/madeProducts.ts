import { matchesProductCategory } from '../../../core/reportMatching.ts'
import { db } from '../../db/connections.ts'
import { and, type SqlClause } from '../../db/sql.ts'
import { filterValue } from './filters.ts'
import { type DateRule, matchesCategory, type OrderOrBill } from './orderSelection.ts'
import type { ReportProduct, ReportRun } from './run.ts'

/** An order's end date, otherwise its start or creation date. */
export const ORDER_DAY: DateRule = {
  columns: ['own.end_date', 'own.start_date', 'own.created_at'],
  skipEmpty: false,
}

/**
 * Products of the orders that match all conditions, and of their receipts. The alias of the order is `own`.
 */
export function productsMade(
  companyId: string,
  ...conditions: (SqlClause | undefined)[]
): ReadonlySet<string> {
  const { sql, params } = and({ sql: 'own.company_id = ?', params: [companyId] }, ...conditions)
  const made = db.all<{ product_id: string }>(
    `SELECT own.product_id FROM production_orders own WHERE ${sql}
     UNION SELECT receipt.product_id FROM production_orders own
       JOIN production_finished_goods_receipts receipt ON receipt.production_order_id = own.id WHERE ${sql}`,
    ...params,
    ...params,
  )
  return new Set(made.map(({ product_id }) => product_id))
}

/** Tests whether a product, or any material of its orders, belongs to the category of the filters. */
export function categoryFilter(run: ReportRun): (product: ReportProduct) => boolean {
  const category = filterValue(run.filters.category)
  if (!category) return () => true
  const orders = db.all<OrderOrBill & { id: string }>(
    'SELECT id, product_id, bom_id FROM production_orders WHERE company_id = ?',
    run.companyId,
  )
  run.expectOrders(orders)
  const byProduct = Map.groupBy(orders, ({ product_id }) => product_id)
  return (product) =>
    matchesProductCategory(product, category) ||
    (byProduct.get(product.id)?.some((order) => matchesCategory(run, order, category)) ?? false)
}
