import { computeLine } from './invoice.ts'
import { round, roundUp, safeDivide } from './numbers.ts'

/*
 * What goods that come back are worth. A line can come back in parts. Each is rounded by itself, so that three thirds of
 * 102.59 would be 102.60, and twelve pieces of 0.25 with their tax 3.48 in place of 3.42: no part is credited more than
 * is left, and the last one all of that.
 */

export type ReturnAmounts = ReturnType<typeof returnLine>

/** Price and rates at which something comes back, exact and by the base unit. */
export interface ReturnTerms {
  baseRate: number
  discountRate: number
  taxRate: number
}

/** Rounded so that a price by the pack leads back to the price of the piece that it was made of. */
export const baseRateOf = (unitRate: number, factor: number): number => round(unitRate / (factor || 1), 10)

/** What goods that come back are worth, by price and rates without the tax. */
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

/** An invoiced line as it is stored, its price by the base unit. */
interface InvoicedLine {
  baseQuantity: number
  baseRate: number
  taxRate: number
  taxAmount: number
  totalAmount: number
}

/**
 * Price and rates with which `returnLine` gives for the whole line exactly what was owed for it. The stored ones do not
 * where the line bears a share of the invoice's discount or its price contains the tax.
 */
export function returnTerms(line: InvoicedLine, taxInclusive: boolean, decimals: number): ReturnTerms {
  const { baseQuantity, taxRate, taxAmount } = line
  const taxable = round(line.totalAmount - taxAmount, decimals)
  const price = taxInclusive ? line.baseRate / (1 + taxRate / 100) : line.baseRate
  // Rounded up, as a form shows it; the discount then takes off what is too much.
  const baseRate = roundUp(Math.max(price, safeDivide(taxable, baseQuantity)), decimals)
  const gross = round(baseQuantity * baseRate, decimals)
  const isTaxExact = round((taxable * taxRate) / 100, decimals) === taxAmount
  return {
    baseRate,
    discountRate: safeDivide(gross - taxable, gross) * 100,
    taxRate: isTaxExact ? taxRate : safeDivide(taxAmount, taxable) * 100,
  }
}

/** What is left of an invoiced line, and by how much rounding alone may have changed that. */
export interface QuantityLeft {
  remaining_base_quantity: number
  rounding: number
}

/** How much comes back that is asked for: all that is left, where only rounding has made a difference. */
export function quantityBack(
  wanted: number,
  { remaining_base_quantity: left, rounding }: QuantityLeft,
): number {
  return wanted > 0 && round(Math.abs(wanted - left), 4) <= rounding ? left : wanted
}

/** What is credited for some goods of an invoiced line, at its own terms, while `rest` is left of its money. */
export function creditOf(
  goods: { baseQuantity: number; isLast: boolean },
  terms: ReturnTerms,
  rest: ReturnAmounts | null | undefined,
  decimals: number,
): ReturnAmounts {
  if (rest && goods.isLast) return rest
  const worth = returnLine(goods.baseQuantity, terms, decimals)
  return rest ? amountsOf((amount) => Math.min(worth[amount], rest[amount]), decimals) : worth
}

type Part = 'lineDisc' | 'lineTaxable' | 'lineTax'

/** What is left of a line after a part of it has been credited. */
export const lessPart = (
  rest: ReturnAmounts,
  part: Pick<ReturnAmounts, Part>,
  decimals: number,
): ReturnAmounts => amountsOf((amount) => Math.max(0, round(rest[amount] - part[amount], decimals)), decimals)

function amountsOf(read: (amount: Part) => number, decimals: number): ReturnAmounts {
  const [lineDisc, lineTaxable, lineTax] = [read('lineDisc'), read('lineTaxable'), read('lineTax')]
  return {
    lineDisc,
    lineTaxable,
    lineTax,
    lineGross: round(lineTaxable + lineDisc, decimals),
    lineTotal: round(lineTaxable + lineTax, decimals),
  }
}
