/*
 * Goes through a constant list of tables and passes each with its indexes to `ensureIndexes`, then
 * creates the table for the history of updates. The list is plain data, so another index needs
 * only another entry there.
 */
import { ensureIndexes, ensureTable, type Indexes, NOW } from '../schema.ts'
import type { Migration } from './registry.ts'

const LOOK_UPS: readonly Indexes[] = [
  {
    name: 'journal_entries',
    indexes: ['idx_journal_entries_date (date)', 'idx_journal_entries_status (status)'],
  },
  {
    name: 'journal_lines',
    indexes: ['idx_journal_lines_entry (entry_id)', 'idx_journal_lines_account (account_id)'],
  },
  { name: 'customers', indexes: ['idx_customers_code (code)', 'idx_customers_phone (phone)'] },
  { name: 'suppliers', indexes: ['idx_suppliers_code (code)'] },
  { name: 'products', indexes: ['idx_products_sku (sku)'] },
  {
    name: 'stock_moves',
    indexes: ['idx_stock_moves_product (product_id)', 'idx_stock_moves_date (created_at)'],
  },
]

export const v2: Migration = {
  version: 2,
  name: '002_update_v1_0_1_perf_and_audit',
  description: 'Indexes on ledger, parties, products and stock; the history of updates',
  up(connection) {
    for (const indexes of LOOK_UPS) ensureIndexes(connection, indexes)
    // A row inserted without a status counts as 'SUCCESS', so any other outcome must be written
    // explicitly. The backup file and the details may be missing.
    ensureTable(connection, {
      name: 'app_update_history',
      columns: `id TEXT PRIMARY KEY,
        from_version TEXT NOT NULL,
        to_version TEXT NOT NULL,
        applied_at ${NOW},
        backup_file TEXT,
        status TEXT NOT NULL DEFAULT 'SUCCESS',
        details TEXT`,
    })
  },
}
