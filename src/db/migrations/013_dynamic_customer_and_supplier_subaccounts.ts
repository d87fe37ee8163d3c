/*
 * Classifies customers by sector and suppliers by type, and gives customers a second account link
 * for advances. Columns are added before their indexes.
 */
import { ensureColumns, ensureIndexes } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v13: Migration = {
  version: 13,
  name: '013_dynamic_customer_and_supplier_subaccounts',
  description: 'Local and foreign customers and suppliers; accounts for advance payments of customers',
  up(connection) {
    // Deleting the advance account clears the link and keeps the customer.
    ensureColumns(connection, 'customers', {
      sector: "TEXT DEFAULT 'PRIVATE'",
      advance_account_id: 'TEXT REFERENCES accounts(id) ON DELETE SET NULL',
    })
    ensureColumns(connection, 'suppliers', { supplier_type: "TEXT DEFAULT 'LOCAL'" })
    ensureIndexes(connection, {
      name: 'customers',
      indexes: ['idx_customers_sector (sector)', 'idx_customers_advance_account (advance_account_id)'],
    })
    ensureIndexes(connection, { name: 'suppliers', indexes: ['idx_suppliers_type (supplier_type)'] })
  },
}
