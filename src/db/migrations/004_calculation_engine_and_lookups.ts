/*
 * Adds the columns for barcodes, line discounts, landed costs and production costs to five
 * existing tables, then indexes the barcode. Only column names are given here; their definitions
 * come from the repair helper.
 */
import { repairColumns } from '../columnRepairs.ts'
import { ensureIndexes } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v4: Migration = {
  version: 4,
  name: '004_calculation_engine_and_lookups',
  description: 'Barcodes, discounts of invoice lines, landed costs of purchases, costs of production orders',
  up(connection) {
    repairColumns(connection, {
      products: ['barcode'],
      sales_invoice_lines: ['discount_rate', 'discount_amount'],
      purchase_invoice_lines: ['discount_rate', 'discount_amount'],
      purchase_invoices: ['freight_amount', 'customs_amount'],
      production_orders: ['labor_cost', 'overhead_cost', 'unit_cost', 'total_cost'],
    })
    // Comes after the repair because the index needs the barcode column, which an older database
    // may lack.
    ensureIndexes(connection, { name: 'products', indexes: ['idx_products_barcode (barcode)'] })
  },
}
