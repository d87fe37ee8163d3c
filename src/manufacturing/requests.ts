import { readNumber, round } from '../../core/numbers.ts'
import { Refusal } from '../http/refusal.ts'
import { named, sent } from '../http/sent.ts'

export { named, sent }

/** What a page or another program sends. */
export type Data = Readonly<Record<string, unknown>>

/** A quantity or an amount that a request may leave out. One that is no number from 0 up is refused. */
export function amountSent(data: Data, ...names: string[]): number | undefined {
  const value = sent(data, ...names)
  if (value === undefined || value === null || value === '') return undefined
  const amount = readNumber(value)
  if (amount >= 0) return amount
  throw new Refusal('الكميات والساعات والتكاليف المرسلة يجب أن تكون أرقاماً لا تقل عن الصفر.')
}

/** The lines that a request carries. Whatever is no record says nothing, and is refused as a line that does not. */
export const linesOf = (list: unknown): Data[] =>
  Array.isArray(list) ? list.map((line) => (line && typeof line === 'object' ? line : {})) : []

/** Quantities that differ by no more are the same: what fractions leave over is no shortage. */
export const TOLERANCE = 0.0001

/** A quantity as messages name it. */
export const quantityText = (quantity: number): string => String(round(quantity, 4))
