import { type ReturnAmounts, returnLine, tolerances } from '../../../core/invoice.ts'
import { round } from '../../../core/numbers.ts'
import type { ReturnedSoFar } from './eligibility.ts'
import type { ReturnTerms } from './prices.ts'

/*
 * A line can come back in parts. Each is rounded by itself, so that three thirds of 102.59 would be 102.60: the last
 * one takes what is left.
 */

/** What is left of a line in money. Nothing is made up for where earlier parts had other prices than the invoice. */
export function restOf(
  quantity: number,
  { baseRate, discountRate, taxRate }: ReturnTerms,
  returned: ReturnedSoFar | undefined,
  decimals: number,
): ReturnAmounts | null {
  const worthOf = (part: number) => returnLine(part, baseRate, discountRate, taxRate, decimals)
  const whole = worthOf(quantity)
  if (!returned) return whole
  const { discount: lineDisc, tax: lineTax, total, parts } = returned
  const difference = round(Math.abs(total - worthOf(returned.quantity).lineTotal), decimals)
  if (difference > tolerances(decimals).rounding * parts) return null
  return lessPart(whole, { lineDisc, lineTax, lineTaxable: total - lineTax }, decimals)
}

export function lessPart(
  rest: ReturnAmounts,
  part: Pick<ReturnAmounts, 'lineDisc' | 'lineTaxable' | 'lineTax'>,
  decimals: number,
): ReturnAmounts {
  const left = (amount: 'lineDisc' | 'lineTaxable' | 'lineTax') =>
    Math.max(0, round(rest[amount] - part[amount], decimals))
  const [lineDisc, lineTaxable, lineTax] = [left('lineDisc'), left('lineTaxable'), left('lineTax')]
  return {
    ...{ lineDisc, lineTaxable, lineTax },
    lineGross: round(lineTaxable + lineDisc, decimals),
    lineTotal: round(lineTaxable + lineTax, decimals),
  }
}
