import { sum, sumIf } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { and, equal, inList, type SqlClause } from '../db/sql.ts'
import { IS_COUNT, MOVE_POSITION } from '../db/stockDays.ts'
import {
  type FiscalYear,
  getActiveFiscalYearRecord,
  getEffectiveFiscalYear,
  resolveFiscalYearIdForDate,
} from '../ledger/fiscal/context.ts'
import { valueAt, type Worth } from './worth.ts'

export { IS_COUNT, MOVE_POSITION }

/*
 * Reads quantities in stock. They come from `stock_days`, which keeps the balance of each product and warehouse after
 * every day with moves; `db/stockDays.ts` defines the table.
 *
 * All moves count: a voided document stays, next to the moves that void it. Moves are ordered by `MOVE_POSITION`. Each
 * fiscal year has its own balances.
 */

export interface StockMove {
  product_id: string
  warehouse_id: string | null
  destination_warehouse_id: string | null
  type: string
  quantity: number
  /** The change in `warehouse_id`. For a count, it is updated when moves are entered that are dated before it. */
  stock_change: number | null
}

/** `warehouse_id` is null if no warehouse was named. */
export interface StockQuantity {
  product_id: string
  warehouse_id: string | null
  quantity: number
  last_move_id: string | null
}

/** `balance` is the quantity after the move. */
export interface StockStep<Move> {
  move: Move
  change: number
  balance: number
}

/** Yields each move with its change and the balance after it, for one warehouse or for all together. */
export function* followStock<Move extends StockMove>(
  moves: Iterable<Move>,
  { warehouseId, opening = [] }: { warehouseId?: string; opening?: readonly StockQuantity[] } = {},
): Generator<StockStep<Move>> {
  const balances = new Map<string, number>()
  const add = (productId: string, change: number) => {
    const balance = round((balances.get(productId) ?? 0) + change, 4)
    balances.set(productId, balance)
    return balance
  }
  for (const { product_id, warehouse_id, quantity } of opening)
    if (!warehouseId || warehouse_id === warehouseId) add(product_id, quantity)
  for (const move of moves) {
    const changes = changesOf(move).filter((changed) => !warehouseId || changed.warehouse_id === warehouseId)
    if (changes.length === 0) continue
    const change = sum(changes, 'change', 4)
    yield { move, change, balance: add(move.product_id, change) }
  }
}

/** A transfer changes two warehouses, every other move one. */
function changesOf(move: StockMove): { warehouse_id: string | null; change: number }[] {
  const { type, quantity, stock_change, warehouse_id, destination_warehouse_id: destination } = move
  const own = { warehouse_id, change: stock_change ?? 0 }
  return type === 'TRANSFER' && destination ? [own, { warehouse_id: destination, change: quantity }] : [own]
}

/** The balance of each product after a series of moves. */
export function foldStock(
  moves: Iterable<StockMove>,
  options: { warehouseId?: string } = {},
): Map<string, number> {
  const balances = new Map<string, number>()
  for (const { move, balance } of followStock(moves, options)) balances.set(move.product_id, balance)
  return balances
}

/** The balances of a fiscal year by product and warehouse, optionally for some products or one warehouse. */
export function stockOfYear(
  companyId: string,
  year: Pick<FiscalYear, 'id'> | undefined,
  {
    productId,
    productIds,
    warehouseId,
  }: { productId?: string; productIds?: readonly string[]; warehouseId?: string | null } = {},
): StockQuantity[] {
  const { sql, params } = and(
    { sql: 'company_id = ? AND fiscal_year_id IS ? AND is_latest', params: [companyId, year?.id ?? null] },
    equal('product_id', productId),
    productIds && inList('product_id', productIds),
    equal('warehouse_id', warehouseId),
  )
  return db.all<StockQuantity>(
    `SELECT product_id, warehouse_id, held_in_year AS quantity, last_move_id FROM stock_days WHERE ${sql}`,
    ...params,
  )
}

/** SQL expressions of the surrounding query for the product and, optionally, the warehouse. */
interface StockColumns {
  product: string
  warehouse?: string
  /** The stored total over all years, used if the company has no fiscal years. */
  storedTotal: string
}

/** SQL for the stock of many products in the active fiscal year, even if the user looks at another one. */
export function currentStockSql(
  companyId: string,
  { product, warehouse, storedTotal }: StockColumns,
): SqlClause {
  const year = getActiveFiscalYearRecord(companyId)
  if (!year) return { sql: `COALESCE(${storedTotal}, 0)`, params: [] }
  const inWarehouse = warehouse ? `AND warehouse_id = ${warehouse}` : ''
  return {
    sql: `(SELECT ROUND(TOTAL(held_in_year), 4) FROM stock_days
      WHERE company_id = ? AND fiscal_year_id = ? AND product_id = ${product} AND is_latest ${inWarehouse})`,
    params: [companyId, year.id],
  }
}

/** Quantities of a product by warehouse, and its unit cost, in one fiscal year. */
export interface YearStock {
  cost: number
  /** False if the year has no cost of its own yet and uses the current one. */
  hasOwnCost: boolean
  /**
   * By how much the goods sold in the year have cost less than their moves say. This is the value of the stock minus
   * the value of all moves, minus the same difference for goods that left without a sale.
   */
  savedOnSales: number
  held: ReadonlyMap<string | null, number>
}

interface StockRow {
  own: number | null
  saved: number | null
  today: number | null
  warehouse_id: string | null
  quantity: number | null
  worth: number | null
}

