import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v206: Migration = {
  version: 206,
  name: '206_discounts_in_per_cent',
  description: 'Discounts on whole invoices that were entered in per cent',
  up(connection) {
    for (const table of ['sales_invoices', 'purchase_invoices'])
      ensureColumns(connection, table, { discount_percent: 'REAL NOT NULL DEFAULT 0' })
  },
}
