import type { Migration } from './registry.ts'

export const v76: Migration = {
  version: 76,
  name: '076_counts_of_their_year',
  description: 'Stock counts that were computed with the stock of another fiscal year are computed again',
  up: (connection) =>
    // Clears `stock_change` of adjustments that were computed with the stock of another year, so
    // that it is computed again.
    connection.run(
      `UPDATE stock_moves AS sm SET stock_change = NULL
       WHERE type = 'ADJUSTMENT' AND stock_change IS NOT NULL AND EXISTS (
         SELECT 1 FROM stock_days WHERE product_id = sm.product_id AND warehouse_id IS sm.warehouse_id
           AND fiscal_year_id IS NOT sm.fiscal_year_id AND day < sm.move_date)`,
    ),
}
