import type { Migration } from './registry.ts'

const REPLACED = [
  'idx_stock_days_place',
  'idx_sales_invoices_party_status',
  'idx_purchase_invoices_party_status',
]

export const v126: Migration = {
  version: 126,
  name: '126_indexes_for_later_years',
  description: 'Days of a shelf are found by their year, and invoices of a party by what is owed of them',
  // The indexes that replace these are created with their tables.
  up: (connection) => {
    for (const name of REPLACED) connection.run(`DROP INDEX IF EXISTS ${name}`)
  },
}
