import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v187: Migration = {
  version: 187,
  name: '187_days_of_entered_costs',
  description: 'The business date on which a user has entered the cost of a product',
  up(connection) {
    ensureColumns(connection, 'product_costs', { said_on: 'TEXT' })
    // The day itself was not stored. The latest stock move of that time was written on it or shortly before.
    connection.run(
      `UPDATE product_costs AS own SET said_on = (
         SELECT MIN(end_date, MAX(start_date, IFNULL(SUBSTR(last.created_at, 1, 10), '')))
         FROM fiscal_years year LEFT JOIN stock_moves last ON last.rowid = own.said_since
         WHERE year.id = own.fiscal_year_id)
       WHERE said_since IS NOT NULL`,
    )
  },
}
