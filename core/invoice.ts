import { sum } from './aggregates.ts'
import { allocate } from './allocation.ts'
import { decimalPlaces, positiveOrZero, ratio, readNumber, round } from './numbers.ts'
import { textOf } from './text.ts'

export { allocate } from './allocation.ts'

/** In per cent, where a company has set none. */
export const DEFAULT_TAX_RATE = 14

/** The tax rate that a company has set, which may be 0. */
export function companyTaxRate(setting: unknown): number {
  const rate = textOf(setting) ? readNumber(setting) : Number.NaN
  return rate >= 0 ? rate : DEFAULT_TAX_RATE
}

export interface Terms {
  decimals?: unknown
  /** Whether prices contain the tax. */
  taxInclusive?: unknown
}

/** A line as somebody has typed or sent it. What is no number counts as 0, and so does what is negative. */
export interface LineInput {
  /** 1 where it is missing. */
  quantity?: unknown
  /** The price of one unit sold, or the cost of one bought. */
  unitRate?: unknown
  /** "PERCENT" or "FIXED". Without a type, a rate counts before an amount. */
  discountType?: unknown
  discountRate?: unknown
  discountAmount?: unknown
  taxRate?: unknown
}

export interface InvoiceInput<Line = LineInput> extends Terms {
  lines?: readonly Line[]
  /** "FIXED" where it is missing. */
  invoiceDiscountType?: unknown
  invoiceDiscountRate?: unknown
  /** An amount, or the percentage where a discount by percentage has no rate. */
  invoiceDiscount?: unknown
  /** For lines that name no tax. */
  defaultTaxRate?: unknown
  freightAmount?: unknown
  customsAmount?: unknown
  paidAmount?: unknown
}

export type InvoiceAmounts = ReturnType<typeof computeInvoice>

/**
 * The amounts of an invoice, sold or bought. Each is rounded as soon as it is computed, and totals are sums of
 * rounded lines, so that what is printed adds up. Where prices contain the tax, `subtotal` contains it too.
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
    /** The average over the lines. */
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

/**
 * Whether the prices of a stored invoice contain the tax. Nothing is stored of it, but only then is the total no more
 * than what is taxed.
 */
export const pricesContainTax = (stored: {
  subtotal: number
  tax_amount: number
  total_amount: number
}): boolean => stored.tax_amount > 0 && stored.total_amount === stored.subtotal

/** What a stored invoice says of discounts and tax, and what its lines say of them. */
export interface DiscountedInvoice {
  /** What is taxed, after all discounts. */
  subtotal: number
  discount: number
  lineDiscounts: number
  lineTaxes: number
}

/** How much the discount on a whole invoice has taken from the sale itself, and how much from its tax. */
export function discountShare(invoice: DiscountedInvoice, decimals = 2): { base: number; tax: number } {
  const { subtotal, discount, lineDiscounts, lineTaxes } = invoice
  const ofInvoice = round(discount - lineDiscounts, decimals)
  if (ofInvoice <= 0 || subtotal <= 0 || lineTaxes <= 0) return { base: 0, tax: 0 }
  const base = round(ofInvoice / (1 + lineTaxes / subtotal), decimals)
  return { base, tax: round(ofInvoice - base, decimals) }
}

/** A line by itself, before the invoice's own discount. */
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
 * The discount that a corrected line keeps, as long as it says the same as before. One that was given as an amount has a
 * rate that is rounded, and would come to another amount by it.
 */
export function discountKept(
  line: LineTerms,
  stored: LineTerms & { discountAmount: number },
  decimals: number,
): Pick<LineInput, 'discountType' | 'discountAmount'> | undefined {
  const { discountAmount } = stored
  const says = ['quantity', 'unitRate', 'discountRate'] as const
  if (says.some((term) => readNumber(line[term]) !== readNumber(stored[term]))) return undefined
  const byRate = computeLine({ ...line, discountType: 'PERCENT', decimals }).discountAmount
  return byRate === discountAmount ? undefined : { discountType: 'FIXED', discountAmount }
}

/**
 * How far amounts of so many decimals may lie apart. A difference is rounded before it is held against one of these:
 * 100.01 - 100 is a little more than 0.01.
 */
export function tolerances(places: number) {
  const tenth = 1 / 10 ** (places + 1)
  const half = 5 / 10 ** (places + 1)
  return {
    /** What may remain of an invoice that counts as paid, and may be paid above its total. */
    zero: places > 2 ? half : 0.01,
    /** Amounts on screen that differ by less are the same. */
    same: places > 2 ? half : 0.005,
    /** Whoever pays more above what is open is told where it goes. */
    excess: places > 2 ? half : 0.009,
    /** An amount to be settled is larger. */
    tiny: places > 2 ? tenth : 0.001,
    /** A party's balance moves by what is larger. */
    partyDelta: places > 2 ? tenth : 0.002,
    /** By how much the sides of an entry may differ. */
    balance: tenth,
    /** Up to here one line of an entry makes up for the difference. */
    rounding: 2 / 10 ** places,
  }
}

/** The invoice's own discount comes off before the tax, and every line bears its share of it. */
function linesAfterDiscount(invoice: InvoiceInput, decimals: number) {
  const { taxInclusive } = invoice
  const standardRate = defaultTaxRate(invoice)
  const lines = (invoice.lines ?? []).map((line) =>
    computeLine({ ...line, taxRate: firstGiven(line.taxRate, standardRate), taxInclusive, decimals }),
  )
  const worths = lines.map((line) => line.netAmount)
  const discount = discountOn(sum(worths, undefined, decimals), invoiceDiscount(invoice), decimals)
  const shares = allocate(discount.discountAmount, worths, decimals, 'withinWeights')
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

/** A discount never exceeds what it is taken from. Its rate is the one that was given, or what it comes to. */
function discountOn(base: number, { type, amount, ...given }: Discount, decimals: number) {
  const rate = positiveOrZero(given.rate)
  const isByRate = type === 'PERCENT' || (rate > 0 && type !== 'FIXED')
  const wanted = isByRate ? (base * rate) / 100 : positiveOrZero(amount)
  const discountAmount = Math.min(base, round(wanted, decimals))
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

/** Fields that were left empty come as blank texts. */
function firstGiven(...values: unknown[]): unknown {
  return values.find((value) => textOf(value) !== '')
}
