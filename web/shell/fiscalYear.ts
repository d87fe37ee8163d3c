import { addDays, contains } from '../../core/dates.ts'
import type { FiscalYear } from '../../src/ledger/fiscal/context.ts'
import type { CompanySettings } from '../engines/company.ts'
import { getLocalToday } from '../engines/formatting.ts'
import { type Answer, callApi, type Failure, forgetShown, onBehalfOf } from '../kit/index.ts'
import { erpModules } from './modules.ts'
import { type EffectiveFiscalYear, session } from './session.ts'

interface Settings extends CompanySettings {
  current_fiscal_year?: FiscalYear | null
  effective_fiscal_year?: EffectiveFiscalYear | null
  viewing_fiscal_year?: EffectiveFiscalYear | null
}

/** How long the start of the page waits for each answer. */
export const ANSWER_LIMIT_MS = 8000

/** The whole page goes by them, also when the screen that has asked was left. */
const askForSettings = (): Promise<Answer<Settings>> =>
  onBehalfOf(undefined, () =>
    callApi('GET', `tenant/settings?_t=${Date.now()}`, undefined, AbortSignal.timeout(ANSWER_LIMIT_MS)),
  )

/** How often the settings have been asked for, and which of the questions the page goes by. */
let asked = 0
let answered = 0

/** The year that the screens of the page have been drawn in, as `workingYear` tells it. */
let drawnYear: string | undefined

/** Tells the year that the page works in from others, and from itself when it can only be looked at. */
function workingYear(): string {
  const { id, is_closed, is_viewing } = session.currentEffectiveFiscalYear ?? {}
  return `${id} ${Boolean(is_closed || is_viewing)}`
}

/**
 * Reads the company's settings and the fiscal year that the page works in. Whoever changes them calls this, and then shows
 * the year himself. Where they cannot be had it gives the reason, and what was known of them stays.
 */
export async function loadActiveFiscalYearConfig(): Promise<Failure | undefined> {
  const failure = await followSettings()
  if (!failure) drawnYear = workingYear()
  return failure
}

/** The same after a change by somebody else: the screens may then be those of another year. */
export async function followSettings(): Promise<Failure | undefined> {
  const question = ++asked
  const answer = await askForSettings()
  if (!answer.ok) {
    console.warn('Could not load company settings / active fiscal year:', answer.message)
    return answer
  }
  // Whoever has asked goes on with the answer, so that only one to a later question is worth more.
  if (question < answered) return undefined
  answered = question
  const { current_fiscal_year, effective_fiscal_year, viewing_fiscal_year } = answer.data
  const effective: EffectiveFiscalYear | null =
    effective_fiscal_year ?? viewing_fiscal_year ?? current_fiscal_year ?? null
  if (effective?.id !== session.currentEffectiveFiscalYear?.id) forgetShown()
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

/** How papers name a year. Most names say already that it is one, such as "السنة المالية 2026". */
export const yearTitle = ({ name }: Pick<EffectiveFiscalYear, 'name'>): string =>
  name.includes('سنة') ? name : `السنة المالية ${name}`

/** Ends the subtitle of a list whose balances or quantities are those of the year that is worked in or looked at. */
export function ofShownYear(): string {
  const { currentEffectiveFiscalYear: year } = session
  return year ? ` | ${yearTitle(year)}` : ''
}

/** Whether somebody else has turned the company to another year since the screens were drawn. */
export const isOtherYear = (): boolean => drawnYear !== workingYear()

/** Nothing on the page goes on with the books of the year before. */
export function leaveYearBehind(): void {
  drawnYear = workingYear()
  const year = session.currentEffectiveFiscalYear
  erpModules.resetFiscalRuntimeCaches?.()
  if (year) erpModules.setSelectedFiscalAndPeriod?.(year.id)
  erpModules._selectedFiscalYear = year
}

const DAYS_AROUND_TODAY = 366

/**
 * Whether a document would begin the books of a company far from today: its first year is that of its first document, and a
 * slip would leave it in a year in which nobody works.
 */
export function beginsFarAway(day: string): boolean {
  const today = getLocalToday()
  const around = {
    start_date: addDays(today, -DAYS_AROUND_TODAY),
    end_date: addDays(today, DAYS_AROUND_TODAY),
  }
  return !session.currentEffectiveFiscalYear && !contains(around, day)
}
