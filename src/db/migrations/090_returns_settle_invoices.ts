/*
 * Recomputes the open amount and status of booked invoices that have posted returns, for sales and
 * then for purchases. One query sums up the returns of each invoice, and a loop rounds the result
 * to the decimal places of the company and writes it back. It starts from the invoice total, not
 * from the old open amount, so a second run deducts nothing twice.
 */
import { tolerances } from '../../../core/invoice.ts'
import { POSTED_INVOICE } from '../../../core/invoiceStates.ts'
import { decimalPlaces, round } from '../../../core/numbers.ts'
import type { Connection } from '../connection.ts'
import { ensureColumns } from '../schema.ts'
import { inList } from '../sql.ts'
import type { Migration } from './registry.ts'

export const v90: Migration = {
  version: 90,
  name: '090_returns_settle_invoices',
  description: 'Returns on account reduce the open amount of their invoice',
  up(connection) {
    settle(connection, 'sales_invoices', 'sales_returns')
    settle(connection, 'purchase_invoices', 'purchase_returns')
  },
}

interface ReturnedInvoice {
  id: string
  total: number
  paid: number
  /**
   * Returns less their posted refunds: a return of 50 with 20 refunded counts as 30.
   */
  credited: number
  /**
   * The setting as stored, or null if the company has none.
   */
  places: unknown
}

function settle(connection: Connection, invoices: string, returns: string): void {
  // Otherwise files of the first versions only get this column when the first return is written.
  ensureColumns(connection, returns, { payment_voucher_id: 'TEXT' })
  const booked = inList('invoice.status', POSTED_INVOICE)
  // A return may name its invoice by id or by number. Returns that were refunded in full add
  // nothing, and `HAVING` drops invoices with no credit left.
  const open = connection.all<ReturnedInvoice>(
    `SELECT invoice.id, invoice.total_amount AS total, COALESCE(invoice.paid_amount, 0) AS paid,
       SUM(returned.total_amount - COALESCE(refund.amount, 0)) AS credited,
       (SELECT setting_value FROM company_settings
        WHERE company_id = invoice.company_id AND setting_key = 'number_decimal_places') AS places
     FROM ${returns} returned
       JOIN ${invoices} invoice ON +invoice.company_id = returned.company_id
         AND (invoice.id = returned.original_invoice_id OR (invoice.company_id = returned.company_id
           AND invoice.invoice_number = returned.original_invoice_id))
       LEFT JOIN erp_payments refund ON refund.id = returned.payment_voucher_id AND refund.status = 'POSTED'
     WHERE returned.status = 'POSTED' AND invoice.remaining_amount > 0 AND ${booked.sql}
     GROUP BY invoice.id HAVING credited > 0`,
    ...booked.params,
  )
  for (const { id, total, paid, credited, places } of open) {
    const decimals = decimalPlaces(places)
    // A total of 100 with 30 paid and 30 credited leaves 40. Credits beyond the open amount leave
    // 0.
    const remaining = Math.max(0, round(round(total, decimals) - paid - credited, decimals))
    // An invoice settled by returns alone stays POSTED, with nothing open.
    const status = paid > 0 && remaining <= tolerances(decimals).zero ? 'PAID' : 'POSTED'
    connection.run(
      `UPDATE ${invoices} SET remaining_amount = ?, status = ? WHERE id = ?`,
      remaining,
      status,
      id,
    )
  }
}
