import type { Ctx } from '../../http/context.ts'
import { fiscalYears, getEffectiveFiscalYear } from './context.ts'
import { dayInYears } from './missingYear.ts'
import { isBroughtForward } from './openingFigures.ts'
import { assertOpenFor, type GateKind, isOpenFor } from './postingGate.ts'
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
  ctx.writtenDays.add(day)
  return day
}

/**
 * The same for a document that its entries and goods name, or for an entry. What was written into an earlier year after this
 * one had been opened is not among its opening figures: it is undone in its own year, as long as that takes it. What another
 * document of the same year replaces is undone there in any case, or each year would have one half of the correction: on the
 * later one of their days, so that no count and no month between that and today knows both.
 */
export function undoingDayOf(
  ctx: Ctx,
  { id, date, replacedOn }: { id: string; date: string; replacedOn?: string | undefined },
  kind?: GateKind,
): string {
  const { companyId, clientLocalDate: today } = ctx
  const own = fiscalYears(companyId).find((year) => contains(year, date))
  if (own && replacedOn && contains(own, replacedOn)) {
    const later = replacedOn > date ? replacedOn : date
    if (isOpenFor(ctx, kind ?? 'ENTRY_REVERSAL', later, own)) return later
  }
  const isOfEarlierYear = own && own.end_date < today && own.id !== getEffectiveFiscalYear(companyId)?.id
  if (isOfEarlierYear && replacedOn && contains(own, replacedOn)) {
    assertOpenFor(ctx, kind ?? 'ENTRY_REVERSAL', own.end_date)
    return own.end_date
  }
  return isOfEarlierYear &&
    !isBroughtForward(own, id) &&
    isOpenFor(ctx, kind ?? 'ENTRY_REVERSAL', own.end_date, own)
    ? own.end_date
    : undoingDay(ctx, date, kind)
}
