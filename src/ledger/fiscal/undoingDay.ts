import type { Ctx } from '../../http/context.ts'
import { fiscalYears, getEffectiveFiscalYear } from './context.ts'
import { dayInYears } from './missingYear.ts'
import { isBroughtForward } from './openingFigures.ts'
import { periodsOfYear } from './periods.ts'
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

interface UndoneDocument {
  id: string
  date: string
  /** The day of the document that replaces it. */
  replacedOn?: string | undefined
  /** Tells whether its goods have been counted since, up to a day. */
  isCounted?: (until: string) => boolean
}

/**
 * The same for a document that its entries and goods name, or for an entry. What was written into an earlier year after this
 * one had been opened is not among its opening figures: it is undone in its own year, as long as that takes it. What another
 * document of the same year replaces is undone there in any case, or each year would have one half of the correction. It is
 * undone on its own day, so that no month contains it any more. Where a closed month or a count between the two days has known
 * it, that keeps what it has found, and the document is undone on the later day.
 */
export function undoingDayOf(
  ctx: Ctx,
  { id, date, replacedOn, isCounted }: UndoneDocument,
  kind?: GateKind,
): string {
  const { companyId, clientLocalDate: today } = ctx
  const own = fiscalYears(companyId).find((year) => contains(year, date))
  if (own && replacedOn && contains(own, replacedOn)) {
    const later = replacedOn > date ? replacedOn : date
    const isReported = periodsOfYear(own.id).some(
      ({ status, start_date, end_date }) => status !== 'OPEN' && end_date >= date && start_date <= later,
    )
    const isKnown = later > date && (isReported || isCounted?.(later))
    const days = isKnown ? [later] : [date, later]
    const day = days.find((one) => isOpenFor(ctx, kind ?? 'ENTRY_REVERSAL', one, own))
    if (day) return day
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
