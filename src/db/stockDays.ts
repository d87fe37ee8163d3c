import { entryDecimals } from '../../core/entries.ts'
import { decimalPlaces } from '../../core/numbers.ts'
import type { Connection } from './connection.ts'
import { COMPANY, ensureTable, type Table } from './schema.ts'

/*
 * Stock on hand per product, warehouse and day, so that a quantity is read from one row instead of being
 * summed from all stock moves. The stock writer keeps the table up to date.
 */

/**
 * Whether a type of move increases or decreases the stock of its warehouse. A transfer also increases
 * that of its destination.
 */
export const DIRECTIONS: Readonly<Record<string, 1 | -1>> = {
  IN: 1,
  RECEIPT: 1,
  ADJUSTMENT: 1,
  OUT: -1,
  ISSUE: -1,
  TRANSFER: -1,
}

/** SQL for the business date of a stock move. Very old moves only have the time of their creation. */
export const MOVE_DATE = (alias: string): string =>
  `COALESCE(NULLIF(${alias}.move_date, ''), SUBSTR(${alias}.created_at, 1, 10))`

/**
 * SQL for the order of stock moves: by date, then by order of creation. A move that corrects an earlier one
 * takes the place of that one. Usable in ORDER BY and as a row value in comparisons.
 */
export const MOVE_POSITION = (alias: string): string =>
  `${MOVE_DATE(alias)}, ${ORDER_IN_DAY(alias)}, ${alias}.rowid`

export const ORDER_IN_DAY = (alias: string): string =>
  `IIF(${alias}.in_place_of IS NULL, ${alias}.rowid,
    (SELECT replaced.rowid FROM stock_moves replaced WHERE replaced.id = ${alias}.in_place_of))`

/**
 * SQL condition for moves that can change the average cost: receipts, and reversals of finished goods, which
 * leave at the cost at which they were received. All other issues leave the cost unchanged.
 */
export const MAY_CHANGE_COST = (alias: string): string =>
  `(${alias}.stock_change > 0 OR ${alias}.reference_type = 'FINISHED_GOODS_REVERSAL')`

/**
 * SQL condition for receipts that can bring in what the previous fiscal year has left. Deliveries, gifts and goods found
 * at a count can't. Receipts without a purpose can be either.
 */
export const MAY_BRING_LEFT_GOODS = (document: string): string =>
  `(${document}.doc_type = 'RECEIPT' AND ${document}.reversal_document_id IS NULL
    AND COALESCE(${document}.purpose, 'OPENING') = 'OPENING')`

/**
 * SQL condition for stock counts that are still valid. A move dated before a count changes the difference
 * that the count found, not the stock after it.
 */
export const IS_COUNT = (alias: string): string =>
  `(${alias}.type = 'ADJUSTMENT' AND ${alias}.found IS NOT NULL)`

/**
 * The same condition for moves that have no `stock_change` yet. Of warehouse documents, only those of the
 * type COUNT set a quantity.
 */
const WAS_A_COUNT = `(sm.type = 'ADJUSTMENT' AND sm.stock_change IS NULL AND sm.quantity >= 0 AND NOT
  (COALESCE(sm.reference_type, '') = 'WAREHOUSE_DOCUMENT' AND EXISTS (
    SELECT 1 FROM warehouse_documents WHERE id = sm.reference_id AND doc_type <> 'COUNT')))`

/**
 * SQL condition: a count dated after the move `sm` existed before the move was written, so the move has not changed the
 * current stock. For a correction that issues goods again, the first issue (`out_since`) decides. Only a correction can
 * take a position before a count of the same day, so that all other moves need not read the counts of their day.
 */
export const WAS_COUNTED = (sm: string): string =>
  `EXISTS (SELECT 1 FROM stock_moves counted
     WHERE counted.product_id = ${sm}.product_id AND +counted.fiscal_year_id IS ${sm}.fiscal_year_id
       AND (counted.warehouse_id IS ${sm}.warehouse_id OR counted.warehouse_id = ${sm}.destination_warehouse_id)
       AND counted.move_date > IIF(${sm}.in_place_of IS NULL, ${sm}.move_date, DATE(${sm}.move_date, '-1 day'))
       AND ${IS_COUNT('counted')} AND (${MOVE_POSITION('counted')}) > (${MOVE_POSITION(sm)})
       AND +counted.rowid < IFNULL((SELECT rowid FROM stock_moves since WHERE since.id = ${sm}.out_since), ${sm}.rowid))`

/**
 * All values are running totals within the fiscal year at the end of the day: the quantity, its value at the
 * costs of the moves, and the quantity that moved without a cost.
 */
