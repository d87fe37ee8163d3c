import type { FiscalYear } from '../../src/ledger/fiscal/context.ts'
import type { CompanySettings } from '../engines/company.ts'
import { callApi, latest } from '../kit/index.ts'
import { erpModules } from './modules.ts'
import { type EffectiveFiscalYear, session } from './session.ts'

interface Settings extends CompanySettings {
  current_fiscal_year?: FiscalYear | null
  effective_fiscal_year?: EffectiveFiscalYear | null
  viewing_fiscal_year?: EffectiveFiscalYear | null
}

/** Reads the company's settings and the fiscal year that the page works in. Whoever changes them calls this. */
export async function loadActiveFiscalYearConfig(): Promise<void> {
  const isLatest = latest(loadActiveFiscalYearConfig)
  const answer = await callApi<Settings>('GET', `tenant/settings?_t=${Date.now()}`)
  if (!isLatest()) return
  if (!answer.ok || !answer.data) {
    console.warn('Could not load company settings / active fiscal year:', !answer.ok && answer.message)
    return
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
}
