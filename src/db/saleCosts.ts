import type { Connection } from './connection.ts'
import { COMPANY, type Table } from './schema.ts'

/**
 * Corrections to the cost of goods sold, per product and day of posting. They arise when a purchase is
 * entered late or corrected after its goods were sold.
 */
export const SALE_COST_CHANGES: Table = {
  name: 'sale_cost_changes',
  columns: `${COMPANY},
    product_id TEXT NOT NULL REFERENCES products(id) ON DELETE CASCADE,
    day TEXT NOT NULL,
    amount REAL NOT NULL,
    PRIMARY KEY (company_id, product_id, day)`,
  // A covering index, so that profit reports do not read the table itself.
  indexes: ['idx_sale_cost_changes_amounts (company_id, product_id, day, amount)'],
}

/**
 * SQL for the value at which a product left stock in a year by the moves that meet a condition. Goods sold before
 * their purchase was entered had no cost yet.
 */
const valueIssuedBy = (moves: string) =>
  `(SELECT TOTAL(-stock_change * IFNULL(NULLIF(unit_cost, 0), shelf.cost)) FROM stock_moves
    WHERE company_id = shelf.company_id AND product_id = shelf.product_id AND fiscal_year_id = shelf.year_id AND ${moves})`

/** Less what came back by returns and cancelled invoices. */
const SOLD = valueIssuedBy("reference_type LIKE 'SALES_%'")

const WITHOUT_SALE = valueIssuedBy(`stock_change < 0 AND reference_type IN ('WAREHOUSE_DOCUMENT', 'MANUAL')
  AND type <> 'TRANSFER' AND IFNULL(reference_id, '') NOT IN (SELECT id FROM reversed)`)

/**
 * Rebuilds `sale_cost_changes` for books of earlier versions, which posted the corrections of several
 * products as one amount. The share of a product is the difference between the value of its stock and that of
 * its moves. It is divided between sales and warehouse documents by the value they issued, or belongs to
 * sales alone if a user has set the cost. Each year gets a single row, dated with its latest correction.
 * Products that came in without a cost are skipped unless a user has set it, and so are years without posted
 * corrections.
 */
export function recomputeSaleCosts(connection: Connection): void {
  connection.run('DELETE FROM sale_cost_changes')
  const changes = connection.all<{
    company_id: string
    product_id: string
    year_id: string
    day: string
    saved: number
    sold_share: number
  }>(
    `WITH booked AS (
       SELECT year.company_id, year.id AS year_id, MAX(day) AS day
       FROM account_days JOIN fiscal_years year
         ON year.company_id = account_days.company_id AND day BETWEEN start_date AND end_date
       WHERE reference_type = 'COST_CHANGE' GROUP BY 1, 2),
     shelf AS (
       SELECT stock.company_id, stock.product_id, year_id, booked.day,
         TOTAL(held_in_year * cost_price - worth_in_year) AS saved, MAX(cost_price) AS cost,
         EXISTS (
           SELECT 1 FROM entered_costs entered
           WHERE entered.product_id = stock.product_id AND entered.fiscal_year_id = year_id) AS is_said
       FROM booked
         JOIN stock_days stock ON stock.company_id = booked.company_id AND stock.fiscal_year_id = year_id AND is_latest
         JOIN product_costs cost ON cost.product_id = stock.product_id AND cost.fiscal_year_id = year_id
       GROUP BY 1, 2, 3 HAVING (is_said OR TOTAL(uncosted_in_year) <= 0) AND ABS(saved) >= 0.05),
     reversed AS (
       SELECT id FROM warehouse_documents WHERE reversal_document_id <> ''
       UNION ALL SELECT reversal_document_id FROM warehouse_documents WHERE reversal_document_id <> '')
     SELECT *, IIF(is_said, 1, IFNULL(${SOLD} / (${SOLD} + ${WITHOUT_SALE}), 0)) AS sold_share FROM shelf`,
  )
  for (const { company_id, product_id, year_id, day, saved, sold_share } of changes) {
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
