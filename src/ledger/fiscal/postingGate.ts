import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { FiscalYear } from './context.ts'
import { knownPlace } from './knownPlace.ts'
import { assertInYear } from './missingYear.ts'
import { openPlace, type PlaceOptions } from './openPlace.ts'
import { assertYearOpen } from './openYear.ts'
import type { AccountingPeriod } from './periods.ts'

export type { PlaceOptions } from './openPlace.ts'

interface Gate {
  /**
   * NOTHING: its year must only be there. YEAR: the year that the company works in, and that of the day. PERIOD: also the
   * period of the day, which is made if need be and which the entry is stamped with. KNOWN_PERIOD: year and period as far as
   * the company has them.
   */
  asks: 'NOTHING' | 'YEAR' | 'PERIOD' | 'KNOWN_PERIOD'
  /** Nothing is written into the books, and no list of a year shows it: so its year may be added later. */
  isPlan?: true
  /** Said of a closed year, and of a closed known period, in place of the usual words. */
  refusal?: string
}

/** What must be open on the day of a document, by what happens to it. */
const GATES = {
  // What is written down moves nothing yet. Its posting is asked again.
  TRADE_DRAFT: { asks: 'YEAR' },
  PRODUCTION_PLAN: { asks: 'YEAR', isPlan: true },
  PRODUCTION_RELEASE: { asks: 'KNOWN_PERIOD', isPlan: true },

  // The company chooses their day itself, and a closed month has been reported with what was sold and given back in it.
  SALES_INVOICE: { asks: 'PERIOD' },
  SALES_RETURN: { asks: 'PERIOD' },
  PURCHASE_RETURN: { asks: 'PERIOD' },

  // Others choose the day, and tell of it when the month may be closed: the supplier, the bank, whoever counts a store.
  PURCHASE_INVOICE: { asks: 'YEAR' },
  VOUCHER: { asks: 'YEAR' },
  STOCK: { asks: 'YEAR' },

  // It has been paid already, whatever has been closed since.
  EXPENSE: { asks: 'NOTHING' },

  // A workshop may run before anybody has set up a year, and no movement of it sets up one.
  PRODUCTION_ORDER: { asks: 'KNOWN_PERIOD' },
  // With its end an order is booked what nobody has entered of its labour and overhead.
  PRODUCTION_END: { asks: 'YEAR' },

  // A closed month has been reported with what its goods were worth.
  COST_CHANGE: {
    asks: 'KNOWN_PERIOD',
    refusal: 'لا يمكن تغيير تكلفة صنف له رصيد، لأن الفترة المحاسبية الحالية مغلقة.',
  },

  // Whoever writes by hand is told of a closed year before anything else, and then asked for the place of the entry.
  ENTRY_CREATION: {
    asks: 'YEAR',
    refusal: 'لا يمكن إنشاء أو تسجيل قيود يومية أو قيود تسوية في سنة مالية مغلقة.',
  },
  ENTRY_POSTING: {
    asks: 'YEAR',
    refusal: 'لا يمكن ترحيل قيود يومية أو قيود تسوية في سنة مالية مغلقة.',
  },
  ENTRY: { asks: 'PERIOD' },
  // A mistake in a closed month must not stay in the books.
  ENTRY_REVERSAL: { asks: 'YEAR', refusal: 'لا يمكن عكس أو تعديل قيود يومية في سنة مالية مغلقة.' },

  // Their entries pass the gate of all entries as well, which asks for the period.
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

/** The year and period that an entry is stamped with, as far as its gate asks for them. */
export interface PostingPlace {
  fiscalYear?: FiscalYear
  period?: AccountingPeriod
}

/** Whoever asks for a known period takes nobody's consent to a closed one, and needs no request that could bring one. */
type Author = Pick<Ctx, 'companyId' | 'clientLocalDate'> & Partial<Pick<Ctx, 'writtenDays'>>

/** Refuses a day on which nothing of this kind may happen any more, or not yet: its year is still missing. */
export function assertOpenFor<Kind extends GateKind>(
  ctx: Kind extends 'PRODUCTION_ORDER' | 'COST_CHANGE' ? Author : Ctx,
  kind: Kind,
  date?: string | null,
  options: PlaceOptions = {},
): PostingPlace {
  const { asks, isPlan, refusal }: Gate = GATES[kind]
  if (date && !isPlan) {
    assertInYear(ctx.companyId, date)
    ctx.writtenDays?.add(date.slice(0, 10))
  }
  if (asks === 'PERIOD') return openPlace(ctx as Ctx, date, options)
  if (asks === 'KNOWN_PERIOD') return knownPlace(ctx.companyId, date ?? ctx.clientLocalDate, refusal)
  if (asks === 'YEAR') assertYearOpen(ctx.companyId, date, refusal)
  return {}
}

/** Whether it may happen on a day of a year, also of one that the company no longer works in. Nobody is asked for his consent. */
export function isOpenFor(ctx: Ctx, kind: GateKind, date: string, { id }: FiscalYear): boolean {
  try {
    assertOpenFor(ctx, kind, date, { fiscalYearId: id })
    return true
  } catch (error) {
    if (error instanceof Refusal) return false
    throw error
  }
}
