import { readNumber, round } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { Refusal } from '../http/refusal.ts'

/** Reads a counted quantity. Zero is a valid result, an empty field is not. */
export function readCounted(value: unknown): number {
  const quantity = textOf(value) ? readNumber(value) : Number.NaN
  if (quantity >= 0) return round(quantity, 4)
  throw new Refusal('الكمية المجرودة يجب أن تكون صفراً أو أكثر.')
}
