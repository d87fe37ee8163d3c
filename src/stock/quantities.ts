import { readNumber, round } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { Refusal } from '../http/refusal.ts'

/** How much has been counted. To have found nothing is an answer, to say nothing is none. */
export function readCounted(value: unknown): number {
  const quantity = textOf(value) ? readNumber(value) : Number.NaN
  if (quantity >= 0) return round(quantity, 4)
  throw new Refusal('الكمية المجرودة يجب أن تكون صفراً أو أكثر.')
}
