/** Computes the amounts of invoices. The server and the forms both use these functions. */
import { sum } from './aggregates.ts'
import { allocate } from './allocation.ts'
import { decimalPlaces, positiveOrZero, ratio, readNumber, round } from './numbers.ts'
import { textOf } from './text.ts'

export { allocate } from './allocation.ts'

/** In per cent, for companies that have set none. */
export const DEFAULT_TAX_RATE = 14

/** The company's tax rate in per cent. A rate of 0 is valid. */
export function companyTaxRate(setting: unknown): number {
  const rate = textOf(setting) ? readNumber(setting) : Number.NaN
  return rate >= 0 ? rate : DEFAULT_TAX_RATE
}

export interface Terms {
  decimals?: unknown
  taxInclusive?: unknown
}

/** A line as typed or sent. Values that are negative or no number count as 0. */
export interface LineInput {
  /** 1 if missing. */
  quantity?: unknown
  /** The price of a unit sold, or the cost of a unit bought. */
  unitRate?: unknown
  /** "PERCENT" or "FIXED". Without a type, a rate takes precedence over an amount. */
  discountType?: unknown
  discountRate?: unknown
  discountAmount?: unknown
  taxRate?: unknown
}

export interface InvoiceInput<Line = LineInput> extends Terms {
  lines?: readonly Line[]
  /** "FIXED" if missing. */
  invoiceDiscountType?: unknown
  invoiceDiscountRate?: unknown
  /** An amount. For a "PERCENT" discount without `invoiceDiscountRate`, the percentage. */
  invoiceDiscount?: unknown
  /** For lines without a tax rate. */
  defaultTaxRate?: unknown
  freightAmount?: unknown
  customsAmount?: unknown
  paidAmount?: unknown
}

export type InvoiceAmounts = ReturnType<typeof computeInvoice>

/**
 * Computes the amounts of a sales or purchase invoice. Every amount is rounded as soon as it is computed, and
 * totals are sums of rounded lines, so that the printed invoice adds up. If prices contain the tax, so does
 * `subtotal`.
 */
export function computeInvoice(invoice: InvoiceInput) {
  const decimals = decimalPlaces(invoice.decimals)
  const lines = linesAfterDiscount(invoice, decimals)
  const total = (amount: keyof (typeof lines)[number]) => sum(lines, amount, decimals)
  const charge = (amount: unknown) => round(positiveOrZero(amount), decimals)

  const netTaxableAmount = total('taxableAmount')
  const taxAmount = total('taxAmount')
  const freightAmount = charge(invoice.freightAmount)
  const customsAmount = charge(invoice.customsAmount)
  const landedCharges = round(freightAmount + customsAmount, decimals)
  const totalAmount = round(total('totalAmount') + landedCharges, decimals)
  return {
    lines,
    grossSubtotal: total('grossAmount'),
    lineDiscounts: total('discountAmount'),
    invoiceDiscount: total('allocatedDiscount'),
    totalDiscounts: total('totalDiscount'),
    netTaxableAmount,
    subtotal: netTaxableAmount,
    /** The average over all lines, in per cent. */
    taxRate: ratio(taxAmount, netTaxableAmount),
    taxAmount,
    freightAmount,
    customsAmount,
    landedCharges,
    totalAmount,
    ...paymentOf(totalAmount, charge(invoice.paidAmount), decimals),
    decimals,
  }
}

/** Stored totals of an invoice and of its lines. */
export interface DiscountedInvoice {
  /** The taxable amount, after all discounts. */
  subtotal: number
  discount: number
  lineDiscounts: number
  lineTaxes: number
}

/**
 * Splits the discount on a whole invoice into the part that reduced the sale and the part that reduced its
 * tax.
 */
export function discountShare(invoice: DiscountedInvoice, decimals = 2): { base: number; tax: number } {
  const { subtotal, discount, lineDiscounts, lineTaxes } = invoice
  const ofInvoice = round(discount - lineDiscounts, decimals)
  if (ofInvoice <= 0 || subtotal <= 0 || lineTaxes <= 0) return { base: 0, tax: 0 }
  const base = round(ofInvoice / (1 + lineTaxes / subtotal), decimals)
  return { base, tax: round(ofInvoice - base, decimals) }
}

/** Computes a line before its share of the invoice discount. */
export function computeLine(line: LineInput & Terms) {
  const decimals = decimalPlaces(line.decimals)
  const quantity = positiveOrZero(line.quantity === undefined ? 1 : line.quantity)
  const unitRate = positiveOrZero(line.unitRate)
  const grossAmount = round(quantity * unitRate, decimals)
  const { discountType: type, discountRate: rate, discountAmount: amount } = line
  const discount = discountOn(grossAmount, { type, rate, amount }, decimals)
  const netAmount = round(grossAmount - discount.discountAmount, decimals)
  const taxRate = positiveOrZero(firstGiven(line.taxRate, DEFAULT_TAX_RATE))
  return {
    quantity,
    unitRate,
    grossAmount,
    ...discount,
    netAmount,
    taxRate,
    ...taxOn(netAmount, taxRate, line.taxInclusive, decimals),
  }
}

type LineTerms = Pick<LineInput, 'quantity' | 'unitRate' | 'discountRate'>

