import { compare } from '../../../tests/bench.ts'
import { fillStock } from '../../../tests/busyStock.ts'
import { COMPANY } from '../../../tests/company.ts'
import { db } from '../../db/connections.ts'
import { getProducts } from './products.ts'

fillStock()

/** The baseline: plain queries that read the same rows and sum up the quantities. */
compare(
  'The product list among 20,000 products and 200,000 moves',
  () => getProducts(COMPANY),
  () => {
    db.all('SELECT * FROM products WHERE company_id = ? ORDER BY created_at DESC', COMPANY)
    db.all('SELECT * FROM warehouse_stock WHERE company_id = ?', COMPANY)
    db.all(
      `SELECT product_id, warehouse_id, SUM(quantity) FROM stock_moves sm
       WHERE company_id = ? AND fiscal_year_id = 'fy_2026'
       GROUP BY +product_id, warehouse_id`,
      COMPANY,
    )
  },
  2,
)
