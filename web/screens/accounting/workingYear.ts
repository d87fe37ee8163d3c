/** Determines the fiscal year and period in which this workstation works. */
import type { FiscalYear } from '../../../src/ledger/fiscal/context.ts'
import type { AccountingPeriod } from '../../../src/ledger/fiscal/periods.ts'
import type { FiscalYearStatus } from '../../../src/ledger/fiscal/status.ts'
import { erpModules } from '../../shell/modules.ts'
import { type EffectiveFiscalYear, session } from '../../shell/session.ts'
import {
  adoptSelection,
  confirmSelection,
  getManualPeriodOverride,
  setManualPeriodOverride,
  setSelectedFiscalAndPeriod,
} from '../fiscal/model.ts'
import { isUsable, periodForToday } from '../fiscal/rules.ts'

export interface WorkingYear {
  year: EffectiveFiscalYear
  period: AccountingPeriod | null
  /** Whether the user has chosen the period by hand, regardless of today's date. */
  isManual: boolean
  /** Whether the year is read-only. */
  isClosed: boolean
  activeYear: FiscalYear | null
}

/** Sets the company's year and a suitable period for the whole page. */
export function adoptYear(status: FiscalYearStatus, year: EffectiveFiscalYear): WorkingYear {
  const { periods, currentPeriod, activeFiscalYear } = status
  const manual = manualPeriod(year, periods)
  // If no period is open, shows the closed one that contains today.
  const period = manual ?? periodForToday(periods) ?? currentPeriod ?? periods[0] ?? null
  const isClosed = Boolean(status.isViewingClosed || year.is_viewing)
  setSelectedFiscalAndPeriod(year.id, period?.id)
  adoptSelection(year, period)
  confirmSelection()
  session.isViewingClosedFiscalYear = isClosed
  erpModules._cachedFiscalYearStatus = status
  return { year, period, isManual: manual !== undefined, isClosed, activeYear: activeFiscalYear }
}

/** The period that the user has chosen in this year. The choice is deleted once the period is closed. */
function manualPeriod(
  { id }: EffectiveFiscalYear,
  periods: readonly AccountingPeriod[],
): AccountingPeriod | undefined {
  const choice = getManualPeriodOverride()
  if (choice?.fyId !== id) return undefined
  const period = periods.find((one) => one.id === choice.periodId && isUsable(one))
  if (!period) setManualPeriodOverride()
  return period
}
