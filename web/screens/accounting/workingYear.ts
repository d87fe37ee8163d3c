/** Settles in which fiscal year and period this workstation works. */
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
  /** Whether the user has chosen the period, whatever day it is. */
  isManual: boolean
  /** Whether the year can only be looked at. */
  isClosed: boolean
  activeYear: FiscalYear | null
}

/** Lets the page work in the year of the company, and in the period that suits this workstation. */
export function adoptYear(status: FiscalYearStatus, year: EffectiveFiscalYear): WorkingYear {
  const { periods, currentPeriod, activeFiscalYear } = status
  const manual = manualPeriod(year, periods)
  // Where none takes entries, the closed one of today is shown.
  const period = manual ?? periodForToday(periods) ?? currentPeriod ?? periods[0] ?? null
  const isClosed = Boolean(status.isViewingClosed || year.is_viewing)
  setSelectedFiscalAndPeriod(year.id, period?.id)
  adoptSelection(year, period)
  confirmSelection()
  session.isViewingClosedFiscalYear = isClosed
  erpModules._cachedFiscalYearStatus = status
  return { year, period, isManual: manual !== undefined, isClosed, activeYear: activeFiscalYear }
}

/** The period that the user has chosen in this year. It is forgotten once it takes no more entries. */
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
