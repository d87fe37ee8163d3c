import { monthKeys, monthsBetween } from '../../core/months.ts'
import type { EffectiveYear } from '../ledger/fiscal/context.ts'

/** The months that a chart shows, oldest first, and what their row is called. */
export interface ChartWindow {
  periodLabel: string
  keys: string[]
}

/** A longer fiscal year is shown from its beginning up to here. */
const MOST_MONTHS = 24

/**
 * The months of the fiscal year ("fy"), or the last twelve ("12m") or six. Whoever works in a year that is not the
 * present one sees the last months of that year.
 */
export function chartWindow(period: string, today: string, year: EffectiveYear | undefined): ChartWindow {
  const current = today.slice(0, 7)
  const ofYear = year
    ? monthsBetween(year.start_date.slice(0, 7), year.end_date.slice(0, 7), MOST_MONTHS)
    : []
  if (period === 'fy') {
    const keys = year ? ofYear : monthKeys(`${current.slice(0, 4)}-12`, 12)
    return { periodLabel: year?.name || 'السنة المالية الحالية', keys }
  }

  const [count, label] = period === '12m' ? [12, 'آخر 12 شهرًا'] : [6, 'آخر 6 أشهر']
  if (!year || (!year.is_viewing && ofYear.includes(current)))
    return { periodLabel: label, keys: monthKeys(current, count) }

  const elapsed = ofYear.filter((key) => key <= current)
  const keys = (elapsed.length > 0 ? elapsed : ofYear).slice(-count)
  return { periodLabel: year.name ? `${label} (${year.name})` : label, keys }
}
