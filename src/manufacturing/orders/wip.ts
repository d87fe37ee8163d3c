import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import type { ProductionOrder } from '../records.ts'
import { postWipJournalEntry, type WipPosting } from './wipEntries.ts'

/*
 * The only module that changes an order's work in progress. Each change posts the same amount to the ledger,
 * so that both always agree.
 */

type Order = Pick<ProductionOrder, 'id' | 'order_number'>

/** The current value from the database; an order read earlier may be outdated. */
export const heldInWip = (orderId: string): number =>
  db.get<{ wip: number }>('SELECT COALESCE(wip_cost, 0) AS wip FROM production_orders WHERE id = ?', orderId)
    ?.wip ?? 0

/**
 * Rounds to the ledger's decimals, because otherwise the order would drift away from the ledger with every
 * change.
 */
function changeWip({ companyId }: Ctx, orderId: string, amount: number): void {
  const wip_cost = Math.max(0, round(heldInWip(orderId) + amount, bookDecimals(companyId)))
  updateRow('production_orders', orderId, { wip_cost })
}

/** Adds a cost to an order. Returns the id of the journal entry, or null if none was posted. */
export function addToWip(ctx: Ctx, order: Order, posting: WipPosting): string | null {
  changeWip(ctx, order.id, round(posting.amount, bookDecimals(ctx.companyId)))
  return postWipJournalEntry(ctx, order, posting)
}

/** Events that only write off cost, so they cannot exceed what the order holds. */
const LOSSES: readonly WipPosting['event'][] = ['SCRAP_EXPENSE', 'VARIANCE_FLUSH']

/**
 * Takes a cost out of an order, at most what the order still holds. The excess is dropped for `LOSSES`, and
 * posted to the variance account for all other events.
 */
export function takeFromWip(ctx: Ctx, order: Order, posting: WipPosting): string | null {
  const { event } = posting
  const amount = round(posting.amount, bookDecimals(ctx.companyId))
  const taken = Math.min(amount, heldInWip(order.id))
  changeWip(ctx, order.id, -taken)
  return postWipJournalEntry(
    ctx,
    order,
    LOSSES.includes(event) ? { ...posting, amount: taken } : { ...posting, beyondWip: amount - taken },
  )
}
