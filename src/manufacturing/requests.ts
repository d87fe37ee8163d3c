/** Reads what the requests of manufacturing have in common. */
import { readNumber, round } from '../../core/numbers.ts'
import { Refusal } from '../http/refusal.ts'
import { type RequestData, readField, readTextField } from '../http/requestFields.ts'

export { readField, readTextField }

/** An optional quantity or amount. Refuses anything but a number of at least 0. */
export function readOptionalAmount(data: RequestData, ...names: string[]): number | undefined {
  const value = readField(data, ...names)
  if (value === undefined || value === null || value === '') return undefined
  const amount = readNumber(value)
  if (amount >= 0) return amount
  throw new Refusal('الكميات والساعات والتكاليف المرسلة يجب أن تكون أرقاماً لا تقل عن الصفر.')
}

/** The lines of a request. An entry that is no object becomes an empty line, which callers refuse. */
export const linesOf = (list: unknown): RequestData[] =>
  Array.isArray(list) ? list.map((line) => (line && typeof line === 'object' ? line : {})) : []

/** Smaller differences between quantities come from rounding. */
export const TOLERANCE = 0.0001

export const quantityText = (quantity: number): string => String(round(quantity, 4))
