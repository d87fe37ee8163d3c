/*
 * Connects fiscal years with the company settings: reading adds the active, effective and viewed
 * years, and saving a current_fiscal_year_id activates that year.
 */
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

function effectiveYearForPages(companyId: string) {
  const year = getEffectiveFiscalYear(companyId)
  return year && { ...year, follows_another: yearBefore(year) !== undefined }
}

/** Adds the fiscal year to the company settings that pages read, and lets them change the active year there. */
extendSettings({
  read(companyId) {
    // Either lookup may find nothing. Spreading undefined adds no keys, so the fields are then
    // absent rather than null.
    const active = getActiveFiscalYearRecord(companyId)
    const effective = effectiveYearForPages(companyId)
    return {
      ...(active && { current_fiscal_year: active, current_fiscal_year_id: active.id }),
      ...(effective && { effective_fiscal_year: effective, effective_fiscal_year_id: effective.id }),
      ...(effective?.is_viewing && { viewing_fiscal_year: effective, viewing_fiscal_year_id: effective.id }),
    }
  },
  changed(companyId, { current_fiscal_year_id }) {
    const year = getFiscalYear(companyId, textOf(current_fiscal_year_id))
    // An unknown or closed year is ignored without an error, and the active year stays as it was.
    if (!year || year.is_closed) return
    makeActive(companyId, year.id)
    // Otherwise a viewed year would still hide the new active one.
    settings.remove(companyId, VIEWED_YEAR)
  },
})
