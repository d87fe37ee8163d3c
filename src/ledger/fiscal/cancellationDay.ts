import { addDays } from '../../../core/dates.ts'
import type { Ctx } from '../../http/context.ts'
import { businessDate } from '../../http/dates.ts'
import { endpoint } from '../../http/endpoint.ts'
import type { Guard } from '../../http/guards.ts'
import { Refusal } from '../../http/refusal.ts'
import { type Route, route } from '../../http/routes.ts'
import { hasOpeningEntry } from '../journal/queries.ts'
import { type FiscalYear, fiscalYears, getEffectiveFiscalYear, inActiveYear, yearAfter } from './context.ts'
import { nearestDayInYears } from './missingYear.ts'
import { areProductsReceived, isBroughtForward } from './openingFigures.ts'
import { periodsOfYear } from './periods.ts'
import { assertCouldPost, type GateKind, isOpenFor } from './postingGate.ts'
import { contains, overlap } from './ranges.ts'

/*
 * On which day is a document undone if the user chooses none? A cancellation changes the stock and balances of the fiscal
 * year in which it is dated. A document is "brought forward" if the next year has opened with its goods or amounts. Then
 * the cancellation belongs in the next year, otherwise in the document's own year:
 *
 * | Document                                      | Day of the cancellation                                             |
 * | --------------------------------------------- | ------------------------------------------------------------------- |
 * | of the active year, or one that is not over   | today, or the year's last day if it is over                         |
 * | of an earlier year, brought forward           | today                                                               |
 * | of an earlier year, not brought forward       | the last day of its own year                                        |
 * | the same, but that day is closed              | today; if the next year has received its products, the user decides |
 * | of an earlier year, if the figures don't tell | the user decides                                                    |
 * | replaced by a corrected one                   | its own date; that of the corrected one if a month is closed or the |
 * |                                               | goods are counted in between: see `dayOfReplaced`                   |
 *
 * If the user has to decide, the request is refused with a question (`CANCELLATION_DAY`), and he sends it again with a day.
 * Dialogs ask for the default day beforehand, by `cancellationDayRoute`.
 *
 * An active year that is over counts as an earlier one once the next year has an opening entry or has received products of
 * the document.
 *
 * `openingFigures.ts` finds out whether goods were brought forward. Vouchers and entries always are until the next year gets
 * an opening entry, and then only if they were posted before it.
 *
 * The document's own month may be closed. Only the day of the cancellation must be open: for a sale its month, for a
 * purchase only its year. `GATES` in `postingGate.ts` has all kinds.
 *
 * Example: 50 pieces were left in December, and a purchase of 20 more was entered by mistake. If the next year has opened
 * with 70 pieces, the purchase is voided today, and 50 remain. If it has opened with 50, the purchase is voided on
 * 31 December, and the next year keeps its 50.
 */

/** A document or entry to cancel or to replace. */
export interface DocumentToUndo {
  id: string
  date: string
  /** What must be open on the day. Vouchers have none: today only needs an open year, any other day an open month. */
  gate?: GateKind
  /**
   * Set for vouchers and entries. Their amounts count in the balances of the next year until it gets an opening entry,
   * whereas each year has its own stock.
   */
  isMoney?: boolean
  /** The day that the user has chosen, as sent. For a replaced document, it is only an answer: see `answerOf`. */
  chosenDay?: unknown
  /** The day of the document that replaces this one. */
  replacedOn?: string | undefined
  /** Whether the document's goods were counted between its date and `until`. */
  isCounted?: (until: string) => boolean
}

/** The day on which a document is undone: the one that the user has chosen, or else the default. Adds it to `writtenDays`. */
export function cancellationDay(ctx: Ctx, toUndo: DocumentToUndo): string {
  const day = findDay(ctx, toUndo)
  ctx.writtenDays.add(day)
  return day
}

function findDay(ctx: Ctx, toUndo: DocumentToUndo): string {
  const chosen = toUndo.replacedOn ? undefined : businessDate(toUndo.chosenDay)
  if (chosen) {
    assertCanChoose(ctx, toUndo, chosen)
    return chosen
  }
  const day = defaultDay(ctx, toUndo)
  // A day other than today must be open like a chosen one, because a closed month has been reported with its cash.
  if (toUndo.isMoney && day !== ctx.clientLocalDate) {
    assertCouldPost(ctx, 'ENTRY_REVERSAL', day)
    assertCanChoose(ctx, toUndo, day)
  }
  return day
}

