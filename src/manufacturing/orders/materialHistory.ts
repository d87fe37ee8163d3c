import { db } from '../../db/connections.ts'
import { MOVE_DATE } from '../../db/stockDays.ts'
import type { ProductionMaterialLine, ProductionOrder } from '../records.ts'
import { TOLERANCE } from '../requests.ts'
import { changesOf } from './lines.ts'
import { costUsedFor, hasReturnsOrScrap, remainingInProduction } from './materials.ts'

/** Costs that differ by no more than this are equal, because unit costs are stored rounded. */
export const COST_TOLERANCE = 0.01

/** An event in the history of one material of an order, or a receipt of the order's finished goods. */
export interface OrderEvent {
  kind: 'issue' | 'reversal' | 'return' | 'scrap' | 'receipt'
  /** The id of the stock move. Scrap has no move and uses the id of its log. */
  id: string
  /** The issue that a reversal takes back. */
  undoes: string | null
  day: string
  yearId: string | null
  warehouseId: string | null
  productId: string
  quantity: number
  unitCost: number
}

/** The events in the order of writing. Receipts that were reversed are left out. */
export const eventsOf = (order: ProductionOrder, materialId: string): OrderEvent[] =>
  db.all<OrderEvent>(
    `SELECT CASE reference_type WHEN 'PRODUCTION_RETURN' THEN 'return' WHEN 'PRODUCTION_REVERSAL' THEN 'reversal'
         ELSE IIF(type = 'OUT', 'issue', 'receipt') END AS kind,
       id, undoes, ${MOVE_DATE('sm')} AS day, fiscal_year_id AS yearId, warehouse_id AS warehouseId,
       product_id AS productId, quantity, unit_cost AS unitCost, rowid AS written, 0 AS log_row
     FROM stock_moves sm
     WHERE company_id = ? AND reference_id = ? AND CASE
       WHEN reference_type IN ('PRODUCTION_RETURN', 'PRODUCTION_REVERSAL') OR type = 'OUT' THEN product_id = ?
       ELSE product_id = ? END
       AND reference_type <> 'FINISHED_GOODS_REVERSAL' AND NOT EXISTS (
         SELECT 1 FROM stock_moves back WHERE back.company_id = sm.company_id AND back.reference_id = sm.reference_id
           AND back.undoes = sm.id AND back.reference_type = 'FINISHED_GOODS_REVERSAL')
     UNION ALL
     SELECT 'scrap', id, NULL, COALESCE(scrap_date, SUBSTR(created_at, 1, 10)), NULL, NULL, product_id, quantity,
       scrap_cost / quantity, last_move, rowid
     FROM production_scrap_logs WHERE production_order_id = ? AND product_id = ? AND quantity > 0
     ORDER BY written, log_row`,
    order.company_id,
    order.id,
    materialId,
    order.product_id,
    order.id,
    materialId,
  )

/**
 * Replays the history of a material in memory, by the rules of the first posting. Returns the cost that each
 * event added or took, and the resulting line.
 *
 * Returns and scrap whose cost a user has entered keep that cost. A replay at the stored prices detects them
 * and returns their ids as `entered`. A replay at other prices cannot detect them and needs these ids as
 * `knownEntered`.
 */
export function replayEvents(
  storedOrder: ProductionOrder,
  stored: ProductionMaterialLine,
  events: readonly OrderEvent[],
  knownEntered?: ReadonlySet<string>,
) {
  const line = {
    ...stored,
    issued_quantity: 0,
    returned_quantity: 0,
    scrap_quantity: 0,
    total_cost: 0,
    used_cost: 0,
  }
  const scrapLogs: { product_id: string; scrap_cost: number }[] = []
  const order = { ...storedOrder, produced_quantity: 0, scrapLogs }
  const priceOf = new Map(events.map(({ id, unitCost }) => [id, unitCost]))
  const change = (changes: Parameters<typeof changesOf>[1]) => Object.assign(line, changesOf(line, changes))
  const found = new Set(knownEntered)
  const costUnlessEntered = ({ id, quantity, unitCost }: OrderEvent, cost: number): number => {
    const worth = quantity * unitCost
    if (!knownEntered && Math.abs(worth - cost) > COST_TOLERANCE + worth / 1000) found.add(id)
    return found.has(id) ? worth : cost
  }
  const applyEvent = (event: OrderEvent): number => {
    const { kind, quantity, unitCost, undoes } = event
    const { cost: left } = remainingInProduction(order, line)
    switch (kind) {
      case 'issue': {
        const cost = quantity * unitCost
        change({ issued_quantity: quantity, total_cost: cost })
        return cost
      }
      case 'reversal': {
        const isAveraged = order.status === 'CANCELLED' && hasReturnsOrScrap(line)
        const price = isAveraged ? line.unit_cost : (priceOf.get(undoes ?? '') ?? unitCost)
        const cost = Math.min(left, quantity * price)
        change({ issued_quantity: -quantity, total_cost: -cost })
        return cost
      }
      case 'return': {
        const cost = costUnlessEntered(event, Math.min(left, quantity * line.unit_cost))
        change({ returned_quantity: quantity, total_cost: -cost })
        return cost
      }
      case 'scrap': {
        const cost = costUnlessEntered(event, quantity * line.unit_cost)
        line.scrap_quantity += quantity
        scrapLogs.push({ product_id: line.product_id, scrap_cost: cost })
        // The log may record more than is left.
        return Math.min(left, cost)
      }
      case 'receipt': {
        const cost = costUsedFor(order, line, quantity)
        order.produced_quantity += quantity
        // The receipt that completes an order does not store what it used.
        if (order.produced_quantity < order.target_quantity - TOLERANCE) line.used_cost += cost
        return cost
      }
    }
  }
  return { costs: events.map(applyEvent), line, entered: found }
}
