import { addDays } from '../../../core/dates.ts'
import type { Ctx } from '../../http/context.ts'
import { businessDate } from '../../http/dates.ts'
import { endpoint } from '../../http/endpoint.ts'
import type { Guard } from '../../http/guards.ts'
import { Refusal } from '../../http/refusal.ts'
import { type Route, row } from '../../http/routes.ts'
import { hasOpeningEntry } from '../journal/queries.ts'
import { type FiscalYear, fiscalYears, getEffectiveFiscalYear, inActiveYear } from './context.ts'
import { nearestDayInYears } from './missingYear.ts'
import { isBroughtForward, isStockOpened } from './openingFigures.ts'
import { periodsOfYear } from './periods.ts'
import { assertOpenFor, type GateKind, isOpenFor } from './postingGate.ts'
import { contains } from './ranges.ts'

/** A document or entry that is cancelled or replaced. */
export interface UndoneDocument {
  id: string
  date: string
  /** What must be open on the day. */
  gate?: GateKind
  /**
   * Set for vouchers and entries. Their amounts count in the balances of the next year until it gets an opening entry,
   * whereas each year has its own stock.
   */
  isMoney?: boolean
  /**
   * The day that the user has chosen, as sent. For a replaced document it only tells whether a later year contains the
   * document, if the program can't know.
   */
  chosenDay?: unknown
  /** The day of the document that replaces this one. */
  replacedOn?: string | undefined
  /** Whether the document's goods were counted in a stocktaking between its date and `until`. */
  isCounted?: (until: string) => boolean
}

/** The day on which a document is undone: the one that the user has chosen, or else the default. */
export function cancellationDay(ctx: Ctx, undone: UndoneDocument): string {
  const chosen = undone.replacedOn ? undefined : businessDate(undone.chosenDay)
  if (!chosen) return defaultDay(ctx, undone)
  assertCanChoose(ctx, undone, chosen)
  return chosen
}

/**
 * Refuses a day that lies before the document or is closed. A later year cannot take the document back if its opening
 * balances were entered before the document, because these do not contain it.
 */
export function assertCanChoose(
  ctx: Ctx,
  { id, date, gate = 'VOUCHER_CANCELLATION' }: UndoneDocument,
  day: string,
): void {
  if (day < date) throw new Refusal(`تاريخ الإلغاء (${day}) لا يمكن أن يسبق تاريخ المستند (${date}).`)
  const years = fiscalYears(ctx.companyId)
  assertOpenFor(ctx, gate, day, { fiscalYearId: years.find((year) => contains(year, day))?.id })
  const own = years.find((year) => contains(year, date))
  if (!own || own.is_closed || day <= own.end_date) return
  if (isOpenedBetween(own, day) && isBroughtForward(own, id) === false)
    throw new Refusal(
      `سُجلت الأرصدة الافتتاحية قبل هذا المستند فلا تشمله. يرجى إلغاؤه في سنته، بتاريخ لا يتجاوز ${own.end_date}.`,
    )
}

/** Whether a later year has got an opening entry dated up to `day`. */
const isOpenedBetween = ({ company_id, end_date }: FiscalYear, day: string): boolean =>
  hasOpeningEntry(company_id, { start_date: addDays(end_date, 1), end_date: day })

/**
 * The date on which a document is cancelled: today, so that the cancellation comes after later stocktakings.
 * If the company still works in a past year, or the current year is missing, a document of the old year is
 * cancelled on that year's last day; otherwise this year's stock and balances would be wrong. Never earlier
 * than the document itself. If `gate` is given, a day other than today must be open for it.
 */
export function defaultCancellationDay(ctx: Ctx, documentDate: string, gate?: GateKind): string {
  const { companyId, clientLocalDate: today } = ctx
  const year = getEffectiveFiscalYear(companyId)
  return year && contains(year, documentDate) && year.end_date < today
    ? dayNotBefore(ctx, documentDate, year.end_date, gate)
    : currentDay(ctx, documentDate, gate)
}

