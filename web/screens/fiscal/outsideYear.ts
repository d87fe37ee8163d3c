/** What reports say about requested days that lie outside the fiscal year that they are limited to. */
import type { FiscalYear } from '../../../src/ledger/fiscal/context.ts'
import { bidi, type Html, notice } from '../../kit/index.ts'

interface DatedReport {
  /** The fiscal year that the report is limited to, or nothing if it covers all. */
  year?: Pick<FiscalYear, 'name' | 'start_date' | 'end_date'> | null
  dateFrom?: string | null
  dateTo?: string | null
}

/** How many of the requested days lie outside the fiscal year of the report. */
export function daysOutsideYear({ year, dateFrom, dateTo }: DatedReport): 'all' | 'some' | 'none' {
  if (!year) return 'none'
  const { start_date: first, end_date: last } = year
  if ((dateFrom && dateFrom > last) || (dateTo && dateTo < first)) return 'all'
  return (dateFrom && dateFrom < first) || (dateTo && dateTo > last) ? 'some' : 'none'
}

/** A warning about these days, or an empty text. */
export function outsideYearWarning(report: DatedReport): string {
  const year = `السنة المالية المعروضة (${report.year?.name})`
  return {
    all: `هذه الأيام تقع في سنة مالية أخرى، والكشف لا يشمل إلا ${year}. اعرض السنة التي تقع فيها هذه الأيام لترى حركاتها ورصيدها.`,
    some: `بعض هذه الأيام يقع في سنة مالية أخرى، والكشف لا يشمل إلا ${year}.`,
    none: '',
  }[daysOutsideYear(report)]
}

export function outsideYearNotice(report: DatedReport): Html | false {
  const warning = outsideYearWarning(report)
  return warning !== '' && notice('warning', 'warning', bidi(warning))
}
