import { auditBy } from '../../audit/recorder.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { cancellationDay } from '../../ledger/fiscal/cancellationDay.ts'
import { resolveFiscalYearIdForDate } from '../../ledger/fiscal/context.ts'
import { authorOf } from '../../ledger/journal/audit.ts'
import { beginReplacement } from '../../stock/countedGoods.ts'
import { availableStock } from '../../stock/reading.ts'
import type { TradeSide } from '../sides.ts'
import { movePayments } from '../vouchers/allocations.ts'
import { assertNothingMissing } from '../warehouses.ts'
import { type ComputedLine, insertInvoiceLines } from './contents.ts'
import { numberFor } from './creation.ts'
import { invoiceToUndo, undoInvoice } from './effects.ts'
import { goodsOf } from './goods.ts'
import { findInvoice, type Invoice, type InvoiceLine, linesOf } from './invoices.ts'
import { positionsInDay } from './portions.ts'
import { postDraft } from './posting.ts'
import { INVOICES } from './sides.ts'

/** Columns that affect stock or ledger. If only other columns have changed, the purchase is updated in place. */
const BOOKED = [
  'invoice_date',
  'warehouse_id',
  'supplier_id',
  'total_amount',
  'discount_amount',
  'tax_amount',
  'freight_amount',
  'customs_amount',
] as const
const BOOKED_OF_LINE = [
  'product_id',
  'base_quantity',
  'unit',
  'unit_cost',
  'discount_amount',
  'tax_amount',
  'warehouse_id',
] as const

/** A posted purchase before and after its edit. */
interface Replacement {
  stored: Invoice
  edited: Invoice
  before: readonly InvoiceLine[]
  lines: readonly ComputedLine[]
}

/** `chosenDay` is explained in `DocumentToUndo`. */
interface ReplacementOptions extends Omit<Replacement, 'before'> {
  chosenDay: unknown
}

export function hasSameBookedValues({ stored, edited, before, lines }: Replacement): boolean {
  const bookedValues = (all: readonly (InvoiceLine | ComputedLine)[]) =>
    JSON.stringify(all.map((line) => BOOKED_OF_LINE.map((column) => line[column] ?? null)))
  return (
    BOOKED.every((column) => stored[column] === edited[column]) &&
    bookedValues(before) === bookedValues(lines)
  )
}

/**
 * Replaces a posted purchase by a new invoice, which takes over its payments, and returns the new id. Goods of the old
 * purchase may already be sold, so the stock is checked only after both are written.
 */
export function replacePurchase(
  ctx: Ctx,
  side: TradeSide,
  { stored, edited, lines, chosenDay }: ReplacementOptions,
): string {
  const { companyId } = ctx
  const { table, idPrefix } = side.invoices
  const id = newRowId(idPrefix, table)
  const {
    created_at,
    updated_at,
    posted_at,
    placeInDay: _,
    paid_amount,
    remaining_amount,
    status,
    ...contents
  } = edited
  const undone = { ...invoiceToUndo(side, stored), replacedOn: edited.invoice_date, chosenDay }
  const day = cancellationDay(ctx, undone)
  const fiscalYearId = resolveFiscalYearIdForDate(companyId, day)
  const replaced = goodsOf(linesOf(side, stored.id)).map(({ product_id: productId, warehouse_id }) => {
    const goods = { productId, warehouseId: warehouse_id || stored.warehouse_id }
    return { ...goods, stockBefore: availableStock(companyId, { ...goods, fiscalYearId }) }
  })
  db.transaction(() => {
    beginReplacement()
    const invoice_number = numberFor(companyId, side, {}, edited.invoice_date)
    const reason = `تصحيح، وحلت محلها الفاتورة ${invoice_number}`
    voidReplaced(ctx, side, stored, { reason, day })
    insertRow(table, { ...contents, id, invoice_number, status: 'DRAFT', created_by: authorOf(ctx) })
    insertInvoiceLines(
      side,
      id,
      lines.map((line) => ({ ...line, id: undefined })),
    )
    const placeInDay = edited.invoice_date === stored.invoice_date ? positionsInDay(stored) : undefined
    postDraft(ctx, side, { ...(findInvoice(companyId, side, id) as Invoice), placeInDay })
    movePayments(stored.id, id)
    updateRow(table, id, { paid_amount, remaining_amount, status })
    for (const goods of replaced) assertNothingMissing(companyId, stored.id, goods)
  })
  return id
}

function voidReplaced(
  ctx: Ctx,
  side: TradeSide,
  invoice: Invoice,
  { reason, day }: { reason: string; day: string },
): void {
  const { module, invoices } = side
  const { id, invoice_number: number, notes, total_amount: remaining_amount } = invoice
  const { texts } = INVOICES[side.name]
  undoInvoice(ctx, side, invoice, {
    referenceType: `${invoices.type}_CANCEL`,
    notes: `${texts.goodsVoided(number)} — ${reason}`,
    reason: texts.entryVoided(number),
    day,
    isReplaced: true,
  })
  updateRow(invoices.table, id, {
    status: 'VOID',
    paid_amount: 0,
    remaining_amount,
    notes: `${notes ?? ''} [تم الإلغاء: ${reason}]`,
  })
  auditBy(ctx, { action: `VOID_${invoices.type}`, module, entityType: invoices.entity, entityId: id })
}
