import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { Refusal } from '../../http/refusal.ts'
import type { ProductLot } from '../../stock/lots/lots.ts'
import { changeLotQuantity, type LotShare, splitOverLots } from '../../stock/lots/shares.ts'
import type { Product } from '../../stock/products/products.ts'
import { quantityText, TOLERANCE } from '../requests.ts'

/** Takes an issued quantity out of its lot, which must belong to the product. */
export function takeFromLot(
  { company_id, id: productId, name }: Product,
  lotId: string,
  quantity: number,
  mayRunShort: boolean,
): void {
  const lot = findOwned<ProductLot>('product_lots', company_id, lotId)
  if (lot?.product_id !== productId) throw new Refusal(`التشغيلة المحددة لا تخص الصنف (${name}).`)
  const { lot_number, quantity_available: available } = lot
  if (!mayRunShort && quantity > available + TOLERANCE) {
    throw new Refusal(
      `الرصيد المتاح في التشغيلة (${lot_number}) من الصنف (${name}) غير كافٍ. المتاح: ${quantityText(available)}، المطلوب صرفه: ${quantityText(quantity)}.`,
    )
  }
  changeLotQuantity(lotId, -quantity)
}

export function giveBackToLot(lotId: string | null, quantity: number): void {
  if (lotId) changeLotQuantity(lotId, quantity)
}

/**
 * Splits a returned quantity over the lots that it was issued from, the latest first. The rest has no lot.
 */
export function lotsOfReturn(orderId: string, productId: string, quantity: number): LotShare[] {
  const held = db.all<LotShare>(
    `SELECT lot_id, SUM(CASE type WHEN 'OUT' THEN quantity ELSE -quantity END) AS quantity FROM stock_moves
     WHERE reference_id = ? AND product_id = ? AND lot_id IS NOT NULL
     GROUP BY lot_id HAVING SUM(CASE type WHEN 'OUT' THEN quantity ELSE -quantity END) > ${TOLERANCE}
     ORDER BY MAX(rowid) DESC`,
    orderId,
    productId,
  )
  return splitOverLots(held, quantity)
}
