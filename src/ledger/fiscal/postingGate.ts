/**
 * Decides whether an operation can be posted on a day. `GATES` lists what must be open for each kind of
 * operation. The checks have files of their own: `missingYear.ts` and `openYear.ts` for the year,
 * `openPeriod.ts` for the period, and `existingPeriod.ts` for operations that create no period.
 */
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { FiscalYear } from './context.ts'
import { findExistingPeriod } from './existingPeriod.ts'
import { assertInYear } from './missingYear.ts'
import { type PeriodOptions, requireOpenPeriod } from './openPeriod.ts'
import { assertYearOpen } from './openYear.ts'
import type { AccountingPeriod } from './periods.ts'

interface Gate {
  /**
   * What has to be open on the day:
   * - NOTHING: nothing, but its year must exist.
   * - YEAR: the effective year and the year of the day.
   * - PERIOD: also the period of the day. It is created if missing, and assigned to the entry.
   * - KNOWN_PERIOD: year and period, as far as they exist.
   */
  asks: 'NOTHING' | 'YEAR' | 'PERIOD' | 'KNOWN_PERIOD'
  /** A plan posts nothing and appears in no list of a year, so its year may still be missing. */
  isPlan?: true
  /** Replaces the default message for a closed year, and for a closed period with KNOWN_PERIOD. */
  refusal?: string
}

/** What must be open on the day of a document, by kind of operation. */
const GATES = {
  // Drafts and plans move nothing yet. Posting them is checked separately.
  TRADE_DRAFT: { asks: 'YEAR' },
  PRODUCTION_PLAN: { asks: 'YEAR', isPlan: true },
  PRODUCTION_RELEASE: { asks: 'KNOWN_PERIOD', isPlan: true },

  // The company itself chooses the day. A closed month has been reported with its sales and returns.
  SALES_INVOICE: { asks: 'PERIOD' },
  SALES_RETURN: { asks: 'PERIOD' },
  PURCHASE_RETURN: { asks: 'PERIOD' },

  // Others determine the day and may report it late: the supplier, the bank, or a stocktaking.
  PURCHASE_INVOICE: { asks: 'YEAR' },
  VOUCHER: { asks: 'YEAR' },
  STOCK: { asks: 'YEAR' },

  // The money has already been spent, whatever has been closed since.
  EXPENSE: { asks: 'NOTHING' },

  // Production may run before the company has a fiscal year, and does not create one.
  PRODUCTION_ORDER: { asks: 'KNOWN_PERIOD' },
  // Ending an order posts labour and overhead that have not been recorded yet.
  PRODUCTION_END: { asks: 'YEAR' },

  // A closed month has been reported with the value of its goods.
  COST_CHANGE: {
    asks: 'KNOWN_PERIOD',
    refusal: 'لا يمكن تغيير تكلفة صنف له رصيد، لأن الفترة المحاسبية الحالية مغلقة.',
  },

  // Manual entries are first checked for a closed year, and then, as ENTRY, for their period.
  ENTRY_CREATION: {
    asks: 'YEAR',
    refusal: 'لا يمكن إنشاء أو تسجيل قيود يومية أو قيود تسوية في سنة مالية مغلقة.',
  },
  ENTRY_POSTING: {
    asks: 'YEAR',
    refusal: 'لا يمكن ترحيل قيود يومية أو قيود تسوية في سنة مالية مغلقة.',
  },
  ENTRY: { asks: 'PERIOD' },
  // A mistake in a closed month must remain correctable.
  ENTRY_REVERSAL: { asks: 'YEAR', refusal: 'لا يمكن عكس أو تعديل قيود يومية في سنة مالية مغلقة.' },

  // Payroll and advance entries also pass ENTRY, which requires an open period.
  PAYROLL_RUN: {
    asks: 'YEAR',
    isPlan: true,
    refusal: 'لا يمكن إنشاء مسير رواتب في سنة مالية مغلقة.',
  },
  PAYROLL_POSTING: { asks: 'YEAR', refusal: 'لا يمكن ترحيل مسير رواتب في سنة مالية مغلقة.' },
  PAYROLL_SETTLEMENT: { asks: 'YEAR', refusal: 'لا يمكن صرف مسير رواتب في سنة مالية مغلقة.' },
  PAYROLL_REVERSAL: { asks: 'YEAR', refusal: 'لا يمكن عكس أو إلغاء مسير رواتب في سنة مالية مغلقة.' },
  ADVANCE_REQUEST: {
    asks: 'YEAR',
    isPlan: true,
    refusal: 'لا يمكن تسجيل طلب سلفة موظف في سنة مالية مغلقة.',
  },
  ADVANCE_DISBURSEMENT: { asks: 'YEAR', refusal: 'لا يمكن صرف سلفة موظف في سنة مالية مغلقة.' },
} satisfies Record<string, Gate>

export type GateKind = keyof typeof GATES

/** The year and period to assign to an entry, if its gate requires them. */
export interface PostingPeriod {
  fiscalYear?: FiscalYear
  period?: AccountingPeriod
}

/** KNOWN_PERIOD needs no full request, because a closed period cannot be approved there. */
type PostingContext = Pick<Ctx, 'companyId' | 'clientLocalDate'> & Partial<Pick<Ctx, 'writtenDays'>>

/** Refuses an operation on a day for which the year or period is closed, or the year is missing. */
export function assertOpenFor<Kind extends GateKind>(
  ctx: Kind extends 'PRODUCTION_ORDER' | 'COST_CHANGE' ? PostingContext : Ctx,
  kind: Kind,
  date?: string | null,
  options: PeriodOptions = {},
): PostingPeriod {
  const gate: Gate = GATES[kind]
  if (date && !gate.isPlan) {
    assertInYear(ctx.companyId, date)
    ctx.writtenDays?.add(date.slice(0, 10))
  }
  if (gate.asks === 'PERIOD') return requireOpenPeriod(ctx as Ctx, date, options)
  if (gate.asks === 'KNOWN_PERIOD')
    return findExistingPeriod(ctx.companyId, date ?? ctx.clientLocalDate, gate.refusal)
  if (gate.asks === 'YEAR') assertYearOpen(ctx.companyId, date, gate.refusal)
  return {}
}

/**
 * Whether an operation is possible on a day of the given year, which need not be the active one. Does not ask
 * for approval.
 */
export function isOpenFor(ctx: Ctx, kind: GateKind, date: string, { id }: FiscalYear): boolean {
  try {
    assertOpenFor(ctx, kind, date, { fiscalYearId: id })
    return true
  } catch (error) {
    if (error instanceof Refusal) return false
    throw error
  }
}