/** The day by the table above. */
function defaultDay(ctx: Ctx, toUndo: DocumentToUndo): string {
  const { id, date, gate, replacedOn } = toUndo
  const own = fiscalYears(ctx.companyId).find((year) => contains(year, date))
  const dayInOwnYear = own && replacedOn && dayOfReplaced(ctx, own, { ...toUndo, replacedOn })
  if (dayInOwnYear) return dayInOwnYear
  if (!own || !isYearSeparate(ctx, own, toUndo)) return todayOrYearEnd(ctx, date, gate)

  const isOpen = isOpenFor(ctx, gate ?? 'ENTRY_REVERSAL', own.end_date, own)
  if ((isOpen || areProductsReceived(own, id)) && !isBroughtForwardOrAsk(ctx, own, toUndo)) {
    if (isOpen) return own.end_date
    if (!answerOf(own, toUndo)) throw closedRefusal(ctx, own)
  }
  return currentDay(ctx, date, gate)
}

/**
 * A replaced document is undone on its own date, so that no month contains it any more. If a month up to the replacement is
 * closed, or the goods were counted in between, it is undone on the date of the replacement, so that cancellation and
 * replacement change the same year. If that date is closed too, a document of an earlier year is undone on the last day of
 * its year. Undefined if the other rows of the table apply, for example because the replacement lies in another year.
 */
function dayOfReplaced(
  ctx: Ctx,
  own: FiscalYear,
  toUndo: DocumentToUndo & { replacedOn: string },
): string | undefined {
  const { id, date, gate = 'ENTRY_REVERSAL', replacedOn, isCounted } = toUndo
  const isOpen = (day: string) => isOpenFor(ctx, gate, day, own)
  const isEarlier = isOfEarlierYear(ctx, own, id)
  const isReplacedInYear = contains(own, replacedOn)
  const otherDay: string = isReplacedInYear ? replacedOn : isEarlier ? own.end_date : ctx.clientLocalDate
  const laterDay = otherDay > date ? otherDay : date
  const hasClosedMonth = periodsOfYear(own.id).some(
    (period) => period.status !== 'OPEN' && overlap(period, { start_date: date, end_date: laterDay }),
  )
  const isClosedOrCounted = laterDay > date && (hasClosedMonth || isCounted?.(laterDay))
  const isMovedToOtherYear = isEarlier && !isReplacedInYear
  if (!isClosedOrCounted && isOpen(date) && !(isMovedToOtherYear && isBroughtForwardOrAsk(ctx, own, toUndo)))
    return date
  if (!isReplacedInYear) return undefined
  if (isOpen(laterDay)) return laterDay
  if (!isEarlier) return undefined
  assertCouldPost(ctx, gate, own.end_date)
  return own.end_date
}

/**
 * Today, so that the cancellation comes after later counts. If the document's year is over but still active, it is the last
 * day of that year, because the next year's stock and balances must not change. If no fiscal year contains today, it is the
 * nearest day of one. Never earlier than the document itself. If `gate` is given, a day other than today must be open for it.
 */
export function todayOrYearEnd(ctx: Ctx, documentDate: string, gate?: GateKind): string {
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
  if (gate && day !== ctx.clientLocalDate) assertCouldPost(ctx, gate, day)
  return day
}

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
  return (
    own.end_date < today &&
    (!isActive || hasLaterOpeningEntry(own, today) || areProductsReceived(own, documentId))
  )
}

/**
 * Whether a later year has its own stock or balances, so that the day decides which of the two years changes. Money counts
 * in later years too until one of them gets an opening entry.
 */
const isYearSeparate = (ctx: Ctx, own: FiscalYear, { id, isMoney }: DocumentToUndo): boolean =>
  isOfEarlierYear(ctx, own, id) && (!isMoney || hasLaterOpeningEntry(own, ctx.clientLocalDate))

/** Whether a later year has got an opening entry dated up to `day`. */
const hasLaterOpeningEntry = ({ company_id, end_date }: FiscalYear, day: string): boolean =>
  hasOpeningEntry(company_id, { start_date: addDays(end_date, 1), end_date: day })

/** Whether the document was brought forward. If the figures leave it open, a refusal asks the user. */
function isBroughtForwardOrAsk(ctx: Ctx, own: FiscalYear, toUndo: DocumentToUndo): boolean {
  const answer = isBroughtForward(own, toUndo.id) ?? answerOf(own, toUndo)
  if (answer !== undefined) return answer
  const today = nearestDayInYears(ctx.companyId, ctx.clientLocalDate)
  const document = toUndo.replacedOn ? 'المستند الخاطئ' : 'هذا المستند'
  throw new Refusal(
    `هل تشمل الأرصدة الافتتاحية في ${yearAfter(own)?.name} ${document}؟ ألغه بتاريخ ${own.end_date} إن كانت لا تشمله، أو بتاريخ ${today} إن كانت تشمله.`,
    { code: 'CANCELLATION_DAY' },
  )
}

