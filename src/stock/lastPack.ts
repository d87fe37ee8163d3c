import { round } from '../../core/numbers.ts'
import { HALF_THOUSANDTH, isUneven } from '../../core/units.ts'
import { db } from '../db/connections.ts'
import { availableOn } from './days.ts'

/** Goods that are to leave a place, in the base unit of their product. */
interface LeavingGoods {
  productId: string
  warehouseId: string | null
  quantity: number
}

/** Less than this stays behind of no board. */
const CRUMB = 0.005

/**
 * How much leaves where so much is asked for. Three boards of 2.9768 m² are bought as 8.93 m², and each is sold as 2.977: the
 * last one takes what is there, as long as rounding alone can have made the difference.
 */
export function quantityLeaving(companyId: string, goods: LeavingGoods, date: string): number {
  const { productId, quantity } = goods
  const product = db.get<{ pack: number | null }>(
    'SELECT pieces_per_pack AS pack FROM products WHERE id = ?',
    productId,
  )
  const pack = product?.pack ?? 1
  if (!isUneven(pack)) return quantity
  const available = availableOn(companyId, goods, date)
  const left = round(available - quantity, 4)
  const isLast = left < 0 ? -left < pack / 2 && -left <= mostRounded(goods) : left < CRUMB
  return isLast && available > 0 ? available : quantity
}

/** How much of a product a place may lack because each of its moves was rounded, and the next one is. */
function mostRounded({ productId, warehouseId }: LeavingGoods): number {
  const moved = db.get<{ moves: number }>(
    `SELECT COUNT(*) AS moves FROM stock_moves
     WHERE product_id = ? AND (warehouse_id IS ? OR destination_warehouse_id = ?)`,
    productId,
    warehouseId,
    warehouseId,
  )
  return HALF_THOUSANDTH * ((moved?.moves ?? 0) + 1)
}
