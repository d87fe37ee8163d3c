/*
 * Closes and reopens fiscal years together with their periods. Both operations make their checks
 * first and throw a Refusal before the year or its periods are touched. One transaction then
 * changes the year, its periods and, where needed, the active year, and writes the audit row, so
 * that these succeed or fail together.
 */
import { requireApproval } from '../../access/approval.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import {
  type FiscalYear,
  fiscalYears,
  makeActive,
  notifyYearChange,
  requireFiscalYear,
  VIEWED_YEAR,
} from './context.ts'
import { joinNumbers } from './periodReview.ts'
import { assertMayReopen } from './reopening.ts'
import { auditYear } from './years.ts'

/** Closes a year and all its periods. Balances are not carried over: a user enters them in the next year. */
export function closeFiscalYear(ctx: Ctx, yearId: string): FiscalYear {
  const { companyId } = ctx
  // Without approval the request ends here, before the state of the year is read.
  requireApproval(ctx, { action: 'CLOSE_FISCAL_YEAR', entityType: 'FiscalYear', entityId: yearId })
  const year = requireFiscalYear(companyId, yearId)
  if (year.is_closed) throw new Refusal(`السنة المالية (${year.name}) مغلقة بالفعل.`)
  const drafts = draftEntries(year)
  if (drafts > 0) {
    throw new Refusal(
      `لا يمكن إغلاق السنة المالية لوجود (${drafts}) قيد مسودة غير مرحل. يرجى ترحيل أو حذف المسودات قبل الإغلاق.`,
    )
  }
  assertNoPaidDrafts(year)
  db.transaction(() => {
    changePeriodStatus(yearId, 'OPEN', 'CLOSED')
    db.run('UPDATE fiscal_years SET is_closed = 1, is_active = 0 WHERE id = ?', yearId)
    // The year was read before the update, so is_active still tells whether the active year was
    // closed. Closing any other year does not change which one is in use.
    if (year.is_active) notifyYearChange({ from: year })
    auditYear(ctx, 'CLOSE_FISCAL_YEAR', yearId)
  })
  // Read again, because the object from before the transaction still has the old flags and number
  // of open periods.
  return requireFiscalYear(companyId, yearId)
}

/** Reopens a year and its closed periods. It becomes active if the company has no other active year. */
export function reopenFiscalYear(ctx: Ctx, yearId: string): FiscalYear {
  const { companyId } = ctx
  assertMayReopen(ctx)
  requireApproval(ctx, { action: 'REOPEN_FISCAL_YEAR', entityType: 'FiscalYear', entityId: yearId })
  const year = requireFiscalYear(companyId, yearId)
  if (!year.is_closed) throw new Refusal(`السنة المالية (${year.name}) مفتوحة بالفعل.`)
  // Determined while the year is still closed, so it cannot count itself as the active one.
  const hasActiveYear = fiscalYears(companyId).some(({ is_active, is_closed }) => is_active && !is_closed)
  db.transaction(() => {
    db.run('UPDATE fiscal_years SET is_closed = 0 WHERE id = ?', yearId)
    changePeriodStatus(yearId, 'CLOSED', 'OPEN')
    if (!hasActiveYear) {
      makeActive(companyId, yearId)
      // A year still being viewed would take precedence over the one just activated.
      settings.remove(companyId, VIEWED_YEAR)
    }
    auditYear(ctx, 'REOPEN_FISCAL_YEAR', yearId)
  })
  return requireFiscalYear(companyId, yearId)
}

/**
 * Goes by the year an entry is assigned to, not by its date.
 */
function draftEntries({ id, company_id }: FiscalYear): number {
  const row = db.get<{ count: number }>(
    `SELECT COUNT(*) AS count FROM journal_entries
     WHERE company_id = ? AND fiscal_year_id = ? AND status = 'DRAFT'`,
    company_id,
    id,
  )
  return row?.count ?? 0
}

/**
 * Refuses to close a year while draft invoices have payments. These are booked when the draft is posted,
 * which a closed year does not allow.
 */
function assertNoPaidDrafts({ name, company_id, start_date, end_date }: FiscalYear): void {
  // Table names cannot be bound as parameters, so they are inserted from this fixed list. Invoices
  // are matched by date, including the first and last day of the year.
  const paid = ['sales_invoices', 'purchase_invoices'].flatMap((table) =>
    db.all<{ invoice_number: string }>(
      `SELECT invoice_number FROM ${table}
       WHERE company_id = ? AND invoice_date BETWEEN ? AND ? AND status = 'DRAFT' AND draft_payment IS NOT NULL`,
      company_id,
      start_date,
      end_date,
    ),
  )
  if (paid.length === 0) return
  throw new Refusal(
    `لا يمكن إغلاق (${name}): حُفظت مع مسودات فواتيرها مبالغ مدفوعة لم تُقيد بعد. يرجى ترحيلها أو إلغاؤها قبل الإغلاق: ${joinNumbers(paid.map(({ invoice_number }) => invoice_number))}`,
  )
}

/** Does not change locked periods. */
function changePeriodStatus(yearId: string, from: 'OPEN' | 'CLOSED', to: 'OPEN' | 'CLOSED'): void {
  // The earlier state is not remembered: reopening a year also opens periods that were closed one
  // by one before the year was.
  db.run('UPDATE accounting_periods SET status = ? WHERE fiscal_year_id = ? AND status = ?', to, yearId, from)
}
