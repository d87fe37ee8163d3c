import { addDays, contains, type DateRange, fiscalYearNumber } from '../../../core/dates.ts'
import type { YearFields } from './yearForm.ts'

export const calendarYear = (year: number | string): YearFields =>
  defaultYearFields(twelveMonths(`${year}-01-01`))

/** Default values for a fiscal year with these dates. */
export const defaultYearFields = (range: DateRange): YearFields => ({
  name: `السنة المالية ${fiscalYearNumber(range)}`,
  ...range,
  period_frequency: 'MONTHLY',
})

export function twelveMonths(start_date: string): DateRange {
  const year = String(Number(start_date.slice(0, 4)) + 1).padStart(4, '0')
  return { start_date, end_date: addDays(year + start_date.slice(4), -1) }
}

/**
 * Suggests the fiscal year that is probably added next. It starts on the day after the last one that has
 * begun, so that no day is left out. Years that were added far in advance are skipped.
 */
export function suggestYear(years: readonly DateRange[], today: string): YearFields & { note: string } {
  const byStart = years.toSorted((one, other) => one.start_date.localeCompare(other.start_date))
  const last = byStart.findLast(({ start_date }) => start_date <= today) ?? byStart[0]
  const byClock = `مقترحة تلقائياً بناءً على تاريخ الجهاز الحالي (${today})`
  if (!last) return { ...calendarYear(today.slice(0, 4)), note: byClock }

  let start = addDays(last.end_date, 1)
  for (const year of byStart) if (contains(year, start)) start = addDays(year.end_date, 1)
  const whole = twelveMonths(start)
  const later = byStart.find((year) => contains(whole, year.start_date))
  const next = defaultYearFields(later ? { ...whole, end_date: addDays(later.start_date, -1) } : whole)
  if (contains(next, today)) return { ...next, note: byClock }
  const current = years.find((year) => contains(year, today))
  const reason = current
    ? `السنة الحالية (${fiscalYearNumber(current)}) مسجلة بالفعل — تم اقتراح السنة التالية (${fiscalYearNumber(next)}) تلقائياً`
    : `تبدأ في اليوم التالي لآخر سنة مالية مسجلة`
  return { ...next, note: `${reason} (يمكنك التعديل بحرية)` }
}
