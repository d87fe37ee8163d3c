/*
 * Ensures the table for stock by warehouse, then adds the columns for transfers, the account tree,
 * cancelled entries and warehouses of invoice lines.
 */
import { WAREHOUSE_STOCK } from '../builtInTables.ts'
import { repairColumns } from '../columnRepairs.ts'
import { ensureTable } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v5: Migration = {
  version: 5,
  name: '005_multi_warehouse_and_chart_of_accounts',
  description: 'Stock by warehouse, the tree of accounts, reversals of journal entries',
  up(connection) {
    ensureTable(connection, WAREHOUSE_STOCK)
    // Only names are listed; the SQL type and default of each column are kept with the repair
    // helper.
    repairColumns(connection, {
      stock_moves: ['destination_warehouse_id'],
      accounts: ['parent_id', 'is_parent', 'is_posting'],
      journal_entries: ['reversal_entry_id', 'cancelled_at', 'cancellation_reason', 'authorized_by'],
      sales_invoice_lines: ['warehouse_id'],
      purchase_invoice_lines: ['warehouse_id'],
    })
  },
}
