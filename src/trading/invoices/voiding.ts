import { FILE_CREDIT_NOTE_YOURSELF } from '../../../core/einvoicing.ts'
import { isPosted, isVoid } from '../../../core/invoiceStates.ts'
import { textOf } from '../../../core/text.ts'
import { requireApproval } from '../../access/approval.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { cancellationDay } from '../../ledger/fiscal/cancellationDay.ts'
import type { TradeSide } from '../sides.ts'
import { assertNothingMissing } from '../warehouses.ts'
import { invoiceToUndo, undoInvoice } from './effects.ts'
import { assertSurelyNotFiled, isWithAuthority } from './einvoicing.ts'
import { goodsOf } from './goods.ts'
import { findInvoice, hasReturns, type Invoice, linesOf } from './invoices.ts'
import { voidPayments } from './payment.ts'
import { getInvoice, type InvoiceAnswer } from './reading.ts'
import { INVOICES } from './sides.ts'

/** The days are set if the user has chosen them. */
interface VoidingOptions {
  date?: unknown
  voidsPayment?: boolean
  paymentVoidDate?: unknown
}

/**
 * Voids an invoice and reverses everything it has booked. Payments stay as a credit of the party, unless
 * `voidsPayment` also voids the one made together with the invoice.
 */
export function voidInvoice(
  ctx: Ctx,
  side: TradeSide,
  idOrNumber: string,
  givenReason: unknown,
  { date, voidsPayment = false, paymentVoidDate }: VoidingOptions = {},
): InvoiceAnswer {
  const { companyId } = ctx
  const { module, word, invoices } = side
  const { texts } = INVOICES[side.name]
  const action = `VOID_${invoices.type}`
  requireApproval(ctx, { action, entityType: invoices.entity, entityId: idOrNumber })
  const invoice = findInvoice(companyId, side, idOrNumber)
  if (!invoice) throw new Refusal(`فاتورة ال${word} غير موجودة.`)
  if (isVoid(invoice)) throw new Refusal(`فاتورة ال${word} ملغاة بالفعل.`)
  if (isWithAuthority(companyId, invoice.id))
    throw new Refusal(
      `لا يمكن إلغاء الفاتورة لأنها مقدمة لمصلحة الضرائب المصرية (ETA). ألغها لدى المصلحة أولاً من نافذة «الضرائب»، أو سجّل مردود مبيعات لتسويتها. ${FILE_CREDIT_NOTE_YOURSELF}`,
    )
  assertSurelyNotFiled(side, invoice)
  if (hasReturns(side, invoice, 'POSTED'))
    throw new Refusal(`لا يمكن إلغاء الفاتورة لوجود مردود ${word} مرحل عليها. يرجى إلغاء المردود أولاً.`)

  const { id, invoice_number: number } = invoice
  const reason = textOf(givenReason) || `إلغاء فاتورة ${word} معتمد`
  db.transaction(() => {
    voidPayments(ctx, side, invoice, { reason, isWanted: voidsPayment, date: paymentVoidDate })
    if (isPosted(invoice))
      undoInvoice(ctx, side, invoice, {
        referenceType: `${invoices.type}_CANCEL`,
        notes: `${texts.goodsVoided(number)} — ${reason}`,
        reason: texts.entryVoided(number),
        day: cancellationDay(ctx, { ...invoiceToUndo(side, invoice), chosenDay: date }),
      })
    db.run(
      `UPDATE ${invoices.table} SET status = 'VOID', notes = COALESCE(notes, '') || ?, updated_at = datetime('now')
       WHERE id = ?`,
      ` [تم الإلغاء: ${reason}]`,
      id,
    )
    if (side.name === 'purchases' && isPosted(invoice)) assertGoodsStillInStock(companyId, side, invoice)
    auditBy(ctx, { action, module, entityType: invoices.entity, entityId: id })
  })
  return getInvoice(companyId, side, id) as InvoiceAnswer
}

function assertGoodsStillInStock(companyId: string, side: TradeSide, invoice: Invoice): void {
  for (const { product_id, warehouse_id } of goodsOf(linesOf(side, invoice.id)))
    assertNothingMissing(companyId, invoice.id, {
      productId: product_id,
      warehouseId: warehouse_id || invoice.warehouse_id,
    })
}