/** Today, or the nearest day of an existing year. */
const currentDay = (ctx: Ctx, documentDate: string, gate?: GateKind): string =>
  dayNotBefore(ctx, documentDate, nearestDayInYears(ctx.companyId, ctx.clientLocalDate), gate)

/** The given day, or that of the document if it is later. Unless it is today, it must be open for the `gate`. */
function dayNotBefore(ctx: Ctx, documentDate: string, earliest: string, gate?: GateKind): string {
  const day = documentDate > earliest ? documentDate : earliest
  if (gate && day !== ctx.clientLocalDate) assertOpenFor(ctx, gate, day)
  ctx.writtenDays.add(day)
  return day
}

/**
 * The date on which a document or entry is cancelled, considering later years and replacements.
 *
 * A document of an earlier year is cancelled in that year, if the year allows it and no later opening
 * balances contain the document. If they don't contain its goods and the year is closed, the user has to decide.
 */
function defaultDay(ctx: Ctx, undone: UndoneDocument): string {
  const { id, date, gate, isMoney, chosenDay, replacedOn } = undone
  const own = fiscalYears(ctx.companyId).find((year) => contains(year, date))
  const dayInOwnYear = own && replacedOn && dayOfReplaced(ctx, own, { ...undone, replacedOn })
  if (dayInOwnYear) return dayInOwnYear
  const isInBalances = isMoney && own && !isOpenedBetween(own, ctx.clientLocalDate)
  if (!own || isInBalances || !isOfEarlierYear(ctx, own, id)) return defaultCancellationDay(ctx, date, gate)

  const isOpen = isOpenFor(ctx, gate ?? 'ENTRY_REVERSAL', own.end_date, own)
  if ((isOpen || isStockOpened(own, id)) && !isInLaterYear(ctx, own, undone)) {
    if (isOpen) return own.end_date
    const answer = businessDate(chosenDay)
    if (!answer || answer <= own.end_date) throw closedRefusal(ctx, own)
  }
  return currentDay(ctx, date, gate)
}

/**
 * A replaced document is cancelled on its own date, so that no month contains it any more. If a closed month
 * or a stocktaking already includes it, the cancellation is dated later: on the date of the replacement if
 * both are in the same year, so that a year never gets only half of the correction. Undefined if the document
 * is cancelled like one that is not replaced.
 */
function dayOfReplaced(
  ctx: Ctx,
  own: FiscalYear,
  undone: UndoneDocument & { replacedOn: string },
): string | undefined {
  const { id, date, gate = 'ENTRY_REVERSAL', replacedOn, isCounted } = undone
  const isOpen = (day: string) => isOpenFor(ctx, gate, day, own)
  const isEarlier = isOfEarlierYear(ctx, own, id)
  const isReplacedInYear = contains(own, replacedOn)
  const nextDay: string = isReplacedInYear ? replacedOn : isEarlier ? own.end_date : ctx.clientLocalDate
  const later = nextDay > date ? nextDay : date
  const isReported = periodsOfYear(own.id).some(
    ({ status, start_date, end_date }) => status !== 'OPEN' && end_date >= date && start_date <= later,
  )
  const isAlreadyCounted = later > date && (isReported || isCounted?.(later))
  const isSeparate = isEarlier && !isReplacedInYear
  if (!isAlreadyCounted && isOpen(date) && !(isSeparate && isInLaterYear(ctx, own, undone))) return date
  if (!isReplacedInYear) return undefined
  if (isOpen(later)) return later
  if (!isEarlier) return undefined
  assertOpenFor(ctx, gate, own.end_date)
  return own.end_date
}

/** For a document whose own month or year is closed, and whose goods the next year has opened without. */
const closedRefusal = (ctx: Ctx, { end_date }: FiscalYear): Refusal =>
  new Refusal(
    `لا يشمل مخزون السنة التالية هذا المستند، وفترته المحاسبية مغلقة. ألغه بتاريخ ${end_date} بعد إعادة فتحها، أو بتاريخ ${nearestDayInYears(ctx.companyId, ctx.clientLocalDate)} إن كان يشمله.`,
    { code: 'CANCELLATION_DAY' },
  )

