import type { Connection } from './connection.ts'
import { AMOUNT, COMPANY, type Table } from './schema.ts'

/** How much of an invoice (sales or purchase) a voucher has paid. */
export const VOUCHER_ALLOCATIONS: Table = {
  name: 'voucher_allocations',
  columns: `${COMPANY},
    invoice_id TEXT NOT NULL,
    voucher_id TEXT NOT NULL REFERENCES erp_payments(id) ON DELETE CASCADE,
    amount ${AMOUNT},
    PRIMARY KEY (invoice_id, voucher_id)`,
  indexes: ['idx_voucher_allocations_voucher (voucher_id)'],
}

/** Which invoices each type of voucher pays. */
const PAID_INVOICES = [
  { type: 'CUSTOMER_RECEIPT', invoices: 'sales_invoices', partyId: 'customer_id' },
  { type: 'SUPPLIER_PAYMENT', invoices: 'purchase_invoices', partyId: 'supplier_id' },
]

/**
 * Rebuilds `voucher_allocations` from the vouchers of all companies. Needed for vouchers that this
 * version has not written. They hold their allocations as JSON, and the oldest ones only name one
 * invoice by its id or number.
 */
export function recomputeVoucherAllocations(connection: Pick<Connection, 'run'>): void {
  connection.run('DELETE FROM voucher_allocations')
  connection.run(
    `INSERT INTO voucher_allocations (company_id, voucher_id, invoice_id, amount)
     SELECT voucher.company_id, voucher.id, paid.value ->> 'invoiceId', TOTAL(paid.value ->> 'amount')
     FROM erp_payments voucher
       JOIN json_each(IIF(json_valid(voucher.applied_allocations), voucher.applied_allocations, '[]')) paid
     WHERE paid.type = 'object' AND paid.value ->> 'invoiceId' IS NOT NULL GROUP BY 2, 3`,
  )
  for (const { type, invoices, partyId } of PAID_INVOICES)
    connection.run(
      `INSERT INTO voucher_allocations (company_id, voucher_id, invoice_id, amount)
       SELECT company_id, id, invoice, amount FROM (
         SELECT voucher.company_id, voucher.id, voucher.amount, COALESCE(
           (SELECT id FROM ${invoices} WHERE id = voucher.invoice_id AND company_id = voucher.company_id),
           (SELECT id FROM ${invoices} WHERE company_id = voucher.company_id
              AND invoice_number = NULLIF(voucher.invoice_number, '') AND ${partyId} = voucher.party_id)) AS invoice
         FROM erp_payments voucher
         WHERE voucher.type = ? AND voucher.id NOT IN (SELECT voucher_id FROM voucher_allocations))
       WHERE invoice IS NOT NULL`,
      type,
    )
}
