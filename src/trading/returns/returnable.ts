import { sum } from '../../../core/aggregates.ts'
import { isPosted, isVoid } from '../../../core/invoiceStates.ts'
import { round } from '../../../core/numbers.ts'
import { type QuantityLeft, type ReturnAmounts, whyTooEarly } from '../../../core/returns.ts'
import { textOf } from '../../../core/text.ts'
import {
  baseQuantityOf,
  exceedsStoredDecimals,
  MAX_QUANTITY_ROUNDING,
  resolveLineUnit,
} from '../../../core/units.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { Refusal } from '../../http/refusal.ts'
import { isWithAuthority } from '../invoices/einvoicing.ts'
import type { Invoice } from '../invoices/invoices.ts'
import { getInvoice, type InvoiceAnswer, type InvoiceLineAnswer } from '../invoices/reading.ts'
import type { TradeSide } from '../sides.ts'
import { computeReturnEligibilitySummary, type ReturnableInvoice, returnedByLine } from './eligibility.ts'
import {
  availableUnits,
  breakdown,
  comesInPacks,
  type Packing,
  packingOf,
  type ReturnUnit,
} from './packing.ts'
import { pricesOf, type ReturnPrices, termsOf } from './prices.ts'
import { remainingCredit } from './remainingCredit.ts'

/*
 * Determines what is left of each invoice line to return: `eligibility.ts` reads the earlier returns, `prices.ts` sets
 * the price, and `remainingCredit.ts` computes the amount that is left to credit.
 */

/** A line of an invoice with what is left of it to return. */
export interface ReturnableLine extends Packing, ReturnPrices, QuantityLeft {
  id: string
  original_line_id: string
  product_id: string | null
  product_name: string | null
  product_code: string | null
  description: string
  original_quantity: number
  unit: string
  /** Base units in one unit of the line. */
  conversion_factor: number
  original_base_quantity: number
  previously_returned_base_quantity: number
  previously_returned_quantity: number
  remaining_quantity: number
  has_pack_unit: boolean
  available_units: ReturnUnit[]
  remaining_breakdown: string
  /**
   * The amounts credited if everything left is returned at the prices of the invoice. Null if earlier returns used
   * other prices.
   */
  rest: ReturnAmounts | null
  warehouse_id: string | null
}

export interface ReturnableItems {
  /** `is_filed`: the tax authority has the invoice. */
  invoice: ReturnableInvoice & Pick<Invoice, 'paid_amount'> & { is_filed: boolean }
  lines: ReturnableLine[]
}

/** Returns the invoice if goods of it can be returned. Callers can replace the texts of the refusals. */
export function requireInvoice<Found extends Invoice>(
  { word }: TradeSide,
  invoice: Found | undefined,
  missing = `فاتورة ال${word} الأصلية غير موجودة.`,
  whyNot = ({ status }: Invoice) =>
    `لا يمكن إنشاء مردود لفاتورة بحالة (${status}). يمكن الإرجاع من الفواتير المرحلة فقط.`,
): Found {
  if (!invoice) throw new Refusal(missing)
  if (!isPosted(invoice)) throw new Refusal(whyNot(invoice))
  return invoice
}

/** Refuses to return goods before the day of their invoice. */
export function assertNotTooEarly(returnDate: string, { invoice_date }: Invoice): void {
  const fault = whyTooEarly(returnDate, invoice_date)
  if (fault) throw new Refusal(fault)
}

/**
 * An invoice, found by id or number, with what is left of each line to return. `replacedId` is a return about to be
 * replaced, which therefore does not count.
 */
