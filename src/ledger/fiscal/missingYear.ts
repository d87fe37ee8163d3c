import { type DateRange, isRealDate, numberOfYear } from '../../../core/dates.ts'
import { Refusal } from '../../http/refusal.ts'
import { yearAround } from './automaticYear.ts'
import { fiscalYears, isActive } from './context.ts'
import { contains, rangeText } from './ranges.ts'

/*
 * Every January begins before anybody has set up its year. What was written then would stand in no list, and its goods would
 * count in the year before: so, once a company has a fiscal year, nothing moves goods or writes into the books on a day that
 * lies in none.
 */

/** The days of the year that a company would have to add for a day, if it has years and none of them holds it. */
export function missingYear(companyId: string, day: string): DateRange | undefined {
  const years = fiscalYears(companyId)
  if (years.length === 0 || years.some((year) => contains(year, day))) return undefined
  return yearAround(companyId, day, years)
}

/** Refuses a day that lies in no fiscal year. All gates and writers ask it, so that no kind of document has to. */
export function assertInYear(companyId: string, date: string): void {
  const day = date.slice(0, 10)
  const missing = isRealDate(day) ? missingYear(companyId, day) : undefined
  if (!missing) return
  const years = fiscalYears(companyId)
  const known = years.find(isActive) ?? years[0]
  throw new Refusal(
    `تاريخ القيد (${day}) خارج نطاق السنة المالية (${known && rangeText(known)}). لم تُضف السنة المالية ${numberOfYear(missing)} بعد، ويلزم إضافتها من «المالية ← السنوات والفترات المالية» قبل التسجيل فيها.`,
    { code: 'NO_FISCAL_YEAR', remedy: missing },
  )
}

/**
 * The day on which something is booked that belongs to no new work, such as the undoing of a document: that day or, as long
 * as its year is missing, the nearest one of those that there are.
 */
export function dayInYears(companyId: string, day: string): string {
  const years = fiscalYears(companyId)
  if (years.length === 0 || years.some((year) => contains(year, day))) return day
  return years.find(({ end_date }) => end_date < day)?.end_date ?? years.at(-1)?.start_date ?? day
}
