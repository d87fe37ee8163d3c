import { contains, type DateRange } from '../../../core/dates.ts'
import type { YearFields } from './yearForm.ts'

/** The calendar year, as a fiscal year. */
export const calendarYear = (year: number | string): YearFields => ({
  name: `السنة المالية ${year}`,
  start_date: `${year}-01-01`,
  end_date: `${year}-12-31`,
  period_frequency: 'MONTHLY',
})

/** The year that a company is likely to add next: this one, or the one after all that it has. */
export function suggestYear(years: readonly DateRange[], today: string): YearFields & { note: string } {
  const thisYear = Number(today.slice(0, 4))
  const isCovered = years.some((year) => contains(year, today) || year.start_date.startsWith(`${thisYear}-`))
  if (!isCovered)
    return { ...calendarYear(thisYear), note: `مقترحة تلقائياً بناءً على تاريخ الجهاز الحالي (${today})` }

  const next = 1 + Math.max(thisYear, ...years.map(({ end_date }) => Number(end_date.slice(0, 4))))
  const note = `السنة الحالية (${thisYear}) مسجلة بالفعل — تم اقتراح السنة التالية (${next}) تلقائياً (يمكنك التعديل بحرية)`
  return { ...calendarYear(next), note }
}