export const STOCK_DAYS: Table = {
  name: 'stock_days',
  columns: `${COMPANY},
    product_id TEXT NOT NULL REFERENCES products(id) ON DELETE CASCADE,
    warehouse_id TEXT,
    fiscal_year_id TEXT REFERENCES fiscal_years(id) ON DELETE SET NULL,
    day TEXT NOT NULL,
    held_in_year REAL NOT NULL,
    worth_in_year REAL NOT NULL DEFAULT 0,
    uncosted_in_year REAL NOT NULL DEFAULT 0,
    is_latest INTEGER NOT NULL DEFAULT 1,
    last_move_id TEXT`,
  indexes: [
    'idx_stock_days_shelf (product_id, warehouse_id, fiscal_year_id, day)',
    `idx_stock_days_shelves (company_id, fiscal_year_id, product_id, warehouse_id, held_in_year, last_move_id)
      WHERE is_latest`,
    'idx_stock_days_year (fiscal_year_id)',
  ],
}

/**
 * The average cost of each product in each fiscal year. `products.cost_price` repeats the cost of the
 * active year, and applies to years in which the product has no row yet. `saved_on_unsold` is how much less
 * the goods issued without a sale (by warehouse documents, counts and manual moves) cost than their moves
 * state.
 */
export const PRODUCT_COSTS: Table = {
  name: 'product_costs',
  columns: `${COMPANY},
    fiscal_year_id TEXT NOT NULL REFERENCES fiscal_years(id) ON DELETE CASCADE,
    product_id TEXT NOT NULL REFERENCES products(id) ON DELETE CASCADE,
    cost_price REAL NOT NULL,
    saved_on_unsold REAL,
    PRIMARY KEY (product_id, fiscal_year_id)`,
  indexes: ['idx_product_costs_year (fiscal_year_id)'],
}

/**
 * The costs that users have entered, in this order. Each applies from its day until the next one. `last_move`
 * is the rowid of the product's latest stock move at that time.
 */
export const ENTERED_COSTS: Table = {
  name: 'entered_costs',
  columns: `${COMPANY},
    fiscal_year_id TEXT NOT NULL REFERENCES fiscal_years(id) ON DELETE CASCADE,
    product_id TEXT NOT NULL REFERENCES products(id) ON DELETE CASCADE,
    day TEXT NOT NULL,
    last_move INTEGER NOT NULL,
    unit_cost REAL NOT NULL,
    PRIMARY KEY (product_id, fiscal_year_id, day, last_move)`,
  indexes: ['idx_entered_costs_year (fiscal_year_id, day)'],
}

/**
 * The difference between the value of the stock and its inventory account, per fiscal year, while it is too
 * small for a journal entry.
 */
export const STOCK_FRACTIONS: Table = {
  name: 'stock_fractions',
  columns: `${COMPANY},
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    fiscal_year_id TEXT NOT NULL,
    amount REAL NOT NULL,
    PRIMARY KEY (account_id, fiscal_year_id)`,
}

const SIGNED_QUANTITY = `CASE type ${Object.entries(DIRECTIONS)
  .map(([type, direction]) => `WHEN '${type}' THEN ${direction}`)
  .join(' ')} ELSE 0 END * quantity`

/**
 * Rounds in SQL exactly as `round` does: half up, with a tiny addend for floating-point
 * numbers just below the half.
 */
export const ROUNDED = (amount: string, scale: string): string =>
  `CAST((${amount} + 2.220446049250313e-16) * ${scale} + 0.5 AS INTEGER) / (${scale} * 1.0)`

/** The number of smallest currency units per unit, for companies that have set their decimal places. */
function scalesOf(connection: Pick<Connection, 'all'>): Record<string, number> {
  const set = connection.all<{ company_id: string; setting_value: string | null }>(
    "SELECT company_id, setting_value FROM company_settings WHERE setting_key = 'number_decimal_places'",
  )
  return Object.fromEntries(
    set.map((row) => [row.company_id, 10 ** entryDecimals(decimalPlaces(row.setting_value))]),
  )
}

/** SQL for the fiscal year of a move that has none, by its date. */
const YEAR_OF_DAY = `(SELECT id FROM fiscal_years year WHERE year.company_id = sm.company_id
  AND ${MOVE_DATE('sm')} BETWEEN start_date AND end_date ORDER BY is_active DESC, start_date DESC LIMIT 1)`

/** Drops and rebuilds the table, for files of earlier versions. */
export function rebuildStockDaysTable(connection: Connection): void {
  connection.run('DROP TABLE IF EXISTS stock_days')
  ensureTable(connection, STOCK_DAYS)
  recomputeStockDays(connection)
}

