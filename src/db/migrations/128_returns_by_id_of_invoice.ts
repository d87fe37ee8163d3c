import type { Connection } from '../connection.ts'
import type { Migration } from './registry.ts'

export const v128: Migration = {
  version: 128,
  name: '128_returns_by_id_of_invoice',
  description: 'Returns refer to their invoice by its id instead of its number',
  up(connection) {
    replaceNumbersByIds(connection, 'sales_invoices', 'sales_returns')
    replaceNumbersByIds(connection, 'purchase_invoices', 'purchase_returns')
  },
}

function replaceNumbersByIds(connection: Connection, invoices: string, returns: string): void {
  connection.exec(
    `UPDATE ${returns} AS returned SET original_invoice_id = invoice.id FROM ${invoices} invoice
     WHERE invoice.company_id = returned.company_id AND invoice.invoice_number = returned.original_invoice_id
       AND NOT EXISTS (SELECT 1 FROM ${invoices} own
         WHERE own.id = returned.original_invoice_id AND own.company_id = returned.company_id)`,
  )
}
