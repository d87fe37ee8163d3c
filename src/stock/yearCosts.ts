import { db } from '../db/connections.ts'
import { inList } from '../db/sql.ts'
import { type FiscalYear, resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'

/*
 * Reads product costs. Each fiscal year has its own in `product_costs`, and `products.cost_price` repeats those of the
 * active year. Only `cost.ts` changes them.
 */

/**
 * SQL for the cost of a product in a fiscal year, which is a query parameter unless named. Products without a cost in
 * that year have their current one.
 */
export const COST_IN_YEAR = (product: string, year = '?'): string =>
  `COALESCE((SELECT cost_price FROM product_costs
     WHERE product_id = ${product}.id AND fiscal_year_id = ${year}), ${product}.cost_price, 0)`

interface Priced {
  id: string
  cost_price: unknown
}

/** Defaults to the active year. */
export type CostYear = Partial<Pick<FiscalYear, 'id' | 'is_active'>> | null | undefined

/** Returns the products with `cost_price` of the given year. Stored rows have that of the active one. */
export function withCostsOfYear<Product extends Priced>(
  year: CostYear,
  products: readonly Product[],
): readonly Product[] {
  if (!year?.id || year.is_active) return products
  const { sql, params } = inList(
    'id',
    products.map(({ id }) => id),
  )
  const costs = db.all<{ id: string; cost: number }>(
    `SELECT id, ${COST_IN_YEAR('products')} AS cost FROM products WHERE ${sql}`,
    year.id,
    ...params,
  )
  const byId = new Map(costs.map(({ id, cost }) => [id, cost]))
  return products.map((product) => ({ ...product, cost_price: byId.get(product.id) }))
}

/** Returns the product with `cost_price` of the fiscal year in which `day` lies. */
export function withCostInYearOf<Product extends Priced>(
  companyId: string,
  day: string,
  product: Product,
): Product {
  const id = resolveFiscalYearIdForDate(companyId, day)
  return withCostsOfYear({ id }, [product])[0] as Product
}
