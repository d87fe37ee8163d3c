import type { Ctx } from '../../http/context.ts'
import type { DocumentToUndo } from '../../ledger/fiscal/cancellationDay.ts'
import type { PostingPeriod } from '../../ledger/fiscal/postingGate.ts'
import { moveWithLots } from '../../stock/lots/shares.ts'
import { reverseDocumentEntries, writeDocumentEntry } from '../entries.ts'
import { addToPartyBalance } from '../parties.ts'
import type { TradeSide } from '../sides.ts'
import { addCorrectionHint, isCountedUntil } from '../warehouses.ts'
import { type Invoice, linesOf } from './invoices.ts'
import { positionsInDay } from './portions.ts'
import { INVOICES } from './sides.ts'

/*
 * What posting an invoice does to stock, ledger and party balance, and how it is undone. Call these functions in the
 * transaction that posts, edits or voids the invoice.
 */

/** Moves the goods of an invoice and books it. Returns the cost of the goods that leave. */
export function applyInvoice(
  ctx: Ctx,
  side: TradeSide,
  invoice: Invoice,
  postingPeriod: PostingPeriod,
): number {
  const lines = linesOf(side, invoice.id)
  const cost = INVOICES[side.name].moveGoods(ctx, invoice, lines)
  bookInvoice(ctx, side, invoice, { cost, postingPeriod })
  return cost
}

/** Writes the journal entry of an invoice and updates the balance of its party. */
export function bookInvoice(
  ctx: Ctx,
  side: TradeSide,
  invoice: Invoice,
  { cost, postingPeriod }: { cost: number; postingPeriod: PostingPeriod },
): void {
  const { companyId } = ctx
  const { id, invoice_number: number, invoice_date: date } = invoice
  writeDocumentEntry(ctx, {
    type: side.invoiceEntry,
    number,
    documentId: id,
    date,
    description: `فاتورة ${side.word} رقم ${number}`,
    lines: INVOICES[side.name].entryLines(companyId, invoice, cost),
    postingPeriod,
  })
  addToPartyBalance(companyId, side, invoice[side.partyId], invoice.total_amount)
}

/** Reverses `bookInvoice`. */
export function unbookInvoice(
  ctx: Ctx,
  side: TradeSide,
  invoice: Invoice,
  { reason, date }: { reason: string; date: string },
): void {
  reverseDocumentEntries(ctx, { type: side.invoiceEntry, documentId: invoice.id }, reason, date)
  addToPartyBalance(ctx.companyId, side, invoice[side.partyId], -invoice.total_amount)
}

/** Texts and reference type for the moves and the entry that undo an invoice. */
export interface Undoing {
  referenceType: string
  notes: string
  reason: string
  /** The day on which the invoice is undone: `cancellationDay` finds it. */
  day: string
  /** Another invoice replaces this one. The caller checks the stock after both are written. */
  isReplaced?: boolean
}

/** What `cancellationDay` needs to know about an invoice. */
export const invoiceToUndo = (
  { invoices }: TradeSide,
  { id, company_id, invoice_date }: Invoice,
): DocumentToUndo => ({
  id,
  date: invoice_date,
  gate: invoices.type,
  isCounted: (until) => isCountedUntil(company_id, id, until),
})

/** Reverses the goods moves and the entry of a posted invoice. The caller changes its status. */
export function undoInvoice(ctx: Ctx, side: TradeSide, invoice: Invoice, undoing: Undoing): void {
  const { referenceType, notes, reason, day, isReplaced } = undoing
  const type = side.name === 'sales' ? 'IN' : 'OUT'
  // Take the position of the original moves within their day, so that counts of that day cover both.
  const placeInDay = isReplaced && day === invoice.invoice_date ? positionsInDay(invoice) : undefined
  const move = { type, referenceType, referenceId: invoice.id, notes, isCheckedLater: isReplaced } as const
  // Purchases don't record lots, so the goods leave from any lot.
  const documentsWithLots = type === 'IN' ? [invoice.id] : []
  addCorrectionHint(() => {
    for (const goods of INVOICES[side.name].prepareGoodsToReturn(ctx, invoice, day))
      moveWithLots(ctx, { ...goods, ...move, inPlaceOf: placeInDay?.(goods.productId) }, documentsWithLots)
  })
  unbookInvoice(ctx, side, invoice, { reason, date: day })
}
