import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

const INVOICES = [
  ['CUSTOMER_RECEIPT', 'sales_invoices'],
  ['SUPPLIER_PAYMENT', 'purchase_invoices'],
] as const

export const v116: Migration = {
  version: 116,
  name: '116_paid_at_once',
  description: 'Marks vouchers that were created with their invoice, and are voided with it',
  up(connection) {
    ensureColumns(connection, 'erp_payments', { paid_at_once: 'INTEGER NOT NULL DEFAULT 0' })
    // A voucher created within a second after its invoice was created with it.
    for (const [type, invoices] of INVOICES)
      connection.run(
        `UPDATE erp_payments AS voucher SET paid_at_once = 1
         FROM ${invoices} invoice
         WHERE invoice.id = voucher.invoice_id AND voucher.type = ?
           AND voucher.created_at BETWEEN invoice.posted_at AND DATETIME(invoice.posted_at, '+1 second')`,
        type,
      )
  },
}
