import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { COMPANY } from './company.ts'
import { recomputeStoredStock } from './storedStock.ts'

const PRODUCTS = 20_000
const MOVES = 200_000

export const MAIN_WAREHOUSE = 'wh_main'
const SHOP_WAREHOUSE = 'wh_shop'

/** Adds 20,000 products in two warehouses, with 200,000 stock moves in one year. */
export function fillStock(): void {
  db.transaction(() => {
    insertRow('fiscal_years', {
      id: 'fy_2026',
      company_id: COMPANY,
      name: '2026',
      start_date: '2026-01-01',
      end_date: '2026-12-31',
      is_active: 1,
    })
    for (const id of [MAIN_WAREHOUSE, SHOP_WAREHOUSE])
      insertRow('warehouses', { id, company_id: COMPANY, code: id, name: id })
    const numbers = (last: number) =>
      `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${last})`
    db.run(
      `${numbers(PRODUCTS)} INSERT INTO products (id, company_id, sku, name, cost_price, min_quantity)
     SELECT 'prd_' || i, ?, 'P-' || i, 'صنف ' || i, i % 90, 5 FROM n`,
      COMPANY,
    )
    db.run(
      `${numbers(MOVES / 10)} INSERT INTO sales_invoices (id, company_id, invoice_number, status)
     SELECT 'sinv_' || i, ?, 'INV-' || i, IIF(i % 50, 'POSTED', 'VOID') FROM n`,
      COMPANY,
    )
    // Mostly sales and purchases, with some transfers and counts.
    db.run(
      `${numbers(MOVES)} INSERT INTO stock_moves (id, company_id, move_number, product_id, warehouse_id,
       destination_warehouse_id, type, quantity, reference_type, reference_id, move_date, fiscal_year_id)
     SELECT 'sm_' || i, ?, 'SM-' || i, 'prd_' || (1 + i * 7919 % ${PRODUCTS}), IIF(i % 7, '${MAIN_WAREHOUSE}', '${SHOP_WAREHOUSE}'),
       IIF(i % 20 = 3, IIF(i % 7, '${SHOP_WAREHOUSE}', '${MAIN_WAREHOUSE}'), NULL),
       CASE WHEN i % 20 = 3 THEN 'TRANSFER' WHEN i % 50 = 4 THEN 'ADJUSTMENT' WHEN i % 3 THEN 'OUT' ELSE 'IN' END,
       1 + i % 40, IIF(i % 3 AND i % 20 <> 3 AND i % 50 <> 4, 'SALES_INVOICE', 'MANUAL'),
       'sinv_' || (1 + i / 10), DATE('2026-01-01', (i * 365 / ${MOVES}) || ' days'), 'fy_2026' FROM n`,
      COMPANY,
    )
    recomputeStoredStock()
  })
}
