import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import type { GoodsInWarehouse } from '../../stock/days.ts'
import { productsMovedBy } from '../../stock/products/goods.ts'
import { type GoodsLine, goodsOf, quantityOf } from './goods.ts'
import type { Invoice, InvoiceLine } from './invoices.ts'

/* Finds out which goods of a sale have to move when it is corrected, and where in their day. */

/** A quantity of a product that has left a warehouse, with its unit cost at that time. */
export interface Portion {
  productId: string
  warehouseId: string | null
  quantity: number
  unitCost: number
  /** The id of the move by which the goods first left. A correction can have returned and issued them again. */
  firstIssueId: string
  /** The id of the latest move by which they left. */
  moveId: string
}

/** How a correction changes the goods of a sale. */
export interface GoodsChange {
  staysOut: readonly Portion[]
  comesBack: readonly Portion[]
  leaves: readonly { line: GoodsLine; quantity: number }[]
}

/**
 * Compares the goods that have left for a sale with its edited lines. If the date has changed, all goods come back and
 * leave again. A product that was sold as a service is not moved, even if it is kept in stock by now.
 */
export function compareGoods(
  stored: Invoice,
  edited: Invoice,
  lines: { before: readonly InvoiceLine[]; now: readonly InvoiceLine[] },
): GoodsChange {
  const isSameDay = stored.invoice_date === edited.invoice_date
  const moved = productsMovedBy(stored.company_id, stored.id)
  const sold = lines.before.filter((line) => quantityOf(line) > 0 && !moved.has(line.product_id))
  const services = new Set(sold.map(({ product_id }) => product_id))
  const goods = goodsOf(lines.now).filter(({ product_id }) => !services.has(product_id))
  const wanted = goods.map((line) => ({
    line,
    productId: line.product_id,
    warehouseId: line.warehouse_id || edited.warehouse_id,
    quantity: quantityOf(line),
  }))
  const out = portionsOut(stored)
  const comesBack = [...Map.groupBy(out, goodsKey).values()].flatMap((held) => {
    const [goods] = held as [Portion]
    const stays = isSameDay ? quantityOfGoods(wanted, goods) : 0
    return takeFrom(out, goods, quantityOfGoods(held, goods) - stays)
  })
  const staysOut = out.filter(({ quantity }) => quantity > 0)
  const covering = staysOut.map((portion) => ({ ...portion }))
  const leaves = wanted
    .map(({ line, ...goods }) => ({
      line,
      quantity: round(goods.quantity - sum(takeFrom(covering, goods, goods.quantity), 'quantity', 4), 4),
    }))
    .filter(({ quantity }) => quantity > 0)
  return { staysOut, comesBack, leaves }
}

const goodsKey = ({ productId, warehouseId }: GoodsInWarehouse): string => `${productId} ${warehouseId}`

const quantityOfGoods = (
  portions: readonly (GoodsInWarehouse & { quantity: number })[],
  goods: GoodsInWarehouse,
): number =>
  sum(
    portions.filter((one) => goodsKey(one) === goodsKey(goods)),
    'quantity',
    4,
  )

/** The goods that have left for an invoice and have not come back by earlier corrections. */
export function portionsOut({ id, company_id }: Invoice): Portion[] {
  const out: Portion[] = []
  const moves = db.all<Portion & { type: string }>(
    `SELECT type, product_id AS productId, warehouse_id AS warehouseId, quantity, COALESCE(unit_cost, 0) AS unitCost,
       COALESCE(out_since, id) AS firstIssueId, id AS moveId
     FROM stock_moves WHERE company_id = ? AND reference_id = ? ORDER BY rowid`,
    company_id,
    id,
  )
  for (const { type, ...moved } of moves)
    if (type === 'OUT') out.push(moved)
    else takeFrom(out, moved, moved.quantity)
  return out.filter(({ quantity }) => quantity > 0)
}

/** Returns the move whose position within the day the corrected move of a product takes. */
export type PositionInDay = (productId: string) => string | undefined

/**
 * The positions for moves that correct an invoice: directly after the invoice's last move of the same product, so that
 * the stock card shows no balance that never existed. Products that the invoice did not contain follow after its last
 * move.
 */
export function positionsInDay({ id, company_id }: Invoice): PositionInDay {
  const moves = db.all<{ productId: string; position: string }>(
    `SELECT product_id AS productId, COALESCE(in_place_of, id) AS position FROM stock_moves
     WHERE company_id = ? AND reference_id = ? ORDER BY rowid`,
    company_id,
    id,
  )
  const positions = new Map(moves.map(({ productId, position }) => [productId, position]))
  return (productId) => positions.get(productId) ?? moves.at(-1)?.position
}

/**
 * Removes a quantity of a product from `portions`, the latest first, and returns what was removed. Without a warehouse,
 * takes from all.
 */
export function takeFrom(
  portions: readonly Portion[],
  { productId, warehouseId }: Partial<GoodsInWarehouse>,
  quantity: number,
): Portion[] {
  const taken: Portion[] = []
  let left = round(quantity, 4)
  for (const portion of portions.toReversed()) {
    const isMeant =
      portion.productId === productId && (warehouseId === undefined || portion.warehouseId === warehouseId)
    const share = isMeant ? Math.min(left, portion.quantity) : 0
    if (share <= 0) continue
    portion.quantity = round(portion.quantity - share, 4)
    left = round(left - share, 4)
    taken.push({ ...portion, quantity: share })
  }
  return taken
}
