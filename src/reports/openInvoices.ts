import { POSTED_INVOICE, UNPAID_INVOICE } from '../../core/invoiceStates.ts'
import { db } from '../db/connections.ts'
import { and, inList, type SqlClause } from '../db/sql.ts'
import { buildDateColumnFyClause, fiscalYears, getEffectiveFiscalYear } from '../ledger/fiscal/context.ts'
import { contains } from '../ledger/fiscal/ranges.ts'
import type { TradeSide } from '../trading/sides.ts'

interface OpenInvoice {
  id: string
  invoice_number: string
  invoice_date: string
  due_date: string | null
  total_amount: number
  paid_amount: number
  remaining_amount: number
}

/** Invoices of a year with an open amount, now or at the end of a given day. */
export function openInvoices(companyId: string, side: TradeSide, day?: string): OpenInvoice[] {
  const { invoices, parties, party, partyId } = side
  const yearOfDay = day && fiscalYears(companyId).find((year) => contains(year, day))
  const { sql, params } = and(
    { sql: 'invoice.company_id = ? AND remaining_amount > 0', params: [companyId] },
    day ? undefined : inList('status', UNPAID_INVOICE),
    buildDateColumnFyClause(yearOfDay || getEffectiveFiscalYear(companyId), 'invoice_date'),
  )
  const source = day ? invoicesAsOf(companyId, side, day) : { sql: invoices.table, params: [] }
  return db.all<OpenInvoice>(
    `SELECT invoice.id, invoice_number, invoice_date, due_date, total_amount, paid_amount, remaining_amount,
       ${partyId}, party.name AS ${party}_name, party.code AS ${party}_code
     FROM ${source.sql} invoice LEFT JOIN ${parties} party ON party.id = ${partyId}
     WHERE ${sql} ORDER BY invoice_date`,
    ...source.params,
    ...params,
  )
}

/**
 * SQL: invoices as they stood at the end of a day. The amount open then is the current one plus later
 * payments and returns on account. A document cancelled later still counts. For void invoices, payments are
 * summed from the vouchers, because the invoice no longer contains them.
 */
function invoicesAsOf(companyId: string, { invoices, returns, partyId }: TradeSide, day: string): SqlClause {
  const booked = inList('status', POSTED_INVOICE)
  return {
    sql: `(
      WITH asked AS (SELECT ? AS company, ? AS day),
      undone AS MATERIALIZED (
        SELECT entry.id, entry.reference_id AS document
        FROM asked JOIN journal_entries undoing ON undoing.company_id = company AND undoing.date > day
          JOIN journal_entries entry ON entry.reversal_entry_id = undoing.id
      ),
      paid AS MATERIALIZED (
        SELECT share.invoice_id, SUM(IIF(voucher.date > day, share.amount, -share.amount)) AS since
        FROM asked JOIN erp_payments voucher ON voucher.company_id = company
          JOIN voucher_allocations share ON share.voucher_id = voucher.id
        WHERE IIF(voucher.date > day, status = 'POSTED',
          status <> 'POSTED' AND journal_entry_id IN (SELECT id FROM undone))
        GROUP BY share.invoice_id
      ),
      paid_of_void AS MATERIALIZED (
        SELECT share.invoice_id, SUM(share.amount) AS amount
        FROM asked JOIN voucher_allocations share ON share.company_id = company
          CROSS JOIN erp_payments voucher ON voucher.id = share.voucher_id AND voucher.date <= day
        WHERE share.invoice_id IN (SELECT document FROM undone)
          AND (voucher.status = 'POSTED' OR voucher.journal_entry_id IN (SELECT id FROM undone))
        GROUP BY share.invoice_id
      ),
      invoices_then AS (
        SELECT invoice.*, IIF(${booked.sql}, NULL, COALESCE(paid.amount, 0)) AS paid_then
        FROM asked JOIN ${invoices.table} invoice ON company_id = company AND invoice_date <= day
          LEFT JOIN paid_of_void paid ON paid.invoice_id = invoice.id
        WHERE ${booked.sql} OR (status <> 'DRAFT' AND invoice.id IN (SELECT document FROM undone))
      ),
      refunded AS MATERIALIZED (
        SELECT return_id, SUM(amount * (status = 'POSTED')) AS now,
          SUM(amount * (date <= day AND (status = 'POSTED' OR journal_entry_id IN (SELECT id FROM undone)))) AS by_then
        FROM asked JOIN erp_payments ON company_id = company AND return_id > '' GROUP BY return_id
      ),
      return_credits AS (
        SELECT original_invoice_id,
          (total_amount - COALESCE(now, 0)) * (status = 'POSTED') AS now,
          (total_amount - COALESCE(by_then, 0))
            * (return_date <= day AND (status = 'POSTED' OR journal_entry_id IN (SELECT id FROM undone))) AS by_then
        FROM asked JOIN ${returns.table} document ON company_id = company LEFT JOIN refunded ON return_id = document.id
      ),
      returned AS MATERIALIZED (
        SELECT original_invoice_id AS invoice_id, SUM(now) AS now, SUM(now - by_then) AS since
        FROM return_credits GROUP BY original_invoice_id
      )
      SELECT invoices_then.id, company_id, invoice_number, invoice_date, due_date, ${partyId}, total_amount,
        COALESCE(paid_then, paid_amount - COALESCE(paid.since, 0)) AS paid_amount,
        COALESCE(total_amount - paid_then, MIN(remaining_amount, total_amount - paid_amount - COALESCE(returned.now, 0))
          + COALESCE(paid.since, 0)) + COALESCE(returned.since, 0) AS remaining_amount
      FROM invoices_then LEFT JOIN paid ON paid.invoice_id = invoices_then.id
        LEFT JOIN returned ON returned.invoice_id = invoices_then.id
    )`,
    params: [companyId, day, ...booked.params, ...booked.params],
  }
}
