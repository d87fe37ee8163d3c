import type { Migration } from './registry.ts'

const REPLACED = [
  'idx_stock_days_place',
  'idx_sales_invoices_party_status',
  'idx_purchase_invoices_party_status',
]

export const v126: Migration = {
  version: 126,
  name: '126_indexes_for_later_years',
  description: 'Drops indexes that others replace: stock by fiscal year, and open invoices of a party',
  // The indexes that replace these are created with their tables.
  up: (connection) => {
    for (const name of REPLACED) connection.run(`DROP INDEX IF EXISTS ${name}`)
  },
}
