import { matchesProductCategory } from '../../../core/reportMatching.ts'
import { db } from '../../db/connections.ts'
import { and, type SqlClause } from '../../db/sql.ts'
import { chosen } from './filters.ts'
import { type DateRule, type Made, matchesCategory } from './orders.ts'
import type { ReportProduct, ReportRun } from './run.ts'

/** The day of an order is that of its end, as far as it has one. */
export const ORDER_DAY: DateRule = {
  columns: ['own.end_date', 'own.start_date', 'own.created_at'],
  skipEmpty: false,
}

/** The products that the company's orders make or have brought, as far as the orders, as `own`, meet all conditions. */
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

/** Tells whether a product is of the category of the filters, or is made of something that is. */
export function ofCategory(run: ReportRun): (product: ReportProduct) => boolean {
  const category = chosen(run.filters.category)
  if (!category) return () => true
  const orders = db.all<Made & { id: string }>(
    'SELECT id, product_id, bom_id FROM production_orders WHERE company_id = ?',
    run.companyId,
  )
  run.about(orders)
  const byProduct = Map.groupBy(orders, ({ product_id }) => product_id)
  return (product) =>
    matchesProductCategory(product, category) ||
    (byProduct.get(product.id)?.some((order) => matchesCategory(run, order, category)) ?? false)
}
