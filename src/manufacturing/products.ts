import { db } from '../db/connections.ts'
import { inList } from '../db/sql.ts'
import type { Product } from '../stock/products/products.ts'

/** Ids that the company does not have are missing from the map. */
export function productsNamed(companyId: string, ids: readonly string[]): Map<string, Product> {
  const { sql, params } = inList('id', ids)
  const products = db.all<Product>(
    `SELECT * FROM products WHERE ${sql} AND +company_id = ?`,
    ...params,
    companyId,
  )
  return new Map(products.map((product) => [product.id, product]))
}
