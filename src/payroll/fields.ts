/** Reads the fields of payroll forms. Invalid values are refused, never ignored. */
import { translateField } from '../../core/audit/vocabulary.ts'
import { isExact, readNumber, round } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { businessDate } from '../http/dates.ts'
import { Refusal } from '../http/refusal.ts'
import { type RequestData, readTextField } from '../http/requestFields.ts'
import { TOO_LARGE } from '../ledger/journal/writer.ts'

/** An optional number, rounded to so many decimals. */
export function readAmount(data: RequestData, name: string, decimals: number): number | undefined {
  const value = data[name]
  if (value === undefined || value === null || value === '') return undefined
  const number = readNumber(textOf(value) || Number.NaN)
  if (Number.isNaN(number)) refuse(name, value)
  if (!isExact(number, decimals)) throw new Refusal(TOO_LARGE)
  return round(number, decimals)
}

/** Like `readAmount`, but a negative number counts as 0. */
export function readPositiveOrZero(data: RequestData, name: string, decimals: number): number | undefined {
  const given = readAmount(data, name, decimals)
  return given === undefined ? undefined : Math.max(0, given)
}

function wholeNumberWithin(
  data: RequestData,
  name: string,
  [min, max]: readonly [number, number],
): number | undefined {
  const number = readAmount(data, name, 4)
  if (number === undefined) return undefined
  if (!Number.isInteger(number) || number < min || number > max) refuse(name, data[name])
  return number
}

export const readPayrollMonth = (data: RequestData): number | undefined =>
  wholeNumberWithin(data, 'payroll_month', [1, 12])

export const readPayrollYear = (data: RequestData): number | undefined =>
  wholeNumberWithin(data, 'payroll_year', [2000, 2100])

export const readDate = (data: RequestData, ...names: string[]): string | undefined =>
  businessDate(readTextField(data, ...names))

/** One of the words, or undefined for an empty field. Refuses anything else. */
export function readChoice<Word extends string>(
  data: RequestData,
  name: string,
  words: readonly Word[],
): Word | undefined {
  const named = textOf(data[name])
  if (!named) return undefined
  return words.find((word) => word === named) ?? refuse(name, named)
}

function refuse(name: string, value: unknown): never {
  throw new Refusal(`قيمة الحقل (${translateField(name)}) غير صحيحة: ${textOf(value).slice(0, 50) || '؟'}`)
}
