import { textOf } from '../../../core/text.ts'
import { extendSettings } from '../../company/companySettings.ts'
import { settings } from '../../company/settings.ts'
import {
  getActiveFiscalYearRecord,
  getEffectiveFiscalYear,
  getFiscalYear,
  makeActive,
  VIEWED_YEAR,
  yearBefore,
} from './context.ts'

/** The year that a page shows, and whether the company has kept its books here before. */
function effectiveYear(companyId: string) {
  const year = getEffectiveFiscalYear(companyId)
  return year && { ...year, follows_another: yearBefore(year) !== undefined }
}

/** Pages learn the year that their company works in together with its settings, and can choose another one there. */
extendSettings({
  read(companyId) {
    const active = getActiveFiscalYearRecord(companyId)
    const effective = effectiveYear(companyId)
    return {
      ...(active && { current_fiscal_year: active, current_fiscal_year_id: active.id }),
      ...(effective && { effective_fiscal_year: effective, effective_fiscal_year_id: effective.id }),
      ...(effective?.is_viewing && { viewing_fiscal_year: effective, viewing_fiscal_year_id: effective.id }),
    }
  },
  changed(companyId, { current_fiscal_year_id }) {
    const year = getFiscalYear(companyId, textOf(current_fiscal_year_id))
    if (!year || year.is_closed) return
    makeActive(companyId, year.id)
    settings.remove(companyId, VIEWED_YEAR)
  },
})
