/*
 * Links customers and suppliers to ledger accounts through an account_id column, indexed in both
 * tables. The repair precedes the indexes, which need the column.
 */
import { repairColumns } from '../columnRepairs.ts'
import { ensureIndexes } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v12: Migration = {
  version: 12,
  name: '012_customer_and_supplier_subaccounts',
  description: 'The accounts of customers and suppliers',
  up(connection) {
    repairColumns(connection, { customers: ['account_id'], suppliers: ['account_id'] })
    ensureIndexes(connection, { name: 'customers', indexes: ['idx_customers_account (account_id)'] })
    ensureIndexes(connection, { name: 'suppliers', indexes: ['idx_suppliers_account (account_id)'] })
  },
}
