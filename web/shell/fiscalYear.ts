/**
 * Loads the company's settings and the fiscal year that the page shows, and notices when a colleague switches
 * to another year.
 */
import { addDays, contains } from '../../core/dates.ts'
import type { FiscalYear } from '../../src/ledger/fiscal/context.ts'
import type { CompanySettings } from '../engines/company.ts'
import { getLocalToday } from '../engines/formatting.ts'
import { type Answer, callApi, type Failure, forgetShownPaths, runForLoad } from '../kit/index.ts'
import { erpModules } from './modules.ts'
import { type EffectiveFiscalYear, session } from './session.ts'

interface Settings extends CompanySettings {
  current_fiscal_year?: FiscalYear | null
  effective_fiscal_year?: EffectiveFiscalYear | null
  viewing_fiscal_year?: EffectiveFiscalYear | null
}

/** The time limit for each request at the start of the page. */
export const ANSWER_LIMIT_MS = 8000

/** Not tied to the screen that caused it, because the whole page uses the answer. */
const requestSettings = (): Promise<Answer<Settings>> =>
  runForLoad(undefined, () =>
    callApi('GET', `tenant/settings?_t=${Date.now()}`, undefined, AbortSignal.timeout(ANSWER_LIMIT_MS)),
  )

/** The number of the latest request, and of the latest one answered. */
let requestCount = 0
let latestAnswered = 0

/** The `workingYear` in which the screens were drawn. */
let drawnYear: string | undefined

/** Identifies the fiscal year and whether it is read-only. */
function workingYear(): string {
  const { id, is_closed, is_viewing } = session.currentEffectiveFiscalYear ?? {}
  return `${id} ${Boolean(is_closed || is_viewing)}`
}

/**
 * Loads the company's settings and fiscal year after a change by the user. The caller redraws the screen. On
 * failure it returns the reason, and the known settings stay.
 */
export async function loadActiveFiscalYearConfig(): Promise<Failure | undefined> {
  const failure = await reloadSettings()
  if (!failure) drawnYear = workingYear()
  return failure
}

/**
 * Loads settings and fiscal year after a change by another user. If the year has changed, `hasYearChanged` is
 * true until the screens are redrawn.
 */
export async function reloadSettings(): Promise<Failure | undefined> {
  const requestNumber = ++requestCount
  const answer = await requestSettings()
  if (!answer.ok) {
    console.warn('Could not load company settings / active fiscal year:', answer.message)
    return answer
  }
  // Callers rely on the settings after this call, so an answer is dropped only if a later request has been
  // answered.
  if (requestNumber < latestAnswered) return undefined
  latestAnswered = requestNumber
  const { current_fiscal_year, effective_fiscal_year, viewing_fiscal_year } = answer.data
  const effective: EffectiveFiscalYear | null =
    effective_fiscal_year ?? viewing_fiscal_year ?? current_fiscal_year ?? null
  if (effective?.id !== session.currentEffectiveFiscalYear?.id) forgetShownPaths()
  const { currentCompany } = session
  Object.assign(session, {
    companySettings: answer.data,
    // Printed documents read this number from the company, but it is stored in the settings.
    currentCompany: currentCompany && { ...currentCompany, commercial_reg: answer.data.commercial_reg },
    currentActiveFiscalYear: current_fiscal_year ?? null,
    currentEffectiveFiscalYear: effective,
    isViewingClosedFiscalYear: Boolean(effective?.is_closed || effective?.is_viewing),
  })
  Object.assign(erpModules, { _selectedFiscalYear: effective, _cachedFiscalYearStatus: null })
  return undefined
}

/** The year's name in printed documents. Most names already contain the word "سنة". */
export const yearTitle = ({ name }: Pick<EffectiveFiscalYear, 'name'>): string =>
  name.includes('سنة') ? name : `السنة المالية ${name}`

/** The end of a list's subtitle, if its balances or quantities belong to the year on screen. */
export function shownYearSuffix(): string {
  const { currentEffectiveFiscalYear: year } = session
  return year ? ` | ${yearTitle(year)}` : ''
}

/** Whether the fiscal year has changed since the screens were drawn. */
export const hasYearChanged = (): boolean => drawnYear !== workingYear()

/** Clears everything that screens have cached for the previous year. */
export function clearPreviousYear(): void {
  drawnYear = workingYear()
  const year = session.currentEffectiveFiscalYear
  erpModules.resetFiscalRuntimeCaches?.()
  if (year) erpModules.setSelectedFiscalAndPeriod?.(year.id)
  erpModules._selectedFiscalYear = year
}

const DAYS_AROUND_TODAY = 366

/**
 * Whether a document would start the company's books far from today. The first document determines the first
 * fiscal year, so a typing error would create the wrong one.
 */
export function startsBooksFarFromToday(day: string): boolean {
  const today = getLocalToday()
  const around = {
    start_date: addDays(today, -DAYS_AROUND_TODAY),
    end_date: addDays(today, DAYS_AROUND_TODAY),
  }
  return !session.currentEffectiveFiscalYear && !contains(around, day)
}
