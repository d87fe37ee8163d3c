import { isMovable } from '../../../core/itemTypes.ts'
import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import { KEEPS_STOCK } from './lowStock.ts'
import type { Product } from './products.ts'

/**
 * Which of the products on the lines of a document are goods: those that are kept in stock, and what it has moved before
 * they were called services. The plus sign keeps the database from going through all moves of a product.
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

/** The products that a document has moved. Whatever undoes it moves them back, and no others. */
export function movedBy(companyId: string, documentId: string): ReadonlySet<unknown> {
  const moves = db.all<{ product_id: string }>(
    'SELECT product_id FROM stock_moves WHERE company_id = ? AND reference_id = ?',
    companyId,
    documentId,
  )
  return new Set(moves.map(({ product_id }) => product_id))
}

/** Refuses to bring a service into the stock. */
export function assertMovable(product: Pick<Product, 'name' | 'item_type' | 'stock_quantity'>): void {
  if (!isMovable(product))
    throw new Refusal(`(${product.name}) خدمة، والخدمات لا تُخزَّن ولا تُسجَّل عليها حركات مخزنية.`)
}
