import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v198: Migration = {
  version: 198,
  name: '198_prices_with_tax',
  description: 'Stores whether the prices of a sales invoice contain the tax',
  up(connection) {
    ensureColumns(connection, 'sales_invoices', { prices_contain_tax: 'INTEGER' })
    // The total equals the subtotal only then.
    connection.exec(
      `UPDATE sales_invoices SET prices_contain_tax = tax_amount > 0 AND total_amount = subtotal
       WHERE prices_contain_tax IS NULL`,
    )
  },
}
