import { addDays, contains, type DateRange } from '../../core/dates.ts'
import type { FiscalYear } from '../../src/ledger/fiscal/context.ts'
import type { CompanySettings } from '../engines/company.ts'
import { getLocalToday } from '../engines/formatting.ts'
import { type Answer, callApi, type Failure, latest } from '../kit/index.ts'
import { erpModules } from './modules.ts'
import { type EffectiveFiscalYear, session } from './session.ts'

interface Settings extends CompanySettings {
  /** All that the company has set up, by their days. */
  fiscal_years?: readonly DateRange[]
  current_fiscal_year?: FiscalYear | null
  effective_fiscal_year?: EffectiveFiscalYear | null
  viewing_fiscal_year?: EffectiveFiscalYear | null
}

/** How long the start of the page waits for each answer. */
export const ANSWER_LIMIT_MS = 8000

const askForSettings = (): Promise<Answer<Settings>> =>
  callApi('GET', `tenant/settings?_t=${Date.now()}`, undefined, AbortSignal.timeout(ANSWER_LIMIT_MS))

/**
 * Reads the company's settings and the fiscal year that the page works in. Whoever changes them calls this. Where they
 * cannot be had it gives the reason, and what was known of them stays.
 */
export async function loadActiveFiscalYearConfig(): Promise<Failure | undefined> {
  const isLatest = latest(loadActiveFiscalYearConfig)
  const answer = await askForSettings()
  if (!isLatest()) return undefined
  if (!answer.ok) {
    console.warn('Could not load company settings / active fiscal year:', answer.message)
    return answer
  }
  const { current_fiscal_year, effective_fiscal_year, viewing_fiscal_year } = answer.data
  const effective: EffectiveFiscalYear | null =
    effective_fiscal_year ?? viewing_fiscal_year ?? current_fiscal_year ?? null
  const { currentCompany } = session
  Object.assign(session, {
    companySettings: answer.data,
    // Papers and workbooks name the company by its record, but this number is kept among the settings.
    currentCompany: currentCompany && { ...currentCompany, commercial_reg: answer.data.commercial_reg },
    currentActiveFiscalYear: current_fiscal_year ?? null,
    currentEffectiveFiscalYear: effective,
    isViewingClosedFiscalYear: Boolean(effective?.is_closed || effective?.is_viewing),
  })
  Object.assign(erpModules, { _selectedFiscalYear: effective, _cachedFiscalYearStatus: null })
  return undefined
}

/** Takes over what a colleague has changed in the company's settings. The year that the page works in stays. */
export async function followSettings(): Promise<void> {
  const isLatest = latest(followSettings)
  const answer = await askForSettings()
  if (isLatest() && answer.ok) session.companySettings = answer.data
}

/** January's work begins before anybody has set up the new year, and that of a new company before its first. */
const DAYS_AROUND_TODAY = { withYears: 42, withoutYears: 366 }

/** Whether a day lies far from today and in no fiscal year, also none that others have set up since the page was opened. */
export async function liesInNoYear(day: string): Promise<boolean> {
  const today = getLocalToday()
  const isIn = (settings: Settings | null) => {
    const years = settings?.fiscal_years ?? []
    const days = years.length > 0 ? DAYS_AROUND_TODAY.withYears : DAYS_AROUND_TODAY.withoutYears
    const around = { start_date: addDays(today, -days), end_date: addDays(today, days) }
    return [around, ...years].some((range) => contains(range, day))
  }
  if (isIn(session.companySettings)) return false
  const answer = await askForSettings()
  return answer.ok && !isIn(answer.data)
}
