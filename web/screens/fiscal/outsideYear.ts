/** What reports of a single fiscal year say about requested days that lie outside it. */
import type { FiscalYear } from '../../../src/ledger/fiscal/context.ts'
import { bidi, type Html, notice, showToast } from '../../kit/index.ts'

/** The fiscal year that a report is limited to, or nothing if it covers all. */
type YearOfReport = Pick<FiscalYear, 'name' | 'start_date' | 'end_date'> | null | undefined

/** The requested days. An empty one stands for the start or end of the year. */
interface Days {
  dateFrom?: string | null
  dateTo?: string | null
}

/** How many of the requested days lie outside the year of the report. With "all", it has no figures to show. */
export function daysOutsideYear(year: YearOfReport, { dateFrom, dateTo }: Days): 'all' | 'some' | 'none' {
  if (!year) return 'none'
  const { start_date: first, end_date: last } = year
  if ((dateFrom && dateFrom > last) || (dateTo && dateTo < first)) return 'all'
  return (dateFrom && dateFrom < first) || (dateTo && dateTo > last) ? 'some' : 'none'
}

/** A warning about these days, or an empty text. */
export function outsideYearWarning(year: YearOfReport, days: Days): string {
  const shown = `السنة المالية المعروضة (${year?.name})`
  return {
    all: `هذه الأيام تقع في سنة مالية أخرى، والكشف لا يشمل إلا ${shown}. اعرض السنة التي تقع فيها هذه الأيام لترى حركاتها ورصيدها.`,
    some: `بعض هذه الأيام يقع في سنة مالية أخرى، والكشف لا يشمل إلا ${shown}.`,
    none: '',
  }[daysOutsideYear(year, days)]
}

export function outsideYearNotice(year: YearOfReport, days: Days): Html | false {
  const warning = outsideYearWarning(year, days)
  return warning !== '' && notice('warning', 'warning', bidi(warning))
}

/** The warning for the end of a subtitle in prints and workbooks. */
export function outsideYearSuffix(year: YearOfReport, days: Days): string {
  const warning = outsideYearWarning(year, days)
  return warning && ` | ${warning}`
}

/** Whether a report has figures to print or export. Tells the user if all requested days lie outside its year. */
export function hasDaysToPrint(year: YearOfReport, days: Days): boolean {
  const hasDays = daysOutsideYear(year, days) !== 'all'
  if (!hasDays) showToast(outsideYearWarning(year, days), 'warning')
  return hasDays
}
