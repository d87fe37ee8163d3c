import { db } from '../db/connections.ts'
import { inList } from '../db/sql.ts'
import { type FiscalYear, resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'

/** What a product costs in a year, which is a parameter unless it is named. Only `cost.ts` changes it. */
export const COST_IN_YEAR = (product: string, year = '?'): string =>
  `COALESCE((SELECT cost_price FROM product_costs
     WHERE product_id = ${product}.id AND fiscal_year_id = ${year}), ${product}.cost_price, 0)`

interface Priced {
  id: string
  cost_price: unknown
}

/** The year whose costs are meant; without one, or without its id, the active one. */
export type CostYear = Partial<Pick<FiscalYear, 'id' | 'is_active'>> | null | undefined

/** Products at what they cost in a year. As they are stored, they have the cost of the active one. */
export function atCostOf<Product extends Priced>(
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

/** A product at what it costs in the year of a day. */
export function atCostOn<Product extends Priced>(companyId: string, day: string, product: Product): Product {
  const id = resolveFiscalYearIdForDate(companyId, day)
  return atCostOf({ id }, [product])[0] as Product
}
