import type { Connection } from '../connection.ts'
import { ensureTable, hasTable } from '../schema.ts'
import { PRODUCT_COSTS, STOCK_FRACTIONS } from '../stockDays.ts'
import type { Migration } from './registry.ts'

/** SQL for the active fiscal year, or else the latest one. Empty if the company has none. */
const ACTIVE_YEAR = `COALESCE((SELECT id FROM fiscal_years year WHERE year.company_id = kept.company_id
  ORDER BY is_active DESC, start_date DESC LIMIT 1), '')`

export const v88: Migration = {
  version: 88,
  name: '088_costs_of_each_year',
  description: 'Product costs of each fiscal year',
  up(connection) {
    ensureTable(connection, PRODUCT_COSTS)
    initializeYearCosts(connection)
    connection.exec('DROP TABLE IF EXISTS left_goods')
    const kept = hasTable(connection, 'stock_fractions')
      ? connection.all<{ company_id: string; account_id: string; year: string; amount: number }>(
          `SELECT company_id, account_id, ${ACTIVE_YEAR} AS year, amount FROM stock_fractions kept`,
        )
      : []
    connection.exec('DROP TABLE IF EXISTS stock_fractions')
    ensureTable(connection, STOCK_FRACTIONS)
    for (const { company_id, account_id, year, amount } of kept)
      connection.run('INSERT INTO stock_fractions VALUES (?, ?, ?, ?)', company_id, account_id, year, amount)
  },
}

/**
 * Initializes the costs of each year. The costs that an earlier version has saved when the company left a
 * year are used if they exist, otherwise the current ones.
 */
function initializeYearCosts(connection: Connection): void {
  const left = hasTable(connection, 'left_goods')
    ? `(SELECT cost_price FROM left_goods WHERE fiscal_year_id = year.id AND product_id = product.id
        AND cost_price > 0 AND NOT year.is_active LIMIT 1)`
    : 'NULL'
  connection.exec(`
    INSERT OR IGNORE INTO product_costs (company_id, fiscal_year_id, product_id, cost_price)
    SELECT product.company_id, year.id, product.id, COALESCE(${left}, product.cost_price, 0)
    FROM products product JOIN fiscal_years year ON year.company_id = product.company_id`)
}
