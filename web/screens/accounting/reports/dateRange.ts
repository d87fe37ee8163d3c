import type { TrialBalanceResult } from '../../../../src/ledger/journal/trialBalance.ts'
import { outsideYearSuffix } from '../../fiscal/outsideYear.ts'

/** The days of a report for its subtitle, with a warning if some lie outside its fiscal year. */
export function dateRange({ year, filters }: Pick<TrialBalanceResult, 'year' | 'filters'>): string {
  const { dateFrom, dateTo } = filters
  const days = dateFrom && dateTo ? ` | من ${dateFrom} إلى ${dateTo}` : ''
  return days + outsideYearSuffix(year, filters)
}
