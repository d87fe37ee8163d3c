import { type DateRange, fiscalYearNumber, isRealDate } from '../../../core/dates.ts'
import { Refusal } from '../../http/refusal.ts'
import { yearAround } from './automaticYear.ts'
import { fiscalYears, isActive } from './context.ts'
import { contains, rangeText } from './ranges.ts'

/*
 * Once a company has a fiscal year, no goods move and nothing is posted on a day outside all years. Otherwise
 * documents of a new January would appear in no list, and their goods would count in the previous year.
 */

/** The range of the year to add for a day, if the company has years but none contains the day. */
export function missingYear(companyId: string, day: string): DateRange | undefined {
  const years = fiscalYears(companyId)
  if (years.length === 0 || years.some((year) => contains(year, day))) return undefined
  return yearAround(companyId, day, years)
}

/** Refuses a day outside all fiscal years. All posting gates and writers call it, so documents need not. */
export function assertInYear(companyId: string, date: string): void {
  const day = date.slice(0, 10)
  const missing = isRealDate(day) ? missingYear(companyId, day) : undefined
  if (!missing) return
  const years = fiscalYears(companyId)
  const known = years.find(isActive) ?? years[0]
  const first = years.at(-1)?.start_date ?? ''
  const ofOpening =
    day < first
      ? ` الأرصدة الافتتاحية وبضاعة أول المدة تُسجل بتاريخ أول يوم في سنتك (${first})، لأن ما يُسجل في سنة سابقة لا ينتقل إليها.`
      : ''
  throw new Refusal(
    `تاريخ القيد (${day}) خارج نطاق السنة المالية (${known && rangeText(known)}).${ofOpening} لم تُضف السنة المالية ${fiscalYearNumber(missing)} بعد، ويلزم إضافتها من «المالية ← السنوات والفترات المالية» قبل التسجيل فيها.${day < first ? ' أما إن كان تاريخ الجهاز خاطئاً، فصحّحه ولا تضف السنة.' : ''}`,
    { code: 'NO_FISCAL_YEAR', remedy: missing },
  )
}

/**
 * The posting date for something that is not new work, such as cancelling a document: the day itself or, if
 * its year is missing, the nearest day of an existing year.
 */
export function nearestDayInYears(companyId: string, day: string): string {
  const years = fiscalYears(companyId)
  if (years.length === 0 || years.some((year) => contains(year, day))) return day
  return years.find(({ end_date }) => end_date < day)?.end_date ?? years.at(-1)?.start_date ?? day
}
