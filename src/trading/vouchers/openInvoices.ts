import { tolerances } from '../../../core/invoice.ts'
import { UNPAID_INVOICE } from '../../../core/invoiceStates.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { and, inList } from '../../db/sql.ts'
import type { Invoice } from '../invoices/invoices.ts'
import type { TradeSide } from '../sides.ts'

/** What is still owed by a customer, or to a supplier, of whichever year; the oldest comes first. */
export function openInvoices(companyId: string, side: TradeSide, partyId: string): Invoice[] {
  const { tiny } = tolerances(getCompanyLocalizationConfig(companyId).decimals)
  const { sql, params } = and(
    // The plus sign leads to the invoices of the party instead of all that the company has.
    {
      sql: `+company_id = ? AND ${side.partyId} = ? AND remaining_amount > ?`,
      params: [companyId, partyId, tiny],
    },
    inList('status', UNPAID_INVOICE),
  )
  return db.all<Invoice>(
    `SELECT * FROM ${side.invoices.table} WHERE ${sql} ORDER BY invoice_date, created_at, invoice_number, rowid`,
    ...params,
  )
}
