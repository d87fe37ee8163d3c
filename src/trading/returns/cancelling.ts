import { textOf } from '../../../core/text.ts'
import { InternalApproval, requireApproval } from '../../access/approval.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { cancellationDay, type DocumentToUndo } from '../../ledger/fiscal/cancellationDay.ts'
import { reverseDocumentEntries } from '../entries.ts'
import { addToPartyBalance } from '../parties.ts'
import type { TradeSide } from '../sides.ts'
import { recomputeInvoiceBalance } from '../vouchers/settlement.ts'
import { voidPayment } from '../vouchers/vouchers.ts'
import { addCorrectionHint, assertNothingMissing, isCountedUntil } from '../warehouses.ts'
import { goodsOf, moveGoods } from './goods.ts'
import { getReturn, type ReturnAnswer, requireReturn } from './reading.ts'
import { RETURNS } from './rules.ts'

/** `date` is the day that the user has chosen, if any. Both are explained in `DocumentToUndo`. */
interface CancellingOptions {
  date?: unknown
  replacedOn?: string
}

/** What `cancellationDay` needs to know about a return. */
export const returnToUndo = (
  { returns }: TradeSide,
  { id, company_id, return_date }: ReturnAnswer,
): DocumentToUndo => ({
  id,
  date: return_date,
  gate: returns.type,
  isCounted: (until) => isCountedUntil(company_id, id, until),
})

/**
 * Cancels a return and reverses everything it has booked. If a new return replaces it, the caller checks the stock after
 * both are written.
 */
export function cancelReturn(
  ctx: Ctx,
  side: TradeSide,
  id: string,
  givenReason: unknown,
  options: CancellingOptions = {},
): ReturnAnswer {
  const { companyId } = ctx
  const { module, word, returns } = side
  const act = { action: `CANCEL_${returns.type}`, entityType: returns.entity, entityId: id }
  requireApproval(ctx, act)
  const returned = requireReturn(companyId, side, id)
  if (returned.status === 'CANCELLED') throw new Refusal(`مردود ال${word} ملغي بالفعل.`)

  const reason = textOf(givenReason) || `إلغاء مردود ${word} معتمد`
  const wasPosted = returned.status === 'POSTED'
  db.transaction(() => {
    if (wasPosted) addCorrectionHint(() => undoReturn(ctx, side, returned, reason, options))
    db.run(
      `UPDATE ${returns.table} SET status = 'CANCELLED', cancelled_at = datetime('now'), cancellation_reason = ?,
         updated_at = datetime('now') WHERE id = ?`,
      reason,
      id,
    )
    if (wasPosted) recomputeInvoiceBalance(companyId, side, returned.original_invoice_id)
    if (wasPosted && !options.replacedOn) addCorrectionHint(() => assertGoodsStillInStock(side, returned))
    auditBy(ctx, { ...act, module })
  })
  return getReturn(companyId, side, id) as ReturnAnswer
}

function undoReturn(
  ctx: Ctx,
  side: TradeSide,
  returned: ReturnAnswer,
  reason: string,
  { date: chosenDay, replacedOn }: CancellingOptions,
): void {
  const { word, partyId, returns } = side
  const { goods, texts, unitCosts } = RETURNS[side.name]
  const { return_number: number, payment_voucher_id: voucherId, warehouse_id: warehouseId } = returned
  const date = cancellationDay(ctx, { ...returnToUndo(side, returned), chosenDay, replacedOn })
  if (voucherId && returned.payment_voucher_status === 'POSTED')
    voidPayment(ctx, voucherId, reason, new InternalApproval(), date)
  moveGoods(ctx, returned, {
    type: goods === 'IN' ? 'OUT' : 'IN',
    unitCost: unitCosts(returned),
    referenceType: `${returns.type}_CANCEL`,
    notes: `${texts.goodsMovedBack(number)} — ${reason}`,
    date,
    documentsWithLots: [returned.id],
    isCheckedLater: Boolean(replacedOn),
    warehouseId,
  })
  const entryReason = `عكس القيد لإلغاء مردود ال${word} ${number}: ${reason}`
  reverseDocumentEntries(ctx, { entryId: returned.journal_entry_id }, entryReason, date)
  addToPartyBalance(ctx.companyId, side, returned[partyId], returned.total_amount)
}

/** Goods that a customer has returned may already be sold again. */
export function assertGoodsStillInStock(side: TradeSide, returned: ReturnAnswer): void {
  if (RETURNS[side.name].goods === 'OUT') return
  for (const { product_id, warehouse_id } of goodsOf(returned))
    assertNothingMissing(returned.company_id, returned.id, {
      productId: product_id,
      warehouseId: warehouse_id || returned.warehouse_id,
    })
}
