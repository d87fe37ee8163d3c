import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { createStockMove, type StockMoveData } from '../moves/recording.ts'
import { getLots } from './lots.ts'

/** A quantity of goods from one lot, or from none. */
export interface LotShare {
  lot_id: string | null
  quantity: number
}

/** Goods to move whose lots are not known yet. */
export interface TrackedGoods extends StockMoveData {
  productId: string
  type: 'IN' | 'OUT'
  quantity: number
}

/**
 * Moves goods and updates their lots. Outgoing goods are taken from the lots that expire first. Goods that come back,
 * or leave again because their document is undone, use the lots of the documents that have moved them.
 */
export function moveWithLots(ctx: Ctx, goods: TrackedGoods, documentsWithLots: readonly string[] = []): void {
  const { companyId } = ctx
  const { type, quantity: whole } = goods
  const held =
    documentsWithLots.length > 0 ? lotsMovedBy(companyId, documentsWithLots, goods) : lotsOf(companyId, goods)
  for (const { lot_id, quantity } of splitOverLots(held, whole)) {
    createStockMove(ctx, { ...goods, quantity, lotId: lot_id })
    if (lot_id) changeLotQuantity(lot_id, type === 'IN' ? quantity : -quantity)
  }
}

export const changeLotQuantity = (lotId: string, quantity: number): unknown =>
  db.run(
    `UPDATE product_lots SET quantity_available = ROUND(quantity_available + ?, 4), updated_at = datetime('now')
     WHERE id = ?`,
    quantity,
    lotId,
  )

/** Splits a quantity over lots in the given order. The rest has no lot. */
export function splitOverLots(held: readonly LotShare[], quantity: number): LotShare[] {
  const shares: LotShare[] = []
  let left = quantity
  for (const lot of held) {
    if (left <= 0) break
    const share = Math.min(left, lot.quantity)
    shares.push({ ...lot, quantity: share })
    left = round(left - share, 4)
  }
  return left > 0 || shares.length === 0 ? [...shares, { lot_id: null, quantity: left }] : shares
}

/** Incoming goods have no lot unless they are returned. */
const lotsOf = (companyId: string, goods: TrackedGoods): LotShare[] =>
  goods.type === 'IN' ? [] : lotsToTake(companyId, goods)

/** The lots to take goods from, the earliest expiry date first and expired lots last. */
export function lotsToTake(
  companyId: string,
  { productId, warehouseId }: { productId: string; warehouseId?: unknown },
): LotShare[] {
  return getLots(companyId, { productId, qcStatus: 'RELEASED', onlyAvailable: true })
    .filter(({ warehouse_id }) => !warehouse_id || !warehouseId || warehouse_id === warehouseId)
    .sort((a, b) => a.is_expired - b.is_expired)
    .map(({ id, quantity_available }) => ({ lot_id: id, quantity: round(quantity_available, 4) }))
}

/**
 * The quantities of each lot that documents have moved and not yet moved back, the latest first. If a document takes
 * back its own goods, as a corrected sale does, quantities without a lot are included.
 */
function lotsMovedBy(
  companyId: string,
  documentIds: readonly string[],
  { type, productId, referenceId }: TrackedGoods,
): LotShare[] {
  const { sql, params } = inList('reference_id', documentIds)
  const isItself = documentIds.every((id) => id === referenceId)
  return db.all<LotShare>(
    // The unary plus makes SQLite search the moves of the documents instead of those of the product.
    `SELECT lot_id, ROUND(SUM(IIF(type = ?, -quantity, quantity)), 4) AS quantity FROM stock_moves
     WHERE company_id = ? AND ${sql} AND +product_id = ? AND (lot_id IS NOT NULL OR ?)
     GROUP BY lot_id HAVING ROUND(SUM(IIF(type = ?, -quantity, quantity)), 4) > 0 ORDER BY MAX(rowid) DESC`,
    type,
    companyId,
    ...params,
    productId,
    isItself,
    type,
  )
}
