import { numberOrZero } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { generateNextDocNumber } from '../../company/numbering.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { businessDate } from '../../http/dates.ts'
import { broadcast } from '../../http/events.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readField } from '../../http/requestFields.ts'
import { validatePaymentAccount } from '../../ledger/chart/paymentAccounts.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { authorOf } from '../../ledger/journal/audit.ts'
import { goodsAmong } from '../../stock/products/goods.ts'
import { assertActiveWarehouse } from '../../stock/warehouses/warehouses.ts'
import { namedParty } from '../parties.ts'
import { postsAtOnce } from '../requests.ts'
import type { TradeSide } from '../sides.ts'
import { remainderOf } from '../vouchers/settlement.ts'
import { resolveWarehouse } from '../warehouses.ts'
import {
  assertNotArchived,
  insertInvoiceLines,
  readContents,
  sentDiscountPercent,
  sentLines,
} from './contents.ts'
import { numbersLostInRestore } from './einvoicing.ts'
import { findInvoice, type Invoice } from './invoices.ts'
import { type PaymentVoucherFields, payAtOnce, readDraftPayment } from './payment.ts'
import { postDraft } from './posting.ts'
import { getInvoice, type InvoiceAnswer } from './reading.ts'
import { INVOICES } from './sides.ts'

/** Creates an invoice as a draft or posts it at once, including a payment. */
export function createInvoice(
  ctx: Ctx,
  side: TradeSide,
  data: RequestData,
): InvoiceAnswer & PaymentVoucherFields {
  const created = db.transaction(() => writeInvoice(ctx, side, data))
  broadcast(ctx.companyId, { type: `${side.invoices.type}_CREATED` })
  return created
}

function writeInvoice(ctx: Ctx, side: TradeSide, data: RequestData): InvoiceAnswer & PaymentVoucherFields {
  const { companyId } = ctx
  const { table } = side.invoices
  const { header, lines } = readInvoice(ctx, side, data)
  const isPostedAtOnce = postsAtOnce(data)
  if (
    isPostedAtOnce &&
    !header.warehouse_id &&
    goodsAmong(lines.map(({ product_id }) => product_id)).size > 0
  )
    throw new Refusal(`يرجى اختيار ${INVOICES[side.name].texts.warehouse} قبل ترحيل الفاتورة.`)
  if (numberOrZero(data.paid_amount) > 0 && data.account_id)
    validatePaymentAccount(companyId, data.account_id)

  const id = newRowId(side.invoices.idPrefix, table)
  insertRow(table, { id, invoice_number: numberFor(companyId, side, data, header.invoice_date), ...header })
  insertInvoiceLines(side, id, lines)
  const payment = isPostedAtOnce
    ? postAtOnce(ctx, side, findInvoice(companyId, side, id) as Invoice, data)
    : {}
  return { ...(getInvoice(companyId, side, id) as InvoiceAnswer), ...payment }
}

/** Reads a new invoice from a request and fills in defaults. */
function readInvoice(ctx: Ctx, side: TradeSide, data: RequestData) {
  const { companyId } = ctx
  const { party: kind, partyId, partyName } = side
  const date = businessDate(data.invoice_date) ?? ctx.clientLocalDate
  assertOpenFor(ctx, 'TRADE_DRAFT', date)
  const party = namedParty(companyId, side, data[partyId] || data[`${kind}Id`])
  if (sentLines(data).length === 0)
    throw new Refusal(`يجب إضافة بند واحد على الأقل في فاتورة ال${side.word}.`)
  const { amounts, lines } = readContents(companyId, side, data)
  assertNotArchived(lines)
  const warehouse = resolveWarehouse(companyId, readField(data, 'warehouseId'))
  assertActiveWarehouse(warehouse)
  const header = {
    company_id: companyId,
    invoice_date: date,
    due_date: textOf(data.due_date) || null,
    [partyId]: party?.id ?? null,
    [partyName]: party?.name || textOf(data[partyName]) || side.unknownParty,
    warehouse_id: warehouse?.id ?? null,
    ...amounts,
    remaining_amount: remainderOf(amounts, getCompanyLocalizationConfig(companyId).decimals),
    draft_payment: postsAtOnce(data)
      ? null
      : readDraftPayment(companyId, data.draft_payment, amounts.total_amount),
    discount_percent: sentDiscountPercent(data),
    notes: textOf(data.notes),
    created_by: authorOf(ctx),
  }
  return { header, lines }
}

function postAtOnce(ctx: Ctx, side: TradeSide, invoice: Invoice, data: RequestData): PaymentVoucherFields {
  postDraft(ctx, side, invoice)
  return payAtOnce(ctx, side, invoice, {
    amount: numberOrZero(data.paid_amount),
    method: data.payment_method,
    accountId: data.account_id,
    date: invoice.invoice_date,
    reference: data.payment_reference,
    notes: data.payment_notes || INVOICES[side.name].texts.paidAtCreation(invoice.invoice_number),
  })
}

/**
 * The number in the request, or the next free one of the year. Numbers must be unique, because pages and entries refer
 * to invoices by number.
 */
export function numberFor(companyId: string, side: TradeSide, data: RequestData, date: string): string {
  const { table } = side.invoices
  const sent = textOf(data.invoice_number)
  if (!sent) {
    const prefix = getCompanyLocalizationConfig(companyId)[INVOICES[side.name].numberPrefix]
    const blocked = side.name === 'sales' ? numbersLostInRestore(companyId) : []
    const series = [table, 'invoice_number', prefix, date.slice(0, 4)] as const
    return generateNextDocNumber(companyId, ...series, undefined, blocked)
  }
  if (db.get(`SELECT 1 FROM ${table} WHERE company_id = ? AND invoice_number = ?`, companyId, sent))
    throw new Refusal(`رقم الفاتورة (${sent}) مستخدم بالفعل في فاتورة ${side.word} أخرى.`)
  return sent
}
