import type { Connection } from './connection.ts'
import { COMPANY, type Table } from './schema.ts'

/**
 * How much more the sold goods of a product have cost than their moves say, since a purchase was written late or put right, by
 * the day on which the ledger has booked it.
 */
export const SALE_COST_CHANGES: Table = {
  name: 'sale_cost_changes',
  columns: `${COMPANY},
    product_id TEXT NOT NULL REFERENCES products(id) ON DELETE CASCADE,
    day TEXT NOT NULL,
    amount REAL NOT NULL,
    PRIMARY KEY (company_id, product_id, day)`,
  // It holds all columns, so that reports on profit never read the table itself.
  indexes: ['idx_sale_cost_changes_amounts (company_id, product_id, day, amount)'],
}

/** How many units of a product have left in a year by these documents. */
const leftBy = (kinds: string) =>
  `(SELECT TOTAL(-stock_change) FROM stock_moves WHERE company_id = shelf.company_id AND product_id = shelf.product_id
    AND fiscal_year_id = shelf.year_id AND stock_change < 0 AND reference_type IN (${kinds}))`

/**
 * Reckons the changes anew, for books of earlier versions: these have booked those of several products in one amount. What the
 * goods of a product are worth beyond its moves tells its share, which belongs to sales and warehouse documents by what each of
 * them has taken. Where a user has said what a product costs, all of it belongs to sales. The day of the latest change stands
 * for all of a year. Where moves have no cost, or the ledger has booked no change, sales keep the cost of their moves.
 */
export function reckonSaleCosts(connection: Connection): void {
  connection.run('DELETE FROM sale_cost_changes')
  const changes = connection.all<{
    company_id: string
    product_id: string
    year_id: string
    day: string
    saved: number
    /** Null if nothing has left. */
    sold_share: number | null
  }>(
    `WITH booked AS (
       SELECT company_id, fiscal_year_id AS year_id, MAX(day) AS day FROM account_days
       WHERE is_latest AND reference_type = 'COST_CHANGE' GROUP BY 1, 2),
     shelf AS (
       SELECT stock.company_id, stock.product_id, year_id, booked.day,
         TOTAL(held_in_year * cost_price - worth_in_year) AS saved, MAX(said_since) IS NOT NULL AS is_said
       FROM booked
         JOIN stock_days stock ON stock.company_id = booked.company_id AND stock.fiscal_year_id = year_id AND is_latest
         JOIN product_costs cost ON cost.product_id = stock.product_id AND cost.fiscal_year_id = year_id
       GROUP BY 1, 2, 3 HAVING TOTAL(uncosted_in_year) = 0 AND ABS(saved) >= 0.05)
     SELECT *, IIF(is_said, 1, ${leftBy("'SALES_INVOICE'")} / ${leftBy("'SALES_INVOICE', 'WAREHOUSE_DOCUMENT', 'MANUAL'")})
       AS sold_share FROM shelf`,
  )
  for (const { company_id, product_id, year_id, day, saved, sold_share } of changes) {
    if (sold_share === null) continue
    const savedOnSales = Math.round(saved * sold_share * 100) / 100
    connection.run(
      'UPDATE product_costs SET saved_on_unsold = ? WHERE product_id = ? AND fiscal_year_id = ?',
      saved - savedOnSales,
      product_id,
      year_id,
    )
    if (savedOnSales)
      connection.run(
        'INSERT INTO sale_cost_changes (company_id, product_id, day, amount) VALUES (?, ?, ?, ?)',
        company_id,
        product_id,
        day,
        -savedOnSales,
      )
  }
}
