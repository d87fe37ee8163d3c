import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import type { ProductionOrder } from '../records.ts'
import { postWipJournalEntry, type WipPosting } from './entries.ts'

/*
 * Work in progress of an order and of the ledger change here and nowhere else, always by the same amount.
 */

type Order = Pick<ProductionOrder, 'id' | 'order_number'>

/** What an order holds in work in progress at this moment. */
export const heldInWip = (orderId: string): number =>
  db.get<{ wip: number }>('SELECT COALESCE(wip_cost, 0) AS wip FROM production_orders WHERE id = ?', orderId)
    ?.wip ?? 0

/** Orders count in cents, as the ledger does: fractions that only they kept would part the two a little more each time. */
function changeWip({ companyId }: Ctx, orderId: string, amount: number): void {
  const wip_cost = Math.max(0, round(heldInWip(orderId) + amount, bookDecimals(companyId)))
  updateRow('production_orders', orderId, { wip_cost })
}

/** Loads a cost onto an order. Gives the id of the entry, if there is one. */
export function addToWip(ctx: Ctx, order: Order, posting: WipPosting): string | null {
  changeWip(ctx, order.id, round(posting.amount, bookDecimals(ctx.companyId)))
  return postWipJournalEntry(ctx, order, posting)
}

/** Events that bring nothing but a loss: there is none beyond what an order holds. */
const LOSSES: readonly WipPosting['event'][] = ['SCRAP_EXPENSE', 'VARIANCE_FLUSH']

/** Takes a cost out of an order, of which it gives as much as it still holds. */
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
