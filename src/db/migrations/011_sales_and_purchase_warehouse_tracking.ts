/*
 * Adds a warehouse to the headers of sales and purchase invoices and indexes both columns. The
 * columns come first because each index refers to one of them.
 */
import { repairColumns } from '../columnRepairs.ts'
import { ensureIndexes } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v11: Migration = {
  version: 11,
  name: '011_sales_and_purchase_warehouse_tracking',
  description: 'The warehouse of an invoice',
  up(connection) {
    repairColumns(connection, { sales_invoices: ['warehouse_id'], purchase_invoices: ['warehouse_id'] })
    ensureIndexes(connection, { name: 'sales_invoices', indexes: ['idx_sales_inv_wh (warehouse_id)'] })
    ensureIndexes(connection, { name: 'purchase_invoices', indexes: ['idx_purch_inv_wh (warehouse_id)'] })
  },
}
