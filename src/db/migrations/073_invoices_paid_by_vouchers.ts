import { ensureColumns, ensureIndexes, ensureTable } from '../schema.ts'
import { recomputeVoucherAllocations, VOUCHER_ALLOCATIONS } from '../voucherAllocations.ts'
import type { Migration } from './registry.ts'

export const v73: Migration = {
  version: 73,
  name: '073_invoices_paid_by_vouchers',
  description: 'Payments of each invoice by voucher, in a table of their own',
  up(connection) {
    // Otherwise files of the first versions only get this column when the first voucher is written.
    ensureColumns(connection, 'erp_payments', { applied_allocations: 'TEXT' })
    ensureTable(connection, VOUCHER_ALLOCATIONS)
    recomputeVoucherAllocations(connection)
    // For payments on account, which look up the open invoices of a party in all years.
    for (const [name, party] of [
      ['sales_invoices', 'customer_id'],
      ['purchase_invoices', 'supplier_id'],
    ] as const)
      ensureIndexes(connection, { name, indexes: [`idx_${name}_party_status (${party}, status)`] })
  },
}
