import { db } from '../../db/connections.ts'
import type { FiscalYear } from './context.ts'
import { type AccountingPeriod, requirePeriod, requireYearOf } from './periods.ts'

export interface Finding {
  message: string
  /** Numbers of the affected documents. */
  details?: string
}

export interface PeriodCloseCheck {
  canClose: boolean
  period: AccountingPeriod
  fiscalYear: FiscalYear
  blockingReasons: Finding[]
  blockingErrors: string[]
  warnings: Finding[]
  stats: {
    draftEntriesCount: number
    unbalancedEntriesCount: number
    postedEntriesCount: number
    draftSalesCount: number
    draftPurchasesCount: number
  }
}

const MAX_NUMBERS_SHOWN = 10

export function validatePeriodPreClosing(companyId: string, periodId: string): PeriodCloseCheck {
  const period = requirePeriod(companyId, periodId)
  const fiscalYear = requireYearOf(period)
  const drafts = entriesOf(period, "status = 'DRAFT'")
  const unbalanced = entriesOf(period, 'ROUND(ABS(total_debit - total_credit), 4) > 0.01')
  const draftSales = draftInvoicesOf(period, 'sales_invoices')
  const draftPurchases = draftInvoicesOf(period, 'purchase_invoices')

  const blockingReasons: Finding[] = [
    period.status === 'LOCKED' && {
      message: `الفترة المحاسبية (${period.name}) مقفلة نهائياً (LOCKED) ولا يمكن تغيير حالتها.`,
    },
    fiscalYear.is_closed === 1 && {
      message: `السنة المالية (${fiscalYear.name}) مقفلة نهائياً، ولا يمكن تعديل أو إغلاق الفترات التابعة لسنة مغلقة.`,
    },
    drafts.length > 0 && {
      message: `يوجد عدد (${drafts.length}) قيود يومية مسودة (غير مرحلة) تقع ضمن نطاق هذه الفترة. يجب ترحيل القيود أو حذفها قبل إغلاق الفترة لضمان اكتمال السجلات المحاسبية.`,
      details: joinNumbers(drafts),
    },
    unbalanced.length > 0 && {
      message: `يوجد عدد (${unbalanced.length}) قيود يومية غير متوازنة محاسبياً (المدين != الدائن) ضمن هذه الفترة.`,
      details: joinNumbers(unbalanced),
    },
  ].filter((finding) => finding !== false)
  const warnings: Finding[] = [
    draftSales.length > 0 && {
      message: `يوجد عدد (${draftSales.length}) مسودات فواتير مبيعات غير مرحلة ضمن تاريخ الفترة.`,
      details: joinNumbers(draftSales),
    },
    draftPurchases.length > 0 && {
      message: `يوجد عدد (${draftPurchases.length}) مسودات فواتير مشتريات غير مرحلة ضمن تاريخ الفترة.`,
      details: joinNumbers(draftPurchases),
    },
  ].filter((finding) => finding !== false)

  return {
    canClose: blockingReasons.length === 0,
    period,
    fiscalYear,
    blockingReasons,
    blockingErrors: blockingReasons.map(({ message }) => message),
    warnings,
    stats: {
      draftEntriesCount: drafts.length,
      unbalancedEntriesCount: unbalanced.length,
      postedEntriesCount: entriesOf(period, "status = 'POSTED'").length,
      draftSalesCount: draftSales.length,
      draftPurchasesCount: draftPurchases.length,
    },
  }
}

/** Numbers of the entries that are assigned to the period or dated in it. */
function entriesOf({ id, company_id, start_date, end_date }: AccountingPeriod, condition: string): string[] {
  return db
    .all<{ entry_number: string }>(
      `SELECT entry_number FROM journal_entries
       WHERE company_id = ? AND (period_id = ? OR date BETWEEN ? AND ?) AND ${condition}
       ORDER BY entry_number`,
      company_id,
      id,
      start_date,
      end_date,
    )
    .map(({ entry_number }) => entry_number)
}

function draftInvoicesOf(
  { company_id, start_date, end_date }: AccountingPeriod,
  table: 'sales_invoices' | 'purchase_invoices',
): string[] {
  return db
    .all<{ invoice_number: string }>(
      `SELECT invoice_number FROM ${table}
       WHERE company_id = ? AND invoice_date BETWEEN ? AND ? AND status = 'DRAFT' ORDER BY invoice_number`,
      company_id,
      start_date,
      end_date,
    )
    .map(({ invoice_number }) => invoice_number)
}

/** The first document numbers, as a text. */
export const joinNumbers = (numbers: readonly string[]): string =>
  numbers.slice(0, MAX_NUMBERS_SHOWN).join('، ') + (numbers.length > MAX_NUMBERS_SHOWN ? ' …' : '')