export function getInvoiceReturnableItems(
  companyId: string,
  side: TradeSide,
  idOrNumber: string,
  replacedId?: string,
): ReturnableItems {
  const { word, party, partyId, partyName } = side
  const sent = textOf(idOrNumber)
  // Pages may send a missing value as the text "null" or "undefined".
  if (['', 'null', 'undefined'].includes(sent)) throw new Refusal(`يجب تحديد معرف فاتورة ال${word} الأصلية.`)
  const invoice = requireInvoice(
    side,
    getInvoice(companyId, side, sent),
    `فاتورة ال${word} الأصلية (${sent}) غير مسجلة في المنظومة.`,
    (found) => whyNot(side, found),
  )

  const lines = returnableLines(side, invoice, replacedId)
  const { id, invoice_number, invoice_date, warehouse_id, warehouse_name } = invoice
  const { subtotal, tax_amount, discount_amount, total_amount, paid_amount } = invoice
  return {
    invoice: {
      id,
      invoice_number,
      invoice_date,
      warehouse_id,
      warehouse_name: warehouse_name ?? '',
      subtotal,
      tax_amount,
      discount_amount,
      total_amount,
      paid_amount,
      is_filed: side.name === 'sales' && isWithAuthority(companyId, invoice.id),
      [partyId]: invoice[partyId],
      [partyName]: invoice[partyName],
      [`${party}_code`]: invoice[`${party}_code`] ?? '',
      ...computeReturnEligibilitySummary(
        sum(lines, 'original_base_quantity', 4),
        sum(lines, 'previously_returned_base_quantity', 4),
      ),
    },
    lines,
  }
}

function whyNot({ word }: TradeSide, invoice: Invoice): string {
  const refused = `لا يمكن إنشاء مردود لفاتورة ${word}`
  return isVoid(invoice)
    ? `${refused} ملغاة.`
    : `${refused} مسودة (DRAFT). يجب اعتماد وترحيل الفاتورة أولاً لتسجيل حركتها المخزنية والمالية.`
}

export function returnableLines(
  side: TradeSide,
  invoice: InvoiceAnswer,
  replacedId?: string,
): ReturnableLine[] {
  const returned = returnedByLine(side, invoice.id, replacedId)
  const { decimals } = getCompanyLocalizationConfig(invoice.company_id)
  const priceOf = pricesOf(side, invoice)
  return invoice.lines.map((line) => {
    const packing = packingOfLine(line)
    const unit = line.unit || packing.base_unit
    const { factor } = resolveLineUnit(line, packing)
    const original = baseQuantityOf(line, packing, 4)
    const soFar = returned.get(line.id)
    const returnedQuantity = soFar?.quantity ?? 0
    const remaining = Math.max(0, round(original - returnedQuantity, 4))
    // For packs with an uneven content, the invoice and each return line were rounded, and the next one will be.
    const rounding = exceedsStoredDecimals(packing.pieces_per_pack)
      ? Math.abs(original - line.quantity * factor) + MAX_QUANTITY_ROUNDING * ((soFar?.parts ?? 0) + 2)
      : MAX_QUANTITY_ROUNDING
    const prices = priceOf(line, original, factor)
    return {
      id: line.id,
      original_line_id: line.id,
      product_id: line.product_id,
      product_name: line.product_name,
      product_code: line.product_sku,
      description: line.description || line.product_name || '',
      original_quantity: line.quantity,
      unit,
      conversion_factor: factor,
      original_base_quantity: original,
      previously_returned_base_quantity: returnedQuantity,
      previously_returned_quantity: round(returnedQuantity / factor, 4),
      remaining_base_quantity: remaining,
      remaining_quantity: round(remaining / factor, 4),
      rounding,
      ...packing,
      has_pack_unit: comesInPacks(packing),
      available_units: availableUnits(packing, unit, factor),
      remaining_breakdown: breakdown(remaining, packing, rounding),
      ...prices,
      rest: remainingCredit(original, termsOf(side, prices, factor), soFar, decimals),
      warehouse_id: line.warehouse_id || invoice.warehouse_id,
    }
  })
}

/**
 * The units of an invoice line. The size of its pack is the one invoiced, even if the product has another one by now.
 */
function packingOfLine(line: InvoiceLineAnswer): Packing {
  const { unit, conversion_factor: factor, product_pack_unit: pack_unit } = line
  const product = { unit: line.product_unit, pack_unit, pieces_per_pack: line.product_pieces_per_pack }
  if (!(factor > 1)) return packingOf(product, unit)
  return packingOf({ ...product, pack_unit: unit || pack_unit, pieces_per_pack: factor })
}
