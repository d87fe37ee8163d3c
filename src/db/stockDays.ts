import { entryDecimals } from '../../core/entries.ts'
import { decimalPlaces } from '../../core/numbers.ts'
import type { Connection } from './connection.ts'
import { COMPANY, type Table } from './schema.ts'

/*
 * What stock moves mean to the database. What they have left of a product in a place is kept for each day on which it
 * moved, so that nobody has to add up its past.
 */

/** Whether a move adds to the warehouse that it names or takes from it. A transfer adds to its destination. */
export const DIRECTIONS: Readonly<Record<string, 1 | -1>> = {
  IN: 1,
  RECEIPT: 1,
  ADJUSTMENT: 1,
  OUT: -1,
  ISSUE: -1,
  TRANSFER: -1,
}

/** The business date of a stock move; very old ones have only the time at which they were written. */
export const MOVE_DATE = (alias: string): string =>
  `COALESCE(NULLIF(${alias}.move_date, ''), SUBSTR(${alias}.created_at, 1, 10))`

/**
 * The place of a move in the book of stock: by its date, then by the order in which moves were written. One that a
 * document has put right since stands where the document does. It can be compared as a row, and sorted by.
 */
export const MOVE_POSITION = (alias: string): string =>
  `${MOVE_DATE(alias)}, ${ROW_OF_DAY(alias)}, ${alias}.rowid`

const ROW_OF_DAY = (alias: string): string =>
  `IIF(${alias}.in_place_of IS NULL, ${alias}.rowid,
    (SELECT replaced.rowid FROM stock_moves replaced WHERE replaced.id = ${alias}.in_place_of))`

/** Whether a move says what its warehouse holds: of documents only a count does, as long as nobody takes it back. */
export function SETS_STOCK(alias: string): string {
  const document = `SELECT 1 FROM warehouse_documents
    WHERE id = ${alias}.reference_id AND (doc_type <> 'COUNT' OR reversal_document_id <> '')`
  return `(${alias}.type = 'ADJUSTMENT' AND ${alias}.quantity >= 0 AND NOT
    (COALESCE(${alias}.reference_type, '') = 'WAREHOUSE_DOCUMENT' AND EXISTS (${document})))`
}

/**
 * `held` is what there was over the years when the day ended, `held_in_year` what the moves of its fiscal year alone
 * have left. A row that `is_counted` starts anew from a count, so nothing that comes before it reaches beyond.
 * `worth_in_year` is what the moves of the year have added at their own costs, and `uncosted_in_year` how much has moved
 * without a cost.
 */
export const STOCK_DAYS: Table = {
  name: 'stock_days',
  columns: `${COMPANY},
    product_id TEXT NOT NULL REFERENCES products(id) ON DELETE CASCADE,
    warehouse_id TEXT,
    fiscal_year_id TEXT REFERENCES fiscal_years(id) ON DELETE SET NULL,
    day TEXT NOT NULL,
    held REAL NOT NULL,
    held_in_year REAL NOT NULL,
    worth_in_year REAL NOT NULL DEFAULT 0,
    uncosted_in_year REAL NOT NULL DEFAULT 0,
    is_counted INTEGER NOT NULL DEFAULT 0,
    is_latest INTEGER NOT NULL DEFAULT 1,
    last_move_id TEXT`,
  indexes: [
    'idx_stock_days_place (product_id, warehouse_id, day)',
    `idx_stock_days_shelves (company_id, fiscal_year_id, product_id, warehouse_id, held_in_year, last_move_id)
      WHERE is_latest`,
    'idx_stock_days_year (fiscal_year_id)',
  ],
}

/**
 * What each product costs in each year: the average of what the year has of it. `products.cost_price` repeats that of the
 * active one, and stands for a year that has had nothing to do with a product yet.
 */
export const PRODUCT_COSTS: Table = {
  name: 'product_costs',
  columns: `${COMPANY},
    fiscal_year_id TEXT NOT NULL REFERENCES fiscal_years(id) ON DELETE CASCADE,
    product_id TEXT NOT NULL REFERENCES products(id) ON DELETE CASCADE,
    cost_price REAL NOT NULL,
    PRIMARY KEY (product_id, fiscal_year_id)`,
  indexes: ['idx_product_costs_year (fiscal_year_id)'],
}

/**
 * What the goods of a year are worth more than their inventory account says, as long as it is too little for an entry. A
 * company without years has none here either.
 */
export const STOCK_FRACTIONS: Table = {
  name: 'stock_fractions',
  columns: `${COMPANY},
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    fiscal_year_id TEXT NOT NULL,
    amount REAL NOT NULL,
    PRIMARY KEY (account_id, fiscal_year_id)`,
}

const MOVED = `CASE sm.type ${Object.entries(DIRECTIONS)
  .map(([type, direction]) => `WHEN '${type}' THEN ${direction}`)
  .join(
    ' ',
  )} ELSE 0 END * IIF(sm.type = 'ADJUSTMENT' AND NOT ${SETS_STOCK('sm')}, COALESCE(sm.stock_change, sm.quantity), sm.quantity)`

