import { tolerances } from '../../../core/invoice.ts'
import { round } from '../../../core/numbers.ts'
import { type ReturnAmounts, type ReturnTerms, returnLine, subtractCredit } from '../../../core/returns.ts'
import type { ReturnedSoFar } from './eligibility.ts'

/**
 * The amount left to credit for an invoice line, or null if earlier returns used other prices than the invoice.
 * Crediting exactly the rest avoids rounding differences in the last return.
 */
export function remainingCredit(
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
  return subtractCredit(whole, { lineDisc, lineTax, lineTaxable: total - lineTax }, decimals)
}
