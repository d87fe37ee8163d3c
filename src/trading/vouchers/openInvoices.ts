import { tolerances } from '../../../core/invoice.ts'
import { BOOKED_INVOICE, UNPAID_INVOICE } from '../../../core/invoiceStates.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { and, inList } from '../../db/sql.ts'
import type { Invoice } from '../invoices/invoices.ts'
import type { TradeSide } from '../sides.ts'

/**
 * Whether something of an invoice is left to be paid. With no more than the last cent left it counts as paid, and that
 * cent is owed all the same.
 */
export function isOwed({ status, remaining_amount: remaining }: Invoice, decimals: number): boolean {
  const { tiny, zero } = tolerances(decimals)
  const isUnpaid =
    UNPAID_INVOICE.some((state) => state === status) || (status === 'PAID' && remaining <= zero)
  return isUnpaid && remaining > tiny
}

/**
 * What is still owed by a customer, or to a supplier, of whichever year: the oldest comes first, and last cents at the
 * end, so that whoever pays an invoice exactly does not leave another cent of it.
 */
export function openInvoices(companyId: string, side: TradeSide, partyId: string): Invoice[] {
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const { sql, params } = and(
    // The plus sign leads to the invoices of the party instead of all that the company has.
    { sql: `+company_id = ? AND ${side.partyId} = ? AND remaining_amount > 0`, params: [companyId, partyId] },
    inList('status', BOOKED_INVOICE),
  )
  return db
    .all<Invoice>(
      `SELECT * FROM ${side.invoices.table} WHERE ${sql}
       ORDER BY status = 'PAID', invoice_date, created_at, invoice_number, rowid`,
      ...params,
    )
    .filter((invoice) => isOwed(invoice, decimals))
}
