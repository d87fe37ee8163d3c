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
 * one had been opened is not among its opening figures: it is undone in its own year, as long as that takes it.
 *
 * A document that another one replaces is undone on its own day, so that no month contains it any more. If a closed month or a
 * count has known it since, that keeps what it has found, and the document is undone later: on the day of the other one if both
 * are of the same year, or each year would have one half of the correction.
 */
export function undoingDayOf(
  ctx: Ctx,
  { id, date, replacedOn, isCounted }: UndoneDocument,
  kind?: GateKind,
): string {
  const { companyId, clientLocalDate: today } = ctx
  const own = fiscalYears(companyId).find((year) => contains(year, date))
  const isOpen = (day: string) => own && isOpenFor(ctx, kind ?? 'ENTRY_REVERSAL', day, own)
  const isOfEarlierYear = own && own.end_date < today && own.id !== getEffectiveFiscalYear(companyId)?.id
  const isReplacedInYear = own && replacedOn && contains(own, replacedOn)
  if (own && replacedOn) {
    const nextDay = isReplacedInYear ? replacedOn : isOfEarlierYear ? own.end_date : today
    const later = nextDay > date ? nextDay : date
    const isReported = periodsOfYear(own.id).some(
      ({ status, start_date, end_date }) => status !== 'OPEN' && end_date >= date && start_date <= later,
    )
    const isKnown =
      (later > date && (isReported || isCounted?.(later))) ||
      (isOfEarlierYear && !isReplacedInYear && isBroughtForward(own, id))
    if (!isKnown && isOpen(date)) return date
    if (isReplacedInYear && isOpen(later)) return later
  }
  if (isOfEarlierYear && isReplacedInYear) {
    assertOpenFor(ctx, kind ?? 'ENTRY_REVERSAL', own.end_date)
    return own.end_date
  }
  return isOfEarlierYear && !isBroughtForward(own, id) && isOpen(own.end_date)
    ? own.end_date
    : undoingDay(ctx, date, kind)
}
