import { sum } from '../../../core/aggregates.ts'
import { FILE_CREDIT_NOTE_YOURSELF } from '../../../core/einvoicing.ts'
import { keptDiscount, tolerances } from '../../../core/invoice.ts'
import { isPosted, isVoid } from '../../../core/invoiceStates.ts'
import { readNumber, round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { unitOfLine } from '../../../core/units.ts'
import { requireApproval } from '../../access/approval.ts'
import { assertHasAnyKey } from '../../access/rights.ts'
import { auditChange, changesBetween } from '../../audit/changes.ts'
import { auditBy } from '../../audit/recorder.ts'
import { bookDecimals, getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { businessDate } from '../../http/dates.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readField } from '../../http/requestFields.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { assertActiveWarehouse } from '../../stock/warehouses/warehouses.ts'
import { namedParty, type TradingParty } from '../parties.ts'
import type { TradeSide } from '../sides.ts'
import { balanceAndStatus } from '../vouchers/settlement.ts'
import { namedWarehouse, resolveWarehouse } from '../warehouses.ts'
import {
  assertNotArchived,
  type ComputedLine,
  insertInvoiceLines,
  readContents,
  sentDiscountPercent,
  sentLines,
  sentQuantity,
} from './contents.ts'
import { correctBooks } from './correction.ts'
import { assertSurelyNotFiled, isWithAuthority } from './einvoicing.ts'
import { findInvoice, hasReturns, type Invoice, type InvoiceLine, linesOf } from './invoices.ts'
import { readDraftPayment } from './payment.ts'
import { getInvoice, type InvoiceAnswer, type InvoiceLineAnswer, namedLines } from './reading.ts'
import { hasSameBookedValues, replacePurchase } from './replacement.ts'

/**
 * Changes an invoice and updates stock and ledger if it is posted. A posted purchase whose booked values change is
 * replaced by a new invoice, which is then returned.
 */
export function updateInvoice(
  ctx: Ctx,
  side: TradeSide,
  idOrNumber: string,
  data: RequestData,
): InvoiceAnswer {
  const edited = db.transaction(() => changeInvoice(ctx, side, idOrNumber, data))
  ctx.setWrittenDay(edited.invoice_date)
  return edited
}

function changeInvoice(ctx: Ctx, side: TradeSide, idOrNumber: string, data: RequestData): InvoiceAnswer {
  const { companyId } = ctx
  const { module, word, invoices } = side
  const stored = findInvoice(companyId, side, idOrNumber)
  if (!stored) throw new Refusal(`فاتورة ال${word} غير موجودة.`)
  const { id } = stored
  const action = `UPDATE_${invoices.type}`
  requireApproval(ctx, { action, entityType: invoices.entity, entityId: id })
  assertEditable(side, stored)
  if (sentLines(data).length === 0) throw new Refusal('يجب أن تحتوي الفاتورة على بند واحد على الأقل.')

  const { lines, ...changes } = readChanges(ctx, side, stored, data)
  const edited = { ...stored, ...changes }
  const before = linesOf(side, id)
  const isSale = side.name === 'sales'
  const change = { action, module, entityType: invoices.entity }
  if (!isSale && isPosted(stored) && !hasSameBookedValues({ stored, edited, before, lines })) {
    // Replacing a posted purchase cancels it and posts another one, so it needs both rights.
    for (const act of ['cancel', 'post'] as const) assertHasAnyKey(ctx, [`${side.permission}.${act}`])
    const replacementId = replacePurchase(ctx, side, {
      stored,
      edited,
      lines,
      chosenDay: data.cancellation_date,
    })
    const changed = changesBetween(
      { ...stored, ...lineTexts(side, id) },
      { ...edited, ...lineTexts(side, replacementId) },
    )
    auditBy(ctx, { ...change, entityId: replacementId, ...changed })
    return getInvoice(companyId, side, replacementId) as InvoiceAnswer
  }
  auditChange(ctx, { ...change, entityId: id, readRelated: () => lineTexts(side, id) }, () => {
    updateRow(invoices.table, id, changes)
    db.run(`DELETE FROM ${invoices.lines} WHERE invoice_id = ?`, id)
    insertInvoiceLines(side, id, lines)
    if (isSale && isPosted(stored)) correctBooks(ctx, side, { stored, edited, before })
  })
  return getInvoice(companyId, side, id) as InvoiceAnswer
}

const lineTexts = (side: TradeSide, id: string) => ({ items: namedLines(side, id).map(lineText) })

/** A line with everything that users enter in it, so that the audit trail shows each change. */
function lineText(line: InvoiceLineAnswer): string {
  const { product_sku, product_name, description, quantity, discount_amount, tax_rate, total_amount } = line
  const name = new Set([product_sku, product_name, description].filter(Boolean))
  const discount = discount_amount > 0 ? ` - خصم ${discount_amount}` : ''
  const price = `${quantity} ${unitOfLine(line)} × ${line.unit_price ?? line.unit_cost}${discount}`
  return `${[...name].join(' - ')}: ${price} = ${total_amount} (ضريبة ${tax_rate}%)`
}

function assertEditable(side: TradeSide, invoice: Invoice): void {
  if (isVoid(invoice)) throw new Refusal('لا يمكن تعديل فاتورة ملغاة.')
  if (isWithAuthority(invoice.company_id, invoice.id)) {
    throw new Refusal(
      `لا يمكن تعديل هذه الفاتورة مباشرة نظراً لتقديمها واعتمادها في منظومة الفاتورة الإلكترونية لمصلحة الضرائب المصرية (ETA). طبقاً للقوانين واللوائح الضريبية، يجب إصدار إشعار دائن (Credit Note) أو إشعار مدين (Debit Note) لتسوية الفروقات. ${FILE_CREDIT_NOTE_YOURSELF}`,
    )
  }
  assertSurelyNotFiled(side, invoice)
  if (hasReturns(side, invoice, 'DRAFT', 'POSTED'))
    throw new Refusal(`لا يمكن تعديل الفاتورة لوجود مردود ${side.word} عليها. يرجى إلغاء المردود أولاً.`)
}

/** The edited invoice. Fields missing from the request keep their value, except the due date. */
function readChanges(ctx: Ctx, side: TradeSide, stored: Invoice, data: RequestData) {
  const { companyId } = ctx
  const { partyId, partyName } = side
  const date = businessDate(data.invoice_date) ?? stored.invoice_date
  for (const day of [stored.invoice_date, date]) assertOpenFor(ctx, 'TRADE_DRAFT', day)

  const party = namedParty(companyId, side, partyId in data ? data[partyId] : stored[partyId])
  const storedLines = linesOf(side, stored.id)
  const decimals = bookDecimals(companyId)
  const byId = new Map<unknown, InvoiceLine>(storedLines.map((line) => [line.id, line]))
  const items = sentLines(data).map((line) => {
    const before = byId.get(line.id)
    return before ? withStoredDiscount(side, before, withStoredGoods(before, line), decimals) : line
  })
  const contents = { ...withStoredAmounts(data, stored, storedLines), items }
  const { amounts, lines } = readContents(companyId, side, contents)
  assertNotArchived(lines, storedLines)
  const warehouse_id = warehouseOf(stored, data)
  // Choosing a warehouse for the invoice applies to all its lines.
  const known = warehouse_id === stored.warehouse_id ? storedLines : storedLines.map(withoutWarehouse)
  return {
    invoice_date: date,
    due_date: textOf(data.due_date) || null,
    [partyId]: party?.id ?? null,
    [partyName]: party?.name || nameWithoutParty(side, stored, textOf(data[partyName])),
    warehouse_id,
    ...amounts,
    ...paymentOf(side, stored, party?.id, amounts.total_amount),
    draft_payment:
      data.draft_payment === undefined || isPosted(stored)
        ? stored.draft_payment
        : readDraftPayment(companyId, data.draft_payment, amounts.total_amount),
    discount_percent: sentDiscountPercent(contents),
    notes: data.notes === undefined ? stored.notes : textOf(data.notes),
    lines: keepIdentity(side, known, items, lines),
  }
}

/**
 * The name on an invoice without a party. If the party was removed and its name is sent back unchanged, the default
 * name is used instead.
 */
function nameWithoutParty(side: TradeSide, stored: Invoice, sentName: string): string | null | undefined {
  const { parties, partyId, partyName, unknownParty } = side
  if (!stored[partyId]) return sentName || stored[partyName]
  const removedParty = findOwned<TradingParty>(parties, stored.company_id, stored[partyId])
  return [stored[partyName], removedParty?.name].includes(sentName) ? unknownParty : sentName || unknownParty
}

/** A draft may have no warehouse. A posted invoice needs one, so that its goods can be returned there. */
function warehouseOf(stored: Invoice, data: RequestData): string | null {
  const named = readField(data, 'warehouseId')
  if (named === undefined) return stored.warehouse_id
  const find = isPosted(stored) ? resolveWarehouse : namedWarehouse
  const warehouse = find(stored.company_id, named)
  if (warehouse?.id !== stored.warehouse_id) assertActiveWarehouse(warehouse)
  return warehouse?.id ?? null
}

/** Keeps freight, customs, the invoice's own discount and the tax setting if the request does not contain them. */
function withStoredAmounts(data: RequestData, stored: Invoice, lines: readonly InvoiceLine[]): RequestData {
  const { freight_amount, customs_amount } = stored
  // The stored `discount_amount` includes the discounts of the lines. If the same figure is sent back, the invoice's
  // own discount stays as it was.
  const discount_amount = stored.discount_amount - sum(lines, 'discount_amount', 4)
  const isSentBack = !data.discount_type && readNumber(data.discount_amount) === stored.discount_amount
  const isDiscountSent = ['discount_type', 'discount_rate', 'discount_amount'].some((name) => name in data)
  const percent = isDiscountSent ? 0 : stored.discount_percent
  const kept = {
    freight_amount,
    customs_amount,
    tax_inclusive: Boolean(stored.prices_contain_tax),
    discount_type: percent ? 'PERCENT' : undefined,
    discount_rate: percent || undefined,
    discount_amount: data.discount_type === 'PERCENT' ? undefined : discount_amount,
  }
  const amounts = Object.entries(kept).map(([name, before]) => [name, name in data ? data[name] : before])
  return { ...Object.fromEntries(amounts), ...(isSentBack ? { discount_amount } : {}) }
}

/**
 * The amounts paid and remaining for the new total. An invoice with payments cannot change its party, nor fall below
 * the amount paid.
 */
function paymentOf(side: TradeSide, stored: Invoice, partyId: string | undefined, total: number) {
  const { paid_amount: paid, company_id } = stored
  const { decimals, currency } = getCompanyLocalizationConfig(company_id)
  const { zero } = tolerances(decimals)
  if (paid > zero && (partyId ?? null) !== (stored[side.partyId] ?? null)) {
    throw new Refusal(
      'لا يمكن تغيير طرف الفاتورة بعد تسجيل سداد عليها. يرجى إلغاء سندات السداد المرتبطة بها أولاً.',
    )
  }
  if (paid > zero && round(paid - total, decimals) > zero) {
    throw new Refusal(
      `لا يمكن تقليل إجمالي الفاتورة (${total} ${currency}) ليكون أقل من إجمالي المبالغ المسددة بالفعل (${paid} ${currency}). يرجى إلغاء أو تعديل سندات ${side.name === 'sales' ? 'القبض' : 'الصرف'} أولاً. يُعدّل السند بإلغائه وتسجيل سند جديد.`,
    )
  }
  return balanceAndStatus(side, { ...stored, total_amount: total })
}

const withoutWarehouse = (line: InvoiceLine): InvoiceLine => ({ ...line, warehouse_id: null })

/** Keeps product and unit of a stored line if the request does not contain them. */
function withStoredGoods(known: InvoiceLine, line: RequestData): RequestData {
  const { product_id, unit, conversion_factor } = known
  const sentLine = keepBaseQuantity(known, line)
  return readField(line, 'productId') === undefined
    ? { product_id, unit, conversion_factor, ...sentLine }
    : sentLine
}

/**
 * Keeps the stored base quantity if product, quantity and unit are unchanged. If they have changed but the old base
 * quantity is sent back, it is computed again.
 */
function keepBaseQuantity(known: InvoiceLine, line: RequestData): RequestData {
  const { product_id, quantity, conversion_factor, base_quantity } = known
  const { conversion_factor: factor = conversion_factor } = line
  const isSame =
    (readField(line, 'productId') ?? product_id) === product_id &&
    sentQuantity(line) === quantity &&
    readNumber(factor) === conversion_factor
  if (isSame) return { base_quantity, ...line }
  return readNumber(line.base_quantity) === base_quantity ? { ...line, base_quantity: undefined } : line
}

/** Keeps the stored discount of a line if it is sent back unchanged. */
function withStoredDiscount(
  { priceColumn }: TradeSide,
  known: InvoiceLine,
  line: RequestData,
  decimals: number,
): RequestData {
  const { discount_type: type, discount_amount: amount = known.discount_amount } = line
  if (type || amount !== known.discount_amount) return line
  const { quantity, discount_rate: discountRate, discount_amount: discountAmount } = known
  const sent = { quantity: line.quantity, unitRate: line[priceColumn], discountRate: line.discount_rate }
  const before = { quantity, unitRate: known[priceColumn], discountRate, discountAmount }
  const kept = keptDiscount(sent, before, decimals)
  return kept ? { ...line, discount_type: kept.discountType, discount_amount: kept.discountAmount } : line
}

/**
 * Gives the new lines the ids and warehouses of the stored ones. Lines without an id are matched by their contents. Ids
 * of other invoices, and repeated ones, are ignored.
 */
function keepIdentity(
  { priceColumn }: TradeSide,
  stored: readonly InvoiceLine[],
  sent: readonly RequestData[],
  lines: readonly ComputedLine[],
): ComputedLine[] {
  const free = new Map<unknown, InvoiceLine>(stored.map((line) => [line.id, line]))
  const take = (id: unknown) => {
    const line = free.get(id)
    free.delete(id)
    return line
  }
  const matchedById = sent.map(({ id }) => take(id))
  const comparedColumns = ['product_id', 'base_quantity', priceColumn, 'total_amount'] as const
  const contentsOf = (line: ComputedLine | InvoiceLine) =>
    JSON.stringify(comparedColumns.map((column) => line[column]))
  const same = Map.groupBy(free.values(), contentsOf)
  return lines.map((line, position) => {
    const known = matchedById[position] ?? same.get(contentsOf(line))?.shift()
    return known ? { ...line, id: known.id, warehouse_id: known.warehouse_id } : line
  })
}
