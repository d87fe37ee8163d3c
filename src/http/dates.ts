/** Validates dates in requests. */
import { isRealDate } from '../../core/dates.ts'
import { textOf } from '../../core/text.ts'
import { Refusal } from './refusal.ts'

/** A year such as 0026 results from typing "26". */
const FIRST_YEAR = '1000'

/**
 * Returns the date at the start of a date or timestamp, or undefined for an empty value. Throws if the date
 * does not exist, because such a record would belong to no fiscal year and appear in no report.
 */
export function businessDate(value: unknown): string | undefined {
  const text = textOf(value)
  const day = text.slice(0, 10)
  if (!text || (isRealDate(day) && day >= FIRST_YEAR && !/^\d/.test(text.slice(10)))) return day || undefined
  throw new Refusal(`التاريخ (${text.slice(0, 20)}) غير صحيح. يرجى إدخال التاريخ بالصيغة YYYY-MM-DD.`)
}

/** Matches fields with dates: `date`, `due_date`, `startDate`, `date_from`, `as_of`. */
const DATE_FIELD = /^(as_of|asOf)$|(^|_)date(_from|_to|From|To)?$|Date(From|To)?$/

/** The client's own date. If it is invalid, the server's date is used instead. */
const CLIENT_DATE_FIELD = 'clientLocalDate'

/** Throws if the field holds a date that does not exist. */
export function assertDateExists(field: string, value: unknown): void {
  if (DATE_FIELD.test(field) && field !== CLIENT_DATE_FIELD) businessDate(value)
}
