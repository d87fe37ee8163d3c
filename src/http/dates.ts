/** Days as requests name them. */
import { isRealDate } from '../../core/dates.ts'
import { textOf } from '../../core/text.ts'
import { Refusal } from './refusal.ts'

/** Who types "26" for a year sends 0026, which is a slip. */
const FIRST_YEAR = '1000'

/**
 * The day with which a date or a timestamp from a request begins. Anything but a day of the calendar is refused: it
 * would move stock in no fiscal year and stand in no report. Nothing is given where nothing has been sent.
 */
export function businessDate(value: unknown): string | undefined {
  const text = textOf(value)
  const day = text.slice(0, 10)
  if (!text || (isRealDate(day) && day >= FIRST_YEAR && !/^\d/.test(text.slice(10)))) return day || undefined
  throw new Refusal(`التاريخ (${text.slice(0, 20)}) غير صحيح. يرجى إدخال التاريخ بالصيغة YYYY-MM-DD.`)
}

/** The names under which requests send days: `date`, `due_date`, `startDate`, `date_from`, `as_of`. */
const NAMES_DAY = /^(as_of|asOf)$|(^|_)date(_from|_to|From|To)?$|Date(From|To)?$/

/** What a client says of its own clock; a wrong day there only means that the server's counts. */
const CLOCK = 'clientLocalDate'

/** Refuses a field that names a day which the calendar does not have. */
export function assertDateExists(field: string, value: unknown): void {
  if (NAMES_DAY.test(field) && field !== CLOCK) businessDate(value)
}
