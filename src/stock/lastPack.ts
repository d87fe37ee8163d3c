import { round } from '../../core/numbers.ts'
import { exceedsStoredDecimals, MAX_QUANTITY_ROUNDING } from '../../core/units.ts'
import { db } from '../db/connections.ts'
import { availableOn } from './days.ts'

/** Quantities are in the product's base unit. */
interface LeavingGoods {
  productId: string
  warehouseId: string | null
  quantity: number
}

/** A remainder below this comes from rounding alone, in base units. */
const ROUNDING_REMAINDER = 0.005

/**
 * The quantity to issue when a document asks for `quantity`. Invoices round to thousandths: three boards of 2.9768 m²
 * are bought as 8.93 m², and each is sold as 2.977 m². The last board therefore takes exactly what is left, if the
 * difference can come from rounding alone.
 */
export function quantityLeaving(companyId: string, goods: LeavingGoods, date: string): number {
  const { productId, quantity } = goods
  const product = db.get<{ pack: number | null }>(
    'SELECT pieces_per_pack AS pack FROM products WHERE id = ?',
    productId,
  )
  const pack = product?.pack ?? 1
  if (!exceedsStoredDecimals(pack)) return quantity
  const available = availableOn(companyId, goods, date)
  const left = round(available - quantity, 4)
  const isLast = left < 0 ? -left < pack / 2 && -left <= maxRoundingError(goods) : left < ROUNDING_REMAINDER
  return isLast && available > 0 ? available : quantity
}

/**
 * The largest rounding error that the moves of a product in a warehouse can have added up to, including the next one.
 */
function maxRoundingError({ productId, warehouseId }: LeavingGoods): number {
  const moved = db.get<{ moves: number }>(
    `SELECT COUNT(*) AS moves FROM stock_moves
     WHERE product_id = ? AND (warehouse_id IS ? OR destination_warehouse_id = ?)`,
    productId,
    warehouseId,
    warehouseId,
  )
  return MAX_QUANTITY_ROUNDING * ((moved?.moves ?? 0) + 1)
}
