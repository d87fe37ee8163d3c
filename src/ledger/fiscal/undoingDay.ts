import type { Ctx } from '../../http/context.ts'
import { getEffectiveFiscalYear } from './context.ts'
import { dayInYears } from './missingYear.ts'
import { assertOpenFor, type GateKind } from './postingGate.ts'
import { contains } from './ranges.ts'

/**
 * Documents are undone today, so that it comes after all that has been counted since. In January, while a company still
 * works on its old year, that would leave the goods and the debts of this year as they are; what belongs to it is then
 * undone on its last day, and so is anything while the new year is missing. Nothing is undone before it was done. For kinds
 * that are named, a day other than today has to be open.
 */
export function undoingDay(ctx: Ctx, documentDate: string, kind?: GateKind): string {
  const { companyId, clientLocalDate: today } = ctx
  const year = getEffectiveFiscalYear(companyId)
  const last =
    year && contains(year, documentDate) && year.end_date < today
      ? year.end_date
      : dayInYears(companyId, today)
  const day = documentDate > last ? documentDate : last
  if (kind && day !== today) assertOpenFor(ctx, kind, day)
  return day
}