/**
 * The discount to keep for a corrected line whose quantity, price and discount rate are unchanged. A discount
 * that was entered as an amount is stored with a rounded rate, from which another amount would result.
 */
export function keptDiscount(
  line: LineTerms,
  stored: LineTerms & { discountAmount: number },
  decimals: number,
): Pick<LineInput, 'discountType' | 'discountAmount'> | undefined {
  const { discountAmount } = stored
  const comparedTerms = ['quantity', 'unitRate', 'discountRate'] as const
  if (comparedTerms.some((term) => readNumber(line[term]) !== readNumber(stored[term]))) return undefined
  const byRate = computeLine({ ...line, discountType: 'PERCENT', decimals }).discountAmount
  return byRate === discountAmount ? undefined : { discountType: 'FIXED', discountAmount }
}

/**
 * How far amounts with so many decimals may differ. Round a difference before comparing it with one of these:
 * 100.01 - 100 is slightly more than 0.01.
 */
export function tolerances(decimals: number) {
  const tenth = 1 / 10 ** (decimals + 1)
  const half = 5 / 10 ** (decimals + 1)
  return {
    /** An invoice counts as paid with up to this much remaining, and may be overpaid by as much. */
    zero: decimals > 2 ? half : 0.01,
    /** Amounts that differ by less are shown as equal. */
    same: decimals > 2 ? half : 0.005,
    /**
     * For a payment that exceeds the open amount by more than this, the form explains where the excess goes.
     */
    excess: decimals > 2 ? half : 0.009,
    /** Only larger amounts are settled. */
    tiny: decimals > 2 ? tenth : 0.001,
    /** A party's balance changes only by larger amounts. */
    partyDelta: decimals > 2 ? tenth : 0.002,
    /** The two sides of a journal entry may differ by this much. */
    balance: tenth,
    /** Up to this difference, one line of the entry absorbs it. */
    rounding: 2 / 10 ** decimals,
  }
}

/** The invoice discount is deducted before tax and split over all lines. */
function linesAfterDiscount(invoice: InvoiceInput, decimals: number) {
  const { taxInclusive } = invoice
  const standardRate = defaultTaxRate(invoice)
  const lines = (invoice.lines ?? []).map((line) =>
    computeLine({ ...line, taxRate: firstGiven(line.taxRate, standardRate), taxInclusive, decimals }),
  )
  const netAmounts = lines.map((line) => line.netAmount)
  const discount = discountOn(sum(netAmounts, undefined, decimals), invoiceDiscount(invoice), decimals)
  const shares = allocate(discount.discountAmount, netAmounts, decimals, 'withinWeights')
  return lines.map((line, position) => {
    const allocatedDiscount = shares[position] as number
    const taxableAmount = round(line.netAmount - allocatedDiscount, decimals)
    return {
      ...line,
      allocatedDiscount,
      totalDiscount: round(line.discountAmount + allocatedDiscount, decimals),
      taxableAmount,
      ...taxOn(taxableAmount, line.taxRate, taxInclusive, decimals),
    }
  })
}

interface Discount {
  type: unknown
  rate: unknown
  amount: unknown
}

function invoiceDiscount(invoice: InvoiceInput): Discount {
  const { invoiceDiscountType: type = 'FIXED', invoiceDiscount: amount } = invoice
  const rate = positiveOrZero(invoice.invoiceDiscountRate)
  return { type, rate: type === 'PERCENT' ? rate || amount : rate, amount }
}

/** A discount never exceeds its base. The rate of a fixed discount is computed from its amount. */
function discountOn(base: number, { type, amount, ...given }: Discount, decimals: number) {
  const rate = positiveOrZero(given.rate)
  const isByRate = type === 'PERCENT' || (rate > 0 && type !== 'FIXED')
  const requestedDiscount = isByRate ? (base * rate) / 100 : positiveOrZero(amount)
  const discountAmount = Math.min(base, round(requestedDiscount, decimals))
  return { discountRate: isByRate ? rate : ratio(discountAmount, base), discountAmount }
}

function taxOn(amount: number, rate: number, isContained: unknown, decimals: number) {
  const tax = isContained ? amount - amount / (1 + rate / 100) : (amount * rate) / 100
  const taxAmount = round(tax, decimals)
  return { taxAmount, totalAmount: isContained ? amount : round(amount + taxAmount, decimals) }
}

function paymentOf(totalAmount: number, paidAmount: number, decimals: number) {
  const remainingAmount = round(Math.max(0, totalAmount - paidAmount), decimals)
  const isPaid = remainingAmount === 0
  const status: 'PAID' | 'PARTIAL' | 'POSTED' = isPaid ? 'PAID' : paidAmount > 0 ? 'PARTIAL' : 'POSTED'
  return { paidAmount, remainingAmount, isPaid, status }
}

function defaultTaxRate(invoice: InvoiceInput): number {
  const rate = readNumber(invoice.defaultTaxRate ?? undefined)
  return Number.isNaN(rate) ? DEFAULT_TAX_RATE : rate
}

/** Empty form fields arrive as blank texts. */
function firstGiven(...values: unknown[]): unknown {
  return values.find((value) => textOf(value) !== '')
}