/** An amount as `round` gives it: halves up, and the nudge lifts what is kept a little below its half. */
export const ROUNDED = (amount: string, scale: string): string =>
  `CAST((${amount} + 2.220446049250313e-16) * ${scale} + 0.5 AS INTEGER) / (${scale} * 1.0)`

/** How many of its smallest units make one of the currency of a company, as far as it has said so. */
function scalesOf(connection: Pick<Connection, 'all'>): Record<string, number> {
  const set = connection.all<{ company_id: string; setting_value: string | null }>(
    "SELECT company_id, setting_value FROM company_settings WHERE setting_key = 'number_decimal_places'",
  )
  return Object.fromEntries(
    set.map((row) => [row.company_id, 10 ** entryDecimals(decimalPlaces(row.setting_value))]),
  )
}

/** The year of a move that is stamped with none. */
const YEAR_OF_DAY = `(SELECT id FROM fiscal_years year WHERE year.company_id = sm.company_id
  AND ${MOVE_DATE('sm')} BETWEEN start_date AND end_date ORDER BY is_active DESC, start_date DESC LIMIT 1)`

/** Reckons all days of a company, or of all, anew from its moves: for files and moves that the writer has not seen. */
export function reckonStockDays(connection: Pick<Connection, 'run' | 'all'>, companyId?: string): void {
  connection.run('DELETE FROM stock_days WHERE company_id = COALESCE(?, company_id)', companyId ?? null)
  connection.run(
    `CREATE TEMP TABLE reckoned AS WITH move AS MATERIALIZED (
       SELECT sm.*, ${MOVE_DATE('sm')} AS day, COALESCE(NULLIF(sm.fiscal_year_id, ''), ${YEAR_OF_DAY}) AS year,
         ${MOVED} AS change, ${SETS_STOCK('sm')} AS sets_stock,
         ROW_NUMBER() OVER (ORDER BY ${MOVE_POSITION('sm')}) * 2 AS written,
         COALESCE(sm.unit_cost, 0) AS cost, COALESCE(scale.value, 100) AS scale
       FROM stock_moves sm JOIN products product ON product.id = sm.product_id
       LEFT JOIN json_each(?) scale ON scale.key = sm.company_id
       WHERE sm.company_id = COALESCE(?, sm.company_id)),
     effect AS (
       SELECT company_id, product_id, warehouse_id AS place, year, day, change, sets_stock, written, id, cost, scale
       FROM move
       UNION ALL
       SELECT company_id, product_id, destination_warehouse_id, year, day, -change, 0, written + 1, id, cost, scale
       FROM move
       WHERE type = 'TRANSFER' AND destination_warehouse_id <> ''),
     counted AS (
       SELECT *, SUM(sets_stock) OVER (PARTITION BY product_id, place, year ORDER BY day, written) AS counts_in_year
       FROM effect),
     running AS (
       SELECT *,
         SUM(change) OVER (PARTITION BY product_id, place, year, counts_in_year ORDER BY day, written) AS held_in_year,
         MAX(sets_stock) OVER (PARTITION BY product_id, place, year, day) AS is_counted,
         LEAD(day) OVER (PARTITION BY product_id, place, year ORDER BY day, written) AS next_day
       FROM counted),
     changed AS (
       SELECT *, held_in_year - LAG(held_in_year, 1, 0)
         OVER (PARTITION BY product_id, place, year ORDER BY day, written) AS changed FROM running),
     valued AS (
       SELECT *, SUM(changed) OVER (PARTITION BY product_id, place ORDER BY day, written) AS held,
         SUM(SIGN(changed) * ${ROUNDED('ABS(changed) * cost', 'scale')}) OVER in_year AS worth_in_year,
         SUM(IIF(cost = 0, changed, 0)) OVER in_year AS uncosted_in_year
       FROM changed WINDOW in_year AS (PARTITION BY product_id, place, year ORDER BY day, written))
     SELECT * FROM valued ORDER BY day, written`,
    JSON.stringify(scalesOf(connection)),
    companyId ?? null,
  )
  connection.run(
    `INSERT INTO stock_days (company_id, product_id, warehouse_id, fiscal_year_id, day, held, held_in_year,
       worth_in_year, uncosted_in_year, is_counted, is_latest, last_move_id)
     SELECT company_id, product_id, place, year, day, held, held_in_year, worth_in_year, uncosted_in_year, is_counted,
       next_day IS NULL, id
     FROM reckoned WHERE next_day IS NOT day ORDER BY rowid`,
  )
  connection.run(
    `UPDATE stock_moves SET stock_change = ROUND(changed, 4), found = IFNULL(found, ROUND(changed, 4))
     FROM reckoned WHERE reckoned.id = stock_moves.id AND sets_stock`,
  )
  connection.run('DROP TABLE reckoned')
}