export function stockInYear(companyId: string, yearId: string | undefined, productId: string): YearStock {
  const rows = db.all<StockRow>(
    `SELECT own.cost_price AS own, own.saved_on_unsold AS saved, product.cost_price AS today, day.warehouse_id,
       day.held_in_year AS quantity, day.worth_in_year AS worth
     FROM products product
     LEFT JOIN product_costs own ON own.product_id = product.id AND own.fiscal_year_id = ?
     LEFT JOIN stock_days day ON day.company_id = product.company_id AND day.is_latest
       AND day.fiscal_year_id IS ? AND day.product_id = product.id
     WHERE product.id = ? AND product.company_id = ?`,
    yearId,
    yearId,
    productId,
    companyId,
  )
  const { own = null, saved, today = 0 } = rows[0] ?? {}
  const held = rows.map(({ warehouse_id, quantity }) => [warehouse_id, round(quantity, 4)] as const)
  const cost = own ?? today ?? 0
  const decimals = bookDecimals(companyId)
  const difference = sum(
    rows,
    ({ quantity, worth }) => valueAt(quantity ?? 0, cost, decimals) - (worth ?? 0),
    4,
  )
  return { cost, hasOwnCost: own !== null, savedOnSales: difference - (saved ?? 0), held: new Map(held) }
}

export const totalQuantity = ({ held }: Pick<YearStock, 'held'>): number =>
  sum([...held.values()], undefined, 4)

/** Balances and values of a fiscal year before a day, by product and warehouse. */
export function balancesBefore(
  companyId: string,
  day: string,
  year: Pick<FiscalYear, 'id'>,
  { productId, warehouseId }: { productId?: string; warehouseId?: string } = {},
): (StockQuantity & Worth)[] {
  const { sql, params } = and(
    {
      sql: 'latest.company_id = ? AND latest.fiscal_year_id = ? AND latest.is_latest',
      params: [companyId, year.id],
    },
    equal('latest.product_id', productId),
    equal('latest.warehouse_id', warehouseId),
  )
  return db.all(
    `SELECT before.product_id, before.warehouse_id, before.held_in_year AS quantity, before.last_move_id,
       before.worth_in_year AS worth, before.uncosted_in_year AS uncosted
     FROM stock_days latest JOIN stock_days before ON before.rowid = (
       SELECT rowid FROM stock_days WHERE product_id = latest.product_id AND warehouse_id IS latest.warehouse_id
         AND fiscal_year_id = latest.fiscal_year_id AND day < ? ORDER BY day DESC LIMIT 1)
     WHERE ${sql}`,
    day,
    ...params,
  )
}

/**
 * Balances of a product before a day, by warehouse. Without a year, those of each fiscal year are listed separately.
 */
export function stockBefore(day: string, productId: string, year: FiscalYear | undefined): StockQuantity[] {
  const { sql, params } = and(
    { sql: 'product_id = ? AND day < ?', params: [productId, day] },
    equal('fiscal_year_id', year?.id),
  )
  return db.all<StockQuantity>(
    `SELECT product_id, warehouse_id, held_in_year AS quantity, last_move_id, MAX(day) AS day
     FROM stock_days WHERE ${sql} GROUP BY warehouse_id, fiscal_year_id`,
    ...params,
  )
}

export interface StockFilter {
  productId: string
  /** Any day of the fiscal year. Moves after it count too. */
  dateInYear?: string | null
  fiscalYearId?: string | null
}

type Holding = Pick<StockQuantity, 'warehouse_id' | 'quantity'>

/** The balances of a product by warehouse. A company without fiscal years uses the stored totals. */
export function stockHoldings(companyId: string, filter: StockFilter): Holding[] {
  const { productId, dateInYear, fiscalYearId } = filter
  const named =
    fiscalYearId || dateInYear ? resolveFiscalYearIdForDate(companyId, dateInYear, fiscalYearId) : undefined
  const year = getEffectiveFiscalYear(companyId, named)
  return year ? stockOfYear(companyId, year, { productId }) : storedHoldings(productId)
}

/** The total of `stockHoldings` in one warehouse, or in all. */
export const availableStock = (
  companyId: string,
  { warehouseId, ...filter }: StockFilter & { warehouseId?: string | null },
): number => heldIn(stockHoldings(companyId, filter), warehouseId)

export const heldIn = (holdings: readonly Holding[], warehouseId?: string | null): number =>
  sumIf(holdings, ({ warehouse_id }) => !warehouseId || warehouse_id === warehouseId, 'quantity', 4)

/** The stored totals over all years by warehouse. A null warehouse stands for stock outside any of them. */
export function storedHoldings(productId: string): Holding[] {
  return db.all<Holding>(
    `SELECT warehouse_id, quantity FROM warehouse_stock WHERE product_id = ?
     UNION ALL
     SELECT NULL, COALESCE(stock_quantity, 0) - (SELECT TOTAL(quantity) FROM warehouse_stock WHERE product_id = ?)
     FROM products WHERE id = ?`,
    productId,
    productId,
    productId,
  )
}

/** The moves `sm` that meet all conditions, in their order. */
export function readMoves<Move extends StockMove>(
  companyId: string,
  ...conditions: (SqlClause | undefined)[]
): Move[] {
  const { sql, params } = and({ sql: 'sm.company_id = ?', params: [companyId] }, ...conditions)
  return db.all<Move>(
    `SELECT sm.* FROM stock_moves sm WHERE ${sql} ORDER BY ${MOVE_POSITION('sm')}`,
    ...params,
  )
}
