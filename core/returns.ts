import { computeLine } from './invoice.ts'
import { round, roundUp, safeDivide } from './numbers.ts'

/*
 * Amounts of returned goods. A line can be returned in several parts, and each is rounded by itself: three
 * thirds of 102.59 would give 102.60, and twelve pieces of 0.25 with their tax 3.48 instead of 3.42. So no
 * part is credited more than is left of the line, and the last part is credited all of that.
 */

export type ReturnAmounts = ReturnType<typeof returnLine>

/** Price per base unit and rates for returned goods, not rounded. */
export interface ReturnTerms {
  baseRate: number
  discountRate: number
  taxRate: number
}

/** The price per base unit. Ten decimals restore the piece price from which a price per pack was computed. */
export const baseRateOf = (unitRate: number, factor: number): number => round(unitRate / (factor || 1), 10)

/** The amounts of returned goods. `baseRate` is without tax. */
export function returnLine(baseQuantity: number, { baseRate, ...rates }: ReturnTerms, decimals: number) {
  const terms = { ...rates, discountType: 'PERCENT', unitRate: baseRate, decimals }
  const line = computeLine({ ...terms, quantity: baseQuantity })
  return {
    lineGross: line.grossAmount,
    lineDisc: line.discountAmount,
    lineTaxable: line.netAmount,
    lineTax: line.taxAmount,
    lineTotal: line.totalAmount,
  }
}

/** A stored invoice line, with its price per base unit. */
interface InvoicedLine {
  baseQuantity: number
  baseRate: number
  taxRate: number
  taxAmount: number
  totalAmount: number
}

/**
 * The terms with which `returnLine` gives exactly the amount that was owed for the whole line. The stored
 * price and rates do not, if the line bears a share of the invoice discount or its price contains the tax.
 */
export function returnTerms(line: InvoicedLine, taxInclusive: boolean, decimals: number): ReturnTerms {
  const { baseQuantity, taxRate, taxAmount } = line
  const taxable = round(line.totalAmount - taxAmount, decimals)
  const price = taxInclusive ? line.baseRate / (1 + taxRate / 100) : line.baseRate
  // Rounded up to the decimals that the form shows. The discount deducts the excess.
  const baseRate = roundUp(Math.max(price, safeDivide(taxable, baseQuantity)), decimals)
  const gross = round(baseQuantity * baseRate, decimals)
  const isTaxExact = round((taxable * taxRate) / 100, decimals) === taxAmount
  return {
    baseRate,
    discountRate: safeDivide(gross - taxable, gross) * 100,
    taxRate: isTaxExact ? taxRate : safeDivide(taxAmount, taxable) * 100,
  }
}

/** The returnable rest of an invoiced line, and the largest error that rounding may have caused in it. */
export interface QuantityLeft {
  remaining_base_quantity: number
  rounding: number
}

/** The quantity to return: the whole rest, if the wanted quantity differs from it by rounding only. */
export function quantityToReturn(
  wanted: number,
  { remaining_base_quantity: left, rounding }: QuantityLeft,
): number {
  return wanted > 0 && round(Math.abs(wanted - left), 4) <= rounding ? left : wanted
}

/**
 * The credit for returned goods of an invoiced line, at the line's own terms. `rest` holds the amounts of the
 * line that are not credited yet.
 */
export function creditOf(
  goods: { baseQuantity: number; isLast: boolean },
  terms: ReturnTerms,
  rest: ReturnAmounts | null | undefined,
  decimals: number,
): ReturnAmounts {
  if (rest && goods.isLast) return rest
  const amounts = returnLine(goods.baseQuantity, terms, decimals)
  return rest ? amountsOf((amount) => Math.min(amounts[amount], rest[amount]), decimals) : amounts
}

type Part = 'lineDisc' | 'lineTaxable' | 'lineTax'

/** The amounts of a line that remain after a part has been credited. */
export const subtractCredit = (
  rest: ReturnAmounts,
  part: Pick<ReturnAmounts, Part>,
  decimals: number,
): ReturnAmounts => amountsOf((amount) => Math.max(0, round(rest[amount] - part[amount], decimals)), decimals)

function amountsOf(read: (amount: Part) => number, decimals: number): ReturnAmounts {
  const lineDisc = read('lineDisc')
  const lineTaxable = read('lineTaxable')
  const lineTax = read('lineTax')
  return {
    lineDisc,
    lineTaxable,
    lineTax,
    lineGross: round(lineTaxable + lineDisc, decimals),
    lineTotal: round(lineTaxable + lineTax, decimals),
  }
}

/** Why goods cannot be returned on this day, if their invoice is dated later. */
export const whyTooEarly = (returnDate: string, invoiceDate: string): string | undefined =>
  returnDate < invoiceDate
    ? `تاريخ المردود (${returnDate}) لا يمكن أن يسبق تاريخ فاتورته (${invoiceDate}).`
    : undefined