/**
 * Whether the document's year has ended and a later one has begun. A company that works in an ended year may already have
 * opened the next one: late sales can only be entered while their year is active.
 */
function isOfEarlierYear(
  { companyId, clientLocalDate: today }: Ctx,
  own: FiscalYear,
  documentId: string,
): boolean {
  const isActive = own.id === getEffectiveFiscalYear(companyId)?.id
  return own.end_date < today && (!isActive || isOpenedBetween(own, today) || isStockOpened(own, documentId))
}

/** Whether a later year contains the document. If the program can't know, the user has to choose the day. */
function isInLaterYear(
  ctx: Ctx,
  own: FiscalYear,
  { id, chosenDay, replacedOn }: Pick<UndoneDocument, 'id' | 'chosenDay' | 'replacedOn'>,
): boolean {
  const isContained = isBroughtForward(own, id)
  if (isContained !== undefined) return isContained
  const answer = businessDate(chosenDay)
  if (answer) return answer > own.end_date
  const today = nearestDayInYears(ctx.companyId, ctx.clientLocalDate)
  const document = replacedOn ? 'المستند الخاطئ' : 'هذا المستند'
  throw new Refusal(
    `هل تشمل الأرصدة الافتتاحية للسنة التالية ${document}؟ ألغه بتاريخ ${own.end_date} إن كانت لا تشمله، أو بتاريخ ${today} إن كانت تشمله.`,
    { code: 'CANCELLATION_DAY' },
  )
}

/**
 * Refuses if the dialog has shown another default day (`proposed_date`) than the one that applies now, because a
 * colleague has entered opening balances meanwhile, for example.
 */
export function assertProposedDay(ctx: Ctx, undone: UndoneDocument | undefined): void {
  const proposed = businessDate(ctx.body.proposed_date)
  const day = undone && proposed && cancellationDay(ctx, undone)
  if (day && day !== proposed)
    throw new Refusal(
      `تغيّر تاريخ الإلغاء الصحيح بعد أن فتحت هذه النافذة: أصبح ${day} بدلاً من ${proposed}. راجعه ثم أكّد من جديد.`,
      { code: 'CANCELLATION_DAY', remedy: { day } },
    )
}

/** What a dialog needs to know before it asks for the day on which a document is undone. */
export interface ProposedDay {
  documentDate: string
  isOfEarlierYear: boolean
  /** The default. If it is missing, the user has to choose a day, for this reason. */
  day?: string
  reason?: string
}

function proposeDay(ctx: Ctx, undone: UndoneDocument): ProposedDay {
  const own = fiscalYears(ctx.companyId).find((year) => contains(year, undone.date))
  const facts = {
    documentDate: undone.date,
    isOfEarlierYear: own !== undefined && isOfEarlierYear(ctx, own, undone.id),
  }
  try {
    const day = cancellationDay(ctx, undone)
    // The dialogs of vouchers and entries send the shown day back as the chosen one.
    if (undone.isMoney) assertCanChoose(ctx, undone, day)
    return { ...facts, day }
  } catch (error) {
    if (error instanceof Refusal) return { ...facts, reason: error.message }
    throw error
  } finally {
    // Nothing was written, so the answer must not say in which year it is.
    ctx.writtenDays.clear()
  }
}

/**
 * The route that tells the default day for undoing a document. `path` is that of the documents; `find` may throw a
 * refusal if the document does not exist.
 */
export const cancellationDayRow = (
  path: string,
  guard: Guard,
  find: (ctx: Ctx) => UndoneDocument | undefined,
): Route =>
  row(
    'GET',
    `${path}/:id/cancellation-day`,
    guard,
    endpoint(
      inActiveYear((ctx: Ctx) => {
        const undone = find(ctx)
        return undone && proposeDay(ctx, undone)
      }),
      { missing: 'المستند غير موجود.' },
    ),
  )
