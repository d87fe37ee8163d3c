import { isMovable } from '../../../core/itemTypes.ts'
import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import { KEEPS_STOCK } from './lowStock.ts'
import type { Product } from './products.ts'

/**
 * The ids of those products on a document that are goods. A product counts as goods if it is kept in stock, or if the
 * document has moved it before it became a service. The unary plus makes SQLite search the moves of the document
 * instead of those of the product.
 */
export function goodsAmong(
  productIds: readonly (string | null)[],
  documentId?: string,
): ReadonlySet<unknown> {
  const { sql, params } = inList('id', [...new Set(productIds.flatMap((id) => id ?? []))])
  const goods = db.all<{ id: string }>(
    `SELECT id FROM products WHERE ${sql} AND (${KEEPS_STOCK} OR EXISTS (
       SELECT 1 FROM stock_moves
       WHERE company_id = products.company_id AND reference_id = ? AND +product_id = products.id))`,
    ...params,
    documentId,
  )
  return new Set(goods.map(({ id }) => id))
}

/** The products that a document has moved. Undoing the document moves exactly these back. */
export function productsMovedBy(companyId: string, documentId: string): ReadonlySet<unknown> {
  const moves = db.all<{ product_id: string }>(
    'SELECT product_id FROM stock_moves WHERE company_id = ? AND reference_id = ?',
    companyId,
    documentId,
  )
  return new Set(moves.map(({ product_id }) => product_id))
}

/** Services have no stock. */
export function assertMovable(product: Pick<Product, 'name' | 'item_type' | 'stock_quantity'>): void {
  if (!isMovable(product))
    throw new Refusal(`(${product.name}) خدمة، والخدمات لا تُخزَّن ولا تُسجَّل عليها حركات مخزنية.`)
}
