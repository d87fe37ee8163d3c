import type { Connection } from '../connection.ts'
import { columnsOf, ensureTable } from '../schema.ts'
import { ENTERED_COSTS } from '../stockDays.ts'
import type { Migration } from './registry.ts'

export const v187: Migration = {
  version: 187,
  name: '187_days_of_entered_costs',
  description: 'A table of the costs that users have entered, with the business date of each',
  up: moveEnteredCosts,
}

/**
 * Moves the latest cost that a user has entered for each product from `product_costs` to its own table. Does nothing if
 * an earlier migration has already called it.
 */
export function moveEnteredCosts(connection: Connection): void {
  ensureTable(connection, ENTERED_COSTS)
  if (!columnsOf(connection, 'product_costs').has('said_since')) return
  // The day was not stored. The latest stock move of that time was written on it or shortly before.
  connection.run(
    `INSERT OR REPLACE INTO entered_costs (company_id, fiscal_year_id, product_id, day, last_move, unit_cost)
     SELECT own.company_id, year.id, own.product_id,
       MIN(end_date, MAX(start_date, IFNULL(SUBSTR(last.created_at, 1, 10), ''))),
       (SELECT IFNULL(MAX(rowid), 0) FROM stock_moves WHERE product_id = own.product_id AND rowid <= said_since),
       said_cost
     FROM product_costs own JOIN fiscal_years year ON year.id = own.fiscal_year_id
       LEFT JOIN stock_moves last ON last.rowid = said_since
     WHERE said_since IS NOT NULL`,
  )
  for (const column of ['said_cost', 'said_since'])
    connection.exec(`ALTER TABLE product_costs DROP COLUMN ${column}`)
}
