import { tolerances } from '../../../core/invoice.ts'
import { round } from '../../../core/numbers.ts'
import { lessPart, type ReturnAmounts, type ReturnTerms, returnLine } from '../../../core/returns.ts'
import type { ReturnedSoFar } from './eligibility.ts'

/** What is left of a line in money. Nothing is made up for where earlier parts had other prices than the invoice. */
export function restOf(
  quantity: number,
  terms: ReturnTerms,
  returned: ReturnedSoFar | undefined,
  decimals: number,
): ReturnAmounts | null {
  const whole = returnLine(quantity, terms, decimals)
  if (!returned) return whole
  const { discount: lineDisc, tax: lineTax, total, parts } = returned
  const expected = returnLine(returned.quantity, terms, decimals).lineTotal
  const difference = round(Math.abs(total - expected), decimals)
  if (difference > tolerances(decimals).rounding * parts) return null
  return lessPart(whole, { lineDisc, lineTax, lineTaxable: total - lineTax }, decimals)
}