/**
 * Sets the total quantities in `products` and `warehouse_stock` to the sum over all years, for
 * products with adjustments.
 */
export function recomputeStockTotals(connection: Pick<Connection, 'run'>, companyId?: string): void {
  const held = 'SELECT ROUND(TOTAL(held_in_year), 4) FROM stock_days day WHERE is_latest AND day.product_id ='
  const isAffected = `company_id = COALESCE(?, company_id) AND EXISTS (
    SELECT 1 FROM stock_moves sm WHERE type = 'ADJUSTMENT' AND sm.product_id =`
  connection.run(
    `UPDATE products SET stock_quantity = (${held} products.id) WHERE ${isAffected} products.id)`,
    companyId ?? null,
  )
  connection.run(
    `UPDATE warehouse_stock AS stored SET quantity = (${held} stored.product_id AND day.warehouse_id = stored.warehouse_id)
     WHERE ${isAffected} stored.product_id)`,
    companyId ?? null,
  )
}

/**
 * Rebuilds `stock_days` from the stock moves, for one company or for all, and sets `stock_change` and `found`
 * of the moves. Needed for moves that the stock writer has not written, such as those of an earlier version.
 */
export function recomputeStockDays(connection: Pick<Connection, 'run' | 'all'>, companyId?: string): void {
  connection.run('DELETE FROM stock_days WHERE company_id = COALESCE(?, company_id)', companyId ?? null)
  connection.run(
    `CREATE TEMP TABLE reckoned AS WITH move AS MATERIALIZED (
       SELECT sm.*, sm.rowid AS row, ${MOVE_DATE('sm')} AS day,
         COALESCE(NULLIF(sm.fiscal_year_id, ''), ${YEAR_OF_DAY}) AS year,
         ${IS_COUNT('sm')} OR ${WAS_A_COUNT} AS is_count,
         ROW_NUMBER() OVER (ORDER BY ${MOVE_POSITION('sm')}) * 2 AS written,
         COALESCE(sm.unit_cost, 0) AS cost, COALESCE(scale.value, 100) AS scale
       FROM stock_moves sm JOIN products product ON product.id = sm.product_id
       LEFT JOIN json_each(?) scale ON scale.key = sm.company_id
       WHERE sm.company_id = COALESCE(?, sm.company_id)),
     effect AS (
       SELECT company_id, product_id, warehouse_id AS warehouse, year, day, is_count, written, id, row, cost, scale,
         IIF(type = 'ADJUSTMENT' AND NOT is_count, COALESCE(stock_change, quantity), ${SIGNED_QUANTITY} - IFNULL(undone_later, 0)) AS change
       FROM move
       UNION ALL
       SELECT company_id, product_id, destination_warehouse_id, year, day, 0, written + 1, id, NULL, cost, scale, quantity
       FROM move
       WHERE type = 'TRANSFER' AND destination_warehouse_id <> ''),
     counted AS (
       SELECT *, SUM(is_count) OVER (PARTITION BY product_id, warehouse, year ORDER BY day, written) AS counts
       FROM effect),
     running AS (
       SELECT *, SUM(change) OVER (PARTITION BY product_id, warehouse, year, counts ORDER BY day, written) AS held,
         LEAD(day) OVER (PARTITION BY product_id, warehouse, year ORDER BY day, written) AS next_day
       FROM counted),
     changed AS (
       SELECT *, ROUND(held - LAG(held, 1, 0) OVER (PARTITION BY product_id, warehouse, year ORDER BY day, written), 4) AS changed
       FROM running)
     SELECT *,
       SUM(SIGN(changed) * ${ROUNDED('ABS(changed) * cost', 'scale')}) OVER in_year AS worth,
       SUM(IIF(cost = 0, changed, 0)) OVER in_year AS uncosted
     FROM changed WINDOW in_year AS (PARTITION BY product_id, warehouse, year ORDER BY day, written)
     ORDER BY day, written`,
    JSON.stringify(scalesOf(connection)),
    companyId ?? null,
  )
  connection.run(
    `INSERT INTO stock_days (company_id, product_id, warehouse_id, fiscal_year_id, day, held_in_year,
       worth_in_year, uncosted_in_year, is_latest, last_move_id)
     SELECT company_id, product_id, warehouse, year, day, held, worth, uncosted, next_day IS NULL, id
     FROM reckoned WHERE next_day IS NOT day ORDER BY rowid`,
  )
  connection.run(
    `UPDATE stock_moves SET stock_change = changed, found = IIF(is_count, IFNULL(found, changed), NULL)
     FROM reckoned WHERE row = stock_moves.rowid AND (stock_change IS NOT changed OR is_count AND found IS NULL)`,
  )
  connection.run('DROP TABLE reckoned')
}
