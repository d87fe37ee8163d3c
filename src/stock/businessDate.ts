import { isRealDate } from '../../core/dates.ts'
import { textOf } from '../../core/text.ts'
import { Refusal } from '../http/refusal.ts'

/**
 * The day with which a date or a timestamp from a request begins. Anything but a day of the calendar is refused: it
 * would move stock in no fiscal year and stand in no report. Nothing is given where nothing has been sent.
 */
export function businessDate(value: unknown): string | undefined {
  const day = textOf(value).slice(0, 10)
  if (!day || isRealDate(day)) return day || undefined
  throw new Refusal(`التاريخ (${day}) غير صحيح. يرجى إدخال التاريخ بالصيغة YYYY-MM-DD.`)
}
