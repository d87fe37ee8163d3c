import { addDays } from '../../../core/dates.ts'
import type { Ctx } from '../../http/context.ts'
import { businessDate } from '../../http/dates.ts'
import { Refusal } from '../../http/refusal.ts'
import { hasOpeningEntry } from '../journal/queries.ts'
import { type FiscalYear, fiscalYears, getEffectiveFiscalYear } from './context.ts'
import { nearestDayInYears } from './missingYear.ts'
import { isBroughtForward } from './openingFigures.ts'
import { periodsOfYear } from './periods.ts'
import { assertOpenFor, type GateKind, isOpenFor } from './postingGate.ts'
import { contains } from './ranges.ts'

/**
 * The date on which a document is cancelled: today, so that the cancellation comes after later stocktakings.
 * If the company still works in a past year, or the current year is missing, a document of the old year is
 * cancelled on that year's last day; otherwise this year's stock and balances would be wrong. Never earlier
 * than the document itself. If `kind` is given, a day other than today must be open for it.
 */
export function defaultCancellationDay(ctx: Ctx, documentDate: string, kind?: GateKind): string {
  const { companyId, clientLocalDate: today } = ctx
  const year = getEffectiveFiscalYear(companyId)
  const last =
    year && contains(year, documentDate) && year.end_date < today
      ? year.end_date
      : nearestDayInYears(companyId, today)
  const day = documentDate > last ? documentDate : last
  if (kind && day !== today) assertOpenFor(ctx, kind, day)
  ctx.writtenDays.add(day)
  return day
}

interface UndoneDocument {
  id: string
  date: string
  replacedOn?: string | undefined
  /** Whether the document's goods were counted in a stocktaking between its date and `until`. */
  isCounted?: (until: string) => boolean
}

/**
 * The day that the user has chosen for cancelling a document, if any. A later year cannot take the document back if its
 * opening balances were entered before the document, because these do not contain it.
 */
export function chosenCancellationDay(
  ctx: Ctx,
  { id, date }: UndoneDocument,
  sent: unknown,
  kind: GateKind = 'VOUCHER_CANCELLATION',
): string | undefined {
  const day = businessDate(sent)
  if (!day) return undefined
  if (day < date) throw new Refusal(`تاريخ الإلغاء (${day}) لا يمكن أن يسبق تاريخ المستند (${date}).`)
  const years = fiscalYears(ctx.companyId)
  assertOpenFor(ctx, kind, day, { fiscalYearId: years.find((year) => contains(year, day))?.id })
  const own = years.find((year) => contains(year, date))
  if (!own || own.is_closed || day <= own.end_date) return day
  const since = { start_date: addDays(own.end_date, 1), end_date: day }
  if (hasOpeningEntry(ctx.companyId, since) && isBroughtForward(own, id) === false)
    throw new Refusal(
      `سُجلت الأرصدة الافتتاحية قبل هذا المستند فلا تشمله. يرجى إلغاؤه في سنته، بتاريخ لا يتجاوز ${own.end_date}.`,
    )
  return day
}

/**
 * The date on which a document or entry is cancelled, considering later years and replacements.
 *
 * A document of an earlier year is cancelled in that year, if the year allows it and no later opening
 * balances contain the document.
 *
 * A replaced document is cancelled on its own date, so that no month contains it any more. If a closed month
 * or a stocktaking already includes it, the cancellation is dated later: on the date of the replacement if
 * both are in the same year, so that a year never gets only half of the correction.
 */
export function cancellationDay(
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
    const isAlreadyCounted = later > date && (isReported || isCounted?.(later))
    const isInNextYear = () => isOfEarlierYear && !isReplacedInYear && isSurelyBroughtForward(ctx, own, id)
    if (!isAlreadyCounted && isOpen(date) && !isInNextYear()) return date
    if (isReplacedInYear && isOpen(later)) return later
  }
  if (isOfEarlierYear && isReplacedInYear) {
    assertOpenFor(ctx, kind ?? 'ENTRY_REVERSAL', own.end_date)
    return own.end_date
  }
  return isOfEarlierYear && isOpen(own.end_date) && !isSurelyBroughtForward(ctx, own, id)
    ? own.end_date
    : defaultCancellationDay(ctx, date, kind)
}

/** Whether a later year contains the document. If the program can't know, the user has to choose the day. */
function isSurelyBroughtForward({ companyId, clientLocalDate }: Ctx, own: FiscalYear, id: string): boolean {
  const isContained = isBroughtForward(own, id)
  if (isContained !== undefined) return isContained
  const today = nearestDayInYears(companyId, clientLocalDate)
  throw new Refusal(
    `لا يتضح إن كانت الأرصدة الافتتاحية للسنة التالية تشمل هذا المستند. ألغه بتاريخ ${own.end_date} إن كانت لا تشمله، أو بتاريخ ${today} إن كانت تشمله.`,
  )
}
