import { monthKeys, monthsBetween } from '../../core/months.ts'
import type { EffectiveYear } from '../ledger/fiscal/context.ts'

export interface ChartWindow {
  periodLabel: string
  keys: string[]
}

/** Longer fiscal years are cut after this many months. */
const MAX_MONTHS = 24

/**
 * `period` is "fy" for the months of the fiscal year, "12m" for the last twelve months, anything else for the
 * last six. If the effective year is not the current one, the last months of that year are shown.
 */
export function chartWindow(period: string, today: string, year: EffectiveYear | undefined): ChartWindow {
  const current = today.slice(0, 7)
  const ofYear = year ? monthsBetween(year.start_date.slice(0, 7), year.end_date.slice(0, 7), MAX_MONTHS) : []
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
