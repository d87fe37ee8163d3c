import { setHintFinder } from '../../http/endpoint.ts'
import { hasOpeningEntry } from '../journal/queries.ts'
import {
  type FiscalYear,
  fiscalYears,
  getActiveFiscalYearRecord,
  getEffectiveFiscalYear,
  isOpen,
  yearAfter,
} from './context.ts'
import { contains } from './ranges.ts'

export type YearToActivate = Pick<FiscalYear, 'id' | 'name' | 'start_date' | 'end_date'>

/** The open year that contains today, if it is not the active one. */
export function yearToActivate(companyId: string, today: string): YearToActivate | undefined {
  const active = getActiveFiscalYearRecord(companyId)
  if (!active || contains(active, today)) return undefined
  return fiscalYears(companyId).find((year) => isOpen(year) && contains(year, today))
}

/**
 * Lists show one year only. Tells the user after a success that the document belongs to another year, so that
 * it is not taken for lost and entered again.
 */
setHintFinder((ctx) => {
  const { writtenDays } = ctx
  // Requests that write nothing may have no company.
  if (writtenDays.size === 0) return undefined
  const { companyId } = ctx
  const shown = getEffectiveFiscalYear(companyId)
  const years = fiscalYears(companyId)
  const written = years.filter((year) => writtenDays.values().some((day) => contains(year, day)))
  const texts = written.flatMap((year) => [
    year.id !== shown?.id &&
      `سُجّل في ${year.name} حسب تاريخه، ولا يظهر في القوائم المعروضة: هي قوائم ${shown?.name}.`,
    openingWarning(year, years),
  ])
  return texts.filter(Boolean).join(' ') || undefined
})

/** Warns that the next year's opening entry does not follow changes in this one: it was entered by hand. */
function openingWarning(year: FiscalYear, years: readonly FiscalYear[]): string | undefined {
  const next = yearAfter(year, years)
  return next && hasOpeningEntry(year.company_id, next)
    ? `القيد الافتتاحي في ${next.name} لا يتبع ما يتغير في ${year.name} تلقائياً: صحّح أرصدته إن تأثرت.`
    : undefined
}
