import { compare } from '../../../tests/bench.ts'
import { fillStock, MAIN_WAREHOUSE } from '../../../tests/busyStock.ts'
import { COMPANY } from '../../../tests/company.ts'
import { db } from '../../db/connections.ts'
import { getWarehouseStock } from './stock.ts'

fillStock()

/** The baseline: plain queries that read the same rows and sum up the quantities. */
compare(
  'The stock report among 20,000 products and 200,000 moves',
  () => getWarehouseStock(COMPANY, MAIN_WAREHOUSE),
  () => {
    db.all(
      `SELECT * FROM products product LEFT JOIN warehouse_stock stock
         ON stock.company_id = product.company_id AND stock.warehouse_id = ? AND stock.product_id = product.id
       WHERE product.company_id = ? ORDER BY name`,
      MAIN_WAREHOUSE,
      COMPANY,
    )
    db.all(
      `SELECT product_id, SUM(quantity), MAX(move_date), move_number FROM stock_moves sm
       WHERE company_id = ? AND fiscal_year_id = 'fy_2026' AND ? IN (warehouse_id, destination_warehouse_id)
       GROUP BY +product_id`,
      COMPANY,
      MAIN_WAREHOUSE,
    )
  },
  2,
)
