import type { Ctx } from '../../http/context.ts'
import type { PostingPlace } from '../../ledger/fiscal/postingGate.ts'
import { undoingDayOf } from '../../ledger/fiscal/undoingDay.ts'
import { moveWithLots } from '../../stock/lots/shares.ts'
import { reverseDocumentEntries, writeDocumentEntry } from '../entries.ts'
import { movePartyBalance } from '../parties.ts'
import type { TradeSide } from '../sides.ts'
import { isCountedUntil, takeBack } from '../warehouses.ts'
import { type Invoice, linesOf } from './invoices.ts'
import { placesInDay } from './portions.ts'
import { INVOICES } from './sides.ts'

/*
 * What an invoice does to the stock, the ledger and the balance of its party: all of it or nothing, in the transaction
 * of whoever posts, edits or voids it.
 */

/** Puts an invoice into the books. Gives what the goods that leave have cost. */
export function applyInvoice(ctx: Ctx, side: TradeSide, invoice: Invoice, place: PostingPlace): number {
  const lines = linesOf(side, invoice.id)
  const cost = INVOICES[side.name].moveGoods(ctx, invoice, lines)
  bookInvoice(ctx, side, invoice, { cost, place })
  return cost
}

/** Writes the entry of an invoice as it stands now, and moves the balance of its party. */
export function bookInvoice(
  ctx: Ctx,
  side: TradeSide,
  invoice: Invoice,
  { cost, place }: { cost: number; place: PostingPlace },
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
    place,
  })
  movePartyBalance(companyId, side, invoice[side.partyId], invoice.total_amount)
}

/** Takes back what `bookInvoice` has done. */
export function unbookInvoice(
  ctx: Ctx,
  side: TradeSide,
  invoice: Invoice,
  { reason, date }: { reason: string; date: string },
): void {
  reverseDocumentEntries(ctx, { type: side.invoiceEntry, documentId: invoice.id }, reason, date)
  movePartyBalance(ctx.companyId, side, invoice[side.partyId], -invoice.total_amount)
}

/** How the moves that bring the goods back refer to their invoice, and what they and the reversal say. */
export interface Undoing {
  reference: string
  notes: string
  reason: string
  /** Whether other goods take the place of these, and it is seen after that whether there are enough. */
  isJudgedLater?: boolean
  /** The day of the invoice that takes its place. */
  replacedOn?: string
}

/** Takes a posted invoice out of the books again. It must still count as posted, since its goods are still moved. */
export function undoInvoice(ctx: Ctx, side: TradeSide, invoice: Invoice, undoing: Undoing): void {
  const { reference: referenceType, reason, replacedOn, ...said } = undoing
  const isCounted = (until: string) => isCountedUntil(ctx.companyId, invoice.id, until)
  const undone = { id: invoice.id, date: invoice.invoice_date, replacedOn, isCounted }
  const day = undoingDayOf(ctx, undone, side.invoices.type)
  const type = side.name === 'sales' ? 'IN' : 'OUT'
  // As early in its day as they had moved: what was counted on it has known them.
  const placeInDay = replacedOn && day === invoice.invoice_date ? placesInDay(invoice) : undefined
  const move = { ...said, type, referenceType, referenceId: invoice.id } as const
  // Nobody says which lots a purchase has brought: taken back, it leaves like any other goods.
  const lotsOf = type === 'IN' ? [invoice.id] : []
  takeBack(() => {
    for (const goods of INVOICES[side.name].goodsBack(ctx, invoice, day))
      moveWithLots(ctx, { ...goods, ...move, inPlaceOf: placeInDay?.(goods.productId) }, lotsOf)
  })
  unbookInvoice(ctx, side, invoice, { reason, date: day })
}
