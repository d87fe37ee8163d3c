/**
 * Decides whether an operation can be posted on a day. `GATES` lists what must be open for each kind of
 * operation. The checks have files of their own: `missingYear.ts` and `openYear.ts` for the year,
 * `openPeriod.ts` for the period, and `existingPeriod.ts` for operations that create no period.
 */
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { FiscalYear } from './context.ts'
import { assertKnownPeriodOpen } from './existingPeriod.ts'
import { assertInYear } from './missingYear.ts'
import { type PeriodOptions, requireOpenPeriod } from './openPeriod.ts'
import { assertYearOpen } from './openYear.ts'
import type { AccountingPeriod } from './periods.ts'

interface Gate {
  /**
   * What has to be open on the day:
   * - NOTHING: nothing, but its year must exist.
   * - YEAR: the effective year and the year of the day.
   * - PERIOD: also the period of the day, which is assigned to the entry. A company's first year is created if missing.
   * - KNOWN_PERIOD: year and period, as far as they exist.
   */
  requires: 'NOTHING' | 'YEAR' | 'PERIOD' | 'KNOWN_PERIOD'
  /** A plan posts nothing and appears in no list of a year, so its year may still be missing. */
  isPlan?: true
  /** Replaces the default message for a closed year, and for a closed period with KNOWN_PERIOD. */
  refusal?: string
}

/** What must be open on the day of a document, by kind of operation. */
const GATES = {
  // Drafts and plans move nothing yet. Posting them is checked separately.
  TRADE_DRAFT: { requires: 'YEAR' },
  PRODUCTION_PLAN: { requires: 'YEAR', isPlan: true },
  PRODUCTION_RELEASE: { requires: 'KNOWN_PERIOD', isPlan: true },

  // The company itself chooses the day. A closed month has been reported with its sales and returns.
  SALES_INVOICE: { requires: 'PERIOD' },
  SALES_RETURN: { requires: 'PERIOD' },
  PURCHASE_RETURN: { requires: 'PERIOD' },

  // Others determine the day and may report it late: the supplier, the bank, or a stocktaking.
  PURCHASE_INVOICE: { requires: 'YEAR' },
  VOUCHER: { requires: 'YEAR' },
  STOCK: { requires: 'YEAR' },

  // The money has already been spent, whatever has been closed since.
  EXPENSE: { requires: 'NOTHING' },

  // Production may run before the company has a fiscal year, and does not create one.
  PRODUCTION_ORDER: { requires: 'KNOWN_PERIOD' },
  // Ending an order posts labour and overhead that have not been recorded yet.
  PRODUCTION_END: { requires: 'YEAR' },

  // A closed month has been reported with the value of its goods.
  COST_CHANGE: {
    requires: 'KNOWN_PERIOD',
    refusal: 'لا يمكن تغيير تكلفة صنف له رصيد، لأن الفترة المحاسبية الحالية مغلقة.',
  },

  // Manual entries are first checked for a closed year, and then, as ENTRY, for their period.
  ENTRY_CREATION: {
    requires: 'YEAR',
    refusal: 'لا يمكن إنشاء أو تسجيل قيود يومية أو قيود تسوية في سنة مالية مغلقة.',
  },
  ENTRY_POSTING: {
    requires: 'YEAR',
    refusal: 'لا يمكن ترحيل قيود يومية أو قيود تسوية في سنة مالية مغلقة.',
  },
  ENTRY: { requires: 'PERIOD' },
  // A mistake in a closed month must remain correctable.
  ENTRY_REVERSAL: { requires: 'YEAR', refusal: 'لا يمكن عكس أو تعديل قيود يومية في سنة مالية مغلقة.' },

  // For a day that the user has chosen. A closed month has been reported with its cash.
  VOUCHER_CANCELLATION: {
    requires: 'KNOWN_PERIOD',
    refusal:
      'لا يمكن الإلغاء في يوم فترته المحاسبية مغلقة. يرجى اختيار يوم في فترة مفتوحة، أو إعادة فتح الفترة.',
  },

  // Payroll and advance entries also pass ENTRY, which requires an open period.
  PAYROLL_RUN: {
    requires: 'YEAR',
    isPlan: true,
    refusal: 'لا يمكن إنشاء مسير رواتب في سنة مالية مغلقة.',
  },
  PAYROLL_POSTING: { requires: 'YEAR', refusal: 'لا يمكن ترحيل مسير رواتب في سنة مالية مغلقة.' },
  PAYROLL_SETTLEMENT: { requires: 'YEAR', refusal: 'لا يمكن صرف مسير رواتب في سنة مالية مغلقة.' },
  PAYROLL_REVERSAL: { requires: 'YEAR', refusal: 'لا يمكن عكس أو إلغاء مسير رواتب في سنة مالية مغلقة.' },
  ADVANCE_REQUEST: {
    requires: 'YEAR',
    isPlan: true,
    refusal: 'لا يمكن تسجيل طلب سلفة موظف في سنة مالية مغلقة.',
  },
  ADVANCE_DISBURSEMENT: { requires: 'YEAR', refusal: 'لا يمكن صرف سلفة موظف في سنة مالية مغلقة.' },
} satisfies Record<string, Gate>

export type GateKind = keyof typeof GATES

/** The year and period to assign to an entry, if its gate requires them. */
export interface PostingPeriod {
  fiscalYear?: FiscalYear
  period?: AccountingPeriod
}

/** KNOWN_PERIOD needs no full request, because a closed period cannot be approved there. */
type PostingContext = Pick<Ctx, 'companyId' | 'clientLocalDate'> & Partial<Pick<Ctx, 'writtenDays'>>

/**
 * Refuses an operation on a day for which the year or period is closed, or the year is missing. Otherwise the day counts
 * as written.
 */
export function assertOpenFor<Kind extends GateKind>(
  ctx: Kind extends 'PRODUCTION_ORDER' | 'COST_CHANGE' ? PostingContext : Ctx,
  kind: Kind,
  date?: string | null,
  options: PeriodOptions = {},
): PostingPeriod {
  const { isPlan }: Gate = GATES[kind]
  const postingPeriod = assertCouldPost(ctx as Ctx, kind, date, options)
  if (date && !isPlan) ctx.writtenDays?.add(date.slice(0, 10))
  return postingPeriod
}

/** Like `assertOpenFor`, for a day on which nothing may be written in the end. */
export function assertCouldPost(
  ctx: Ctx,
  kind: GateKind,
  date?: string | null,
  options: PeriodOptions = {},
): PostingPeriod {
  const gate: Gate = GATES[kind]
  if (date && !gate.isPlan) assertInYear(ctx.companyId, date)
  if (gate.requires === 'PERIOD') return requireOpenPeriod(ctx, date, options)
  if (gate.requires === 'KNOWN_PERIOD')
    return assertKnownPeriodOpen(ctx.companyId, date ?? ctx.clientLocalDate, gate.refusal)
  if (gate.requires === 'YEAR') assertYearOpen(ctx.companyId, date, gate.refusal)
  return {}
}

/**
 * Whether an operation is possible on a day of the given year, which need not be the active one. Does not ask
 * for approval.
 */
export function isOpenFor(ctx: Ctx, kind: GateKind, date: string, { id }: FiscalYear): boolean {
  try {
    assertCouldPost(ctx, kind, date, { fiscalYearId: id })
    return true
  } catch (error) {
    if (error instanceof Refusal) return false
    throw error
  }
}
