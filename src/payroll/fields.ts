/** Reads the fields of payroll forms. Invalid values are refused, never ignored. */
import { translateField } from '../../core/audit/vocabulary.ts'
import { isExact, readNumber, round } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { businessDate } from '../http/dates.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'
import { TOO_LARGE } from '../ledger/journal/writer.ts'

/** The first of several fields that is not empty. */
export const text = (data: RequestData, ...names: string[]): string =>
  names.map((name) => textOf(data[name])).find(Boolean) ?? ''

/** The first of several fields that was sent, even if it is empty. */
export const sent = (data: RequestData, ...names: string[]): unknown =>
  names.map((name) => data[name]).find((value) => value !== undefined)

/** An optional number, rounded to `places` decimals. */
export function amount(data: RequestData, name: string, places: number): number | undefined {
  const value = data[name]
  if (value === undefined || value === null || value === '') return undefined
  const number = readNumber(textOf(value) || Number.NaN)
  if (Number.isNaN(number)) refuse(name, value)
  if (!isExact(number, places)) throw new Refusal(TOO_LARGE)
  return round(number, places)
}

/** Like `amount`, but a negative number counts as 0. */
export function positiveAmount(data: RequestData, name: string, places: number): number | undefined {
  const given = amount(data, name, places)
  return given === undefined ? undefined : Math.max(0, given)
}

function wholeNumberWithin(
  data: RequestData,
  name: string,
  [min, max]: readonly [number, number],
): number | undefined {
  const number = amount(data, name, 4)
  if (number === undefined) return undefined
  if (!Number.isInteger(number) || number < min || number > max) refuse(name, data[name])
  return number
}

export const payrollMonth = (data: RequestData): number | undefined =>
  wholeNumberWithin(data, 'payroll_month', [1, 12])

export const payrollYear = (data: RequestData): number | undefined =>
  wholeNumberWithin(data, 'payroll_year', [2000, 2100])

export const calendarDate = (data: RequestData, ...names: string[]): string | undefined =>
  businessDate(text(data, ...names))

/** One of the words, or undefined for an empty field. Refuses anything else. */
export function choice<Word extends string>(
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
