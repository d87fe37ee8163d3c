/** Stores the fiscal year of the setup screen, and starts working in it. */
import type { FiscalYear } from '../../../../src/ledger/fiscal/context.ts'
import type { PeriodDraft } from '../../../../src/ledger/fiscal/split.ts'
import type { YearWithPeriods } from '../../../../src/ledger/fiscal/years.ts'
import { type Answer, callApi } from '../../../kit/index.ts'
import { reloadYear } from '../changes.ts'
import {
  adoptSelection,
  confirmSelection,
  setManualPeriodOverride,
  setSelectedFiscalAndPeriod,
} from '../model.ts'
import { contains, getLocalTodayDate, isUsable, periodForToday } from '../rules.ts'
import type { YearFields } from '../yearForm.ts'
import { startingPeriod } from './rows.ts'

export interface YearSetup {
  /** An existing year without periods. */
  unfinished?: FiscalYear | null
  periods: PeriodDraft[]
  /** The period in which the user wants to start. */
  picked?: PeriodDraft
  /** Whether the user has edited the periods. Otherwise the server creates them. */
  isEdited: boolean
}

export function saveYear(
  { name, start_date, end_date, period_frequency }: YearFields,
  { unfinished, isEdited, periods }: YearSetup,
): Promise<Answer<YearWithPeriods>> {
  const year = { name, start_date, end_date, period_frequency }
  const hasOwnPeriods = isEdited && periods.length > 0
  const own = hasOwnPeriods && { periods }
  // The year may have entries already, so it is updated instead of created.
  if (unfinished) {
    const path = `tenant/fiscal-years/${unfinished.id}`
    return callApi('PUT', path, { ...year, regenerate_periods: !hasOwnPeriods, ...own })
  }
  return callApi('POST', 'tenant/fiscal-years', {
    ...year,
    is_active: true,
    auto_generate_periods: !hasOwnPeriods,
    ...own,
  })
}

/** Finds the starting period by its first day, because the server renumbers periods by date. */
export async function startWorking(year: YearWithPeriods, { periods, picked }: YearSetup): Promise<void> {
  const today = getLocalTodayDate()
  const start = startingPeriod(periods, picked, today)?.start_date
  const period =
    year.periods.find((one) => one.start_date === start && isUsable(one)) ??
    periodForToday(year.periods, today) ??
    year.periods[0] ??
    null
  await reloadYear()
  setSelectedFiscalAndPeriod(year.id, period?.id)
  const isManual = picked && period && !contains(period, today)
  setManualPeriodOverride(...(isManual ? [year.id, period.id] : []))
  confirmSelection()
  adoptSelection(year, period)
}
