import { isPosted, isVoid } from '../../../core/invoiceStates.ts'
import { numberOrZero } from '../../../core/numbers.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readField } from '../../http/requestFields.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { hintOfEarlierReceipt } from '../../stock/documents/missingInvoices.ts'
import { assertActiveWarehouse } from '../../stock/warehouses/warehouses.ts'
import { SIDES, type TradeSide } from '../sides.ts'
import { namedWarehouse, resolveWarehouse } from '../warehouses.ts'
import { assertNotArchived } from './contents.ts'
import { applyInvoice } from './effects.ts'
import { goodsOf } from './goods.ts'
import { findInvoice, type Invoice, linesOf } from './invoices.ts'
import { type PaymentVoucherFields, payAtOnce, storedDraftPayment } from './payment.ts'
import { getInvoice, type InvoiceAnswer } from './reading.ts'
import { INVOICES } from './sides.ts'

/** Posts a draft and records its payment, if there is one. */
export function postInvoice(
  ctx: Ctx,
  side: TradeSide,
  idOrNumber: string,
  data: RequestData = {},
): InvoiceAnswer & PaymentVoucherFields {
  const { companyId } = ctx
  const { texts } = INVOICES[side.name]
  const invoice = findInvoice(companyId, side, idOrNumber)
  if (!invoice) throw new Refusal(texts.missing)
  if (isPosted(invoice)) throw new Refusal(texts.posted)
  if (isVoid(invoice)) throw new Refusal('لا يمكن ترحيل فاتورة ملغاة.')
  const warehouse = namedWarehouse(companyId, readField(data, 'warehouseId') || invoice.warehouse_id)
  assertActiveWarehouse(warehouse)
  assertNotArchived(linesOf(side, invoice.id))

  const isPaidNow = numberOrZero(data.paid_amount || data.amount) > 0
  const kept = isPaidNow ? null : storedDraftPayment(invoice)

  const paid = db.transaction(() => {
    postDraft(ctx, side, { ...invoice, warehouse_id: warehouse?.id ?? null })
    return payAtOnce(ctx, side, invoice, {
      amount: kept?.amount ?? numberOrZero(data.paid_amount || data.amount),
      method: kept?.payment_method ?? data.payment_method,
      accountId: kept?.account_id ?? data.account_id,
      date: kept ? invoice.invoice_date : data.date || ctx.clientLocalDate,
      reference: kept?.reference ?? data.reference,
      notes: data.notes || texts.paidAtPosting(invoice.invoice_number),
    })
  })
  return { ...(getInvoice(companyId, side, invoice.id) as InvoiceAnswer), ...paid }
}

/** Posts a draft. Call it in a transaction together with creating or paying the invoice. */
export function postDraft(ctx: Ctx, side: TradeSide, draft: Invoice): void {
  const { companyId } = ctx
  const { texts } = INVOICES[side.name]
  const { id, invoice_number, total_amount: total, freight_amount = 0, customs_amount = 0 } = draft
  const date = draft.invoice_date || ctx.clientLocalDate
  const postingPeriod = assertOpenFor(ctx, side.invoices.type, date)
  const warehouseId = draft.warehouse_id ?? resolveWarehouse(companyId)?.id
  if (!warehouseId && goodsOf(linesOf(side, id)).length > 0)
    throw new Refusal(`يرجى تحديد ${texts.warehouse} قبل ترحيل الفاتورة.`)

  db.run(
    `UPDATE ${side.invoices.table} SET status = 'POSTED', draft_payment = NULL, warehouse_id = ?, posted_at = datetime('now'),
       updated_at = datetime('now') WHERE id = ?`,
    warehouseId,
    id,
  )
  const invoice = { ...draft, invoice_date: date, warehouse_id: warehouseId ?? null }
  const totalCost = applyInvoice(ctx, side, invoice, postingPeriod)
  if (side.name === 'purchases') addReceiptHint(ctx, id)
  const { module, invoices } = side
  auditBy(ctx, {
    action: `POST_${invoices.type}`,
    module,
    entityType: invoices.entity,
    entityId: id,
    newValues: {
      invoice_number,
      total,
      ...(side.name === 'sales' ? { totalCost } : { landedTotal: freight_amount + customs_amount }),
      warehouseId,
    },
  })
}

function addReceiptHint(ctx: Ctx, invoiceId: string): void {
  const productIds = goodsOf(linesOf(SIDES.purchases, invoiceId)).map(({ product_id }) => product_id)
  const hint = hintOfEarlierReceipt(ctx.companyId, productIds)
  if (hint) ctx.hints.add(hint)
}