/** The user's answer to that question: yes if the chosen day lies in a later year, no if in the document's own. */
function answerOf(own: FiscalYear, { chosenDay }: DocumentToUndo): boolean | undefined {
  const day = businessDate(chosenDay)
  return day ? day > own.end_date : undefined
}

/** The next year has opened without the document's goods, and the last day of the document's own year is closed. */
const closedRefusal = (ctx: Ctx, own: FiscalYear): Refusal =>
  new Refusal(
    `لا يشمل مخزون ${yearAfter(own)?.name} هذا المستند، وفترته المحاسبية مغلقة. ألغه بتاريخ ${own.end_date} بعد إعادة فتحها، أو بتاريخ ${nearestDayInYears(ctx.companyId, ctx.clientLocalDate)} إن كان يشمله.`,
    { code: 'CANCELLATION_DAY' },
  )

/**
 * Refuses a day that lies before the document or is closed. A later year cannot take the document back if its opening
 * balances were entered before the document, because these do not contain it.
 */
export function assertCanChoose(
  ctx: Ctx,
  { id, date, gate = 'VOUCHER_CANCELLATION' }: DocumentToUndo,
  day: string,
): void {
  if (day < date) throw new Refusal(`تاريخ الإلغاء (${day}) لا يمكن أن يسبق تاريخ المستند (${date}).`)
  const years = fiscalYears(ctx.companyId)
  assertCouldPost(ctx, gate, day, { fiscalYearId: years.find((year) => contains(year, day))?.id })
  const own = years.find((year) => contains(year, date))
  // If its own year is closed, only a later one can take the cancellation.
  if (!own || own.is_closed || day <= own.end_date) return
  if (hasLaterOpeningEntry(own, day) && isBroughtForward(own, id) === false)
    throw new Refusal(
      `سُجلت الأرصدة الافتتاحية قبل هذا المستند فلا تشمله. يرجى إلغاؤه في سنته، بتاريخ لا يتجاوز ${own.end_date}.`,
    )
}

/**
 * Refuses if the dialog has shown another default day (`proposed_date`) than the one that applies now, because a
 * colleague has entered opening balances meanwhile, for example.
 */
export function assertProposedDay(ctx: Ctx, toUndo: DocumentToUndo | undefined): void {
  const proposed = businessDate(ctx.body.proposed_date)
  const day = toUndo && proposed && findDay(ctx, toUndo)
  if (day && day !== proposed)
    throw new Refusal(
      `تغيّر تاريخ الإلغاء الصحيح بعد أن فتحت هذه النافذة: أصبح ${day} بدلاً من ${proposed}. راجعه ثم أكّد من جديد.`,
      { code: 'CANCELLATION_DAY', remedy: { day } },
    )
}

/** What a dialog needs to know before it asks for the day on which a document is undone. */
export interface ProposedDay {
  documentDate: string
  /** Whether the day decides which of two years changes. */
  isYearSeparate: boolean
  /** The default. If it is missing, the user has to choose a day, for this reason. */
  day?: string
  reason?: string
}

function proposeDay(ctx: Ctx, toUndo: DocumentToUndo): ProposedDay {
  const own = fiscalYears(ctx.companyId).find((year) => contains(year, toUndo.date))
  const facts = {
    documentDate: toUndo.date,
    isYearSeparate: own !== undefined && isYearSeparate(ctx, own, toUndo),
  }
  try {
    const day = findDay(ctx, toUndo)
    // The dialogs of vouchers and entries send the shown day back as the chosen one.
    if (toUndo.isMoney) assertCanChoose(ctx, toUndo, day)
    return { ...facts, day }
  } catch (error) {
    if (error instanceof Refusal) return { ...facts, reason: error.message }
    throw error
  }
}

/**
 * The route that tells the default day for undoing a document. `path` is that of the documents; `find` may throw a
 * refusal if the document does not exist.
 */
export const cancellationDayRoute = (
  path: string,
  guard: Guard,
  find: (ctx: Ctx) => DocumentToUndo | undefined,
): Route =>
  route(
    'GET',
    `${path}/:id/cancellation-day`,
    guard,
    endpoint(
      inActiveYear((ctx: Ctx) => {
        const toUndo = find(ctx)
        return toUndo && proposeDay(ctx, toUndo)
      }),
      { missing: 'المستند غير موجود.' },
    ),
  )
