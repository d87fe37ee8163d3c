import { computeLine } from './invoice.ts'
import { round } from './numbers.ts'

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
    ...{ lineDisc, lineTaxable, lineTax },
    lineGross: round(lineTaxable + lineDisc, decimals),
    lineTotal: round(lineTaxable + lineTax, decimals),
  }
}
