import { db } from '../src/db/connections.ts'
import { recomputeStockDays } from '../src/db/stockDays.ts'

/**
 * Recomputes what services store beside stock moves, for moves that were inserted without them: quantities by
 * day, current quantities, and the cost of each product in each year.
 */
export function recomputeStoredStock(): void {
  recomputeStockDays(db)
  db.run(
    `INSERT INTO warehouse_stock (id, company_id, warehouse_id, product_id, quantity)
     SELECT 'ws_' || product_id || '_' || warehouse_id, company_id, warehouse_id, product_id, ROUND(SUM(held_in_year), 4)
     FROM stock_days WHERE is_latest AND warehouse_id <> '' GROUP BY company_id, warehouse_id, product_id
     ON CONFLICT (company_id, warehouse_id, product_id) DO UPDATE SET quantity = excluded.quantity`,
  )
  db.run(
    `UPDATE products SET stock_quantity = held
     FROM (SELECT product_id, ROUND(SUM(held_in_year), 4) AS held FROM stock_days WHERE is_latest GROUP BY product_id)
     WHERE product_id = products.id`,
  )
  db.run(
    `INSERT INTO product_costs (company_id, fiscal_year_id, product_id, cost_price)
     SELECT DISTINCT day.company_id, fiscal_year_id, product_id, cost_price
     FROM stock_days day JOIN products product ON product.id = product_id
     WHERE is_latest AND fiscal_year_id <> '' ON CONFLICT DO NOTHING`,
  )
}
