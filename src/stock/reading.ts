import { sumIf } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'
import { and, equal, type SqlClause } from '../db/sql.ts'
import {
  buildStockMoveFyClause,
  type FiscalYear,
  getEffectiveFiscalYear,
  MOVE_DATE,
  resolveFiscalYearIdForDate,
} from '../ledger/fiscal/context.ts'

/*
 * What stock moves mean is said here once, for the program and for the database. Moves are read in the order of
 * `MOVE_POSITION`, and a quantity of the company is the sum of what its warehouses hold.
 */

export interface StockMove {
  product_id: string
  warehouse_id: string | null
  destination_warehouse_id: string | null
  type: string
  quantity: number
  /** Whether it says what its warehouse holds, not what has come or gone: `SETS_STOCK`. */
  sets_stock: number
}

/** What one product has in one warehouse, or where no warehouse has been named. */
export interface StockQuantity {
  product_id: string
  warehouse_id: string | null
  quantity: number
  /** The `rowid` of the latest move that counts towards it. */
  last_move: number
}

/** Whether a move adds to the warehouse that it names or takes from it. A transfer adds to its destination. */
const DIRECTIONS: Readonly<Record<string, 1 | -1>> = {
  IN: 1,
  RECEIPT: 1,
  ADJUSTMENT: 1,
  OUT: -1,
  ISSUE: -1,
  TRANSFER: -1,
}

/** References whose moves always count. */
const ALWAYS_COUNTED = [
  'MANUAL',
  'INITIAL',
  'OPENING',
  'TRANSFER',
  'PRODUCTION',
  'PRODUCTION_ORDER',
  'PRODUCTION_RETURN',
  'PRODUCTION_REVERSAL',
]

/** References whose moves count as long as their document is in one of these states. */
const COUNTED_DOCUMENTS: Readonly<Record<string, [table: string, ...states: string[]]>> = {
  WAREHOUSE_DOCUMENT: ['warehouse_documents', 'POSTED'],
  SALES_INVOICE: ['sales_invoices', 'POSTED', 'PAID'],
  SALES_INVOICE_EDIT: ['sales_invoices', 'POSTED', 'PAID'],
  PURCHASE_INVOICE: ['purchase_invoices', 'POSTED', 'PAID'],
  PURCHASE_RECEIPT: ['purchase_invoices', 'POSTED', 'PAID'],
  PURCHASE: ['purchase_invoices', 'POSTED', 'PAID'],
  SALES_RETURN: ['sales_returns', 'POSTED'],
  PURCHASE_RETURN: ['purchase_returns', 'POSTED'],
}

const texts = (values: readonly string[]): string => values.map((value) => `'${value}'`).join(', ')

/**
 * The condition for moves that count towards a quantity. Those of a document that has been voided do not, and neither
 * do the moves that voided it. If the goods have been counted in between, the count has reckoned with the document;
 * from then on all its moves count.
 */
export function COUNTED_MOVES(alias: string): string {
  const documents = Object.entries(COUNTED_DOCUMENTS).map(
    ([reference, [table, ...states]]) =>
      `WHEN '${reference}' THEN (SELECT status IN (${texts(states)}) FROM ${table} WHERE id = ${alias}.reference_id)`,
  )
  return `(CASE COALESCE(${alias}.reference_type, 'MANUAL') ${documents.join(' ')}
    ELSE COALESCE(${alias}.reference_type, 'MANUAL') IN (${texts(ALWAYS_COUNTED)}) END OR ${COUNTED_SINCE(alias)})`
}

/**
 * Whether goods have been counted between an earlier move of the same document and this one. Positions say so; the
 * dates only lead to the counts.
 */
const COUNTED_SINCE = (alias: string): string =>
  `EXISTS (SELECT 1 FROM stock_moves earlier CROSS JOIN stock_moves counting
     WHERE earlier.company_id = ${alias}.company_id AND earlier.reference_id = ${alias}.reference_id
       AND +earlier.product_id = ${alias}.product_id AND counting.product_id = ${alias}.product_id
       AND counting.warehouse_id IS ${alias}.warehouse_id AND ${SETS_STOCK('counting')}
       AND counting.move_date BETWEEN earlier.move_date AND ${alias}.move_date
       AND ${MOVE_POSITION('counting')} BETWEEN ${MOVE_POSITION('earlier')} AND ${MOVE_POSITION(alias)})`

/** Whether a move says what its warehouse holds: a count does, a correction by so much does not. */
export function SETS_STOCK(alias: string): string {
  const document = `SELECT 1 FROM warehouse_documents WHERE id = ${alias}.reference_id AND doc_type = 'ADJUSTMENT'`
  return `(${alias}.type = 'ADJUSTMENT' AND ${alias}.quantity >= 0 AND NOT
    (COALESCE(${alias}.reference_type, '') = 'WAREHOUSE_DOCUMENT' AND EXISTS (${document})))`
}

/**
 * The place of a move in the book of stock: by its date, then by the order in which moves were written. Only the
 * database can compare it; for a number of the program it is too large.
 */
export const MOVE_POSITION = (alias: string): string =>
  `(CAST(REPLACE(${MOVE_DATE(alias)}, '-', '') AS INTEGER) * 10000000000 + ${alias}.rowid)`

/** What a move changes in a warehouse that holds `running` of its product; by default in the one that it names. */
export function stockEffect(move: StockMove, running: number, warehouseId = move.warehouse_id): number {
  const { type, quantity, destination_warehouse_id: destination } = move
  const arriving = type === 'TRANSFER' && destination && destination === warehouseId ? quantity : 0
  if (move.warehouse_id !== warehouseId) return arriving
  return move.sets_stock ? quantity - running : arriving + (DIRECTIONS[type] ?? 0) * quantity
}

/** What one move has changed, and what there was of its product after it. */
export interface StockStep<Move> {
  move: Move
  change: number
  balance: number
}

/** Follows moves in their order: those of one warehouse, or of all, whose quantities are then added up. */
export function* followStock<Move extends StockMove>(
  moves: Iterable<Move>,
  { warehouseId }: { warehouseId?: string } = {},
): Generator<StockStep<Move>> {
  const held = new Map<string, number>()
  const balances = new Map<string, number>()
  for (const move of moves) {
    const { product_id } = move
    const places = placesOf(move).filter((place) => !warehouseId || place === warehouseId)
    if (places.length === 0) continue
    let change = 0
    for (const place of places) {
      const key = `${product_id} ${place}`
      const running = held.get(key) ?? 0
      const effect = stockEffect(move, running, place)
      held.set(key, running + effect)
      change += effect
    }
    const balance = round((balances.get(product_id) ?? 0) + change, 4)
    balances.set(product_id, balance)
    yield { move, change: round(change, 4), balance }
  }
}

/** The warehouses that a move changes. */
function placesOf({
  type,
  warehouse_id,
  destination_warehouse_id: destination,
}: StockMove): (string | null)[] {
  return type === 'TRANSFER' && destination ? [warehouse_id, destination] : [warehouse_id]
}

/** What is left of each product after a series of moves, in one warehouse or in all. */
export function foldStock(
  moves: Iterable<StockMove>,
  options: { warehouseId?: string } = {},
): Map<string, number> {
  const left = new Map<string, number>()
  for (const { move, balance } of followStock(moves, options)) left.set(move.product_id, balance)
  return left
}

const MOVED = `CASE sm.type ${Object.entries(DIRECTIONS)
  .map(([type, direction]) => `WHEN '${type}' THEN ${direction}`)
  .join(' ')} ELSE 0 END * sm.quantity`

/**
 * The same for the database: what the moves `sm` that meet a condition leave of each product in each warehouse. Of
 * what came before the last count of a warehouse nothing is left.
 */
export function stockQuantities(condition: SqlClause): StockQuantity[] {
  return db.all<StockQuantity>(
    `WITH move AS MATERIALIZED (
       SELECT sm.product_id, COALESCE(sm.warehouse_id, '') AS warehouse_id, ${MOVED} AS change,
         CASE sm.type WHEN 'TRANSFER' THEN sm.destination_warehouse_id END AS destination_id,
         ${SETS_STOCK('sm')} AS sets_stock, ${MOVE_POSITION('sm')} AS position
       FROM stock_moves sm WHERE ${condition.sql}),
     last_count AS MATERIALIZED (
       SELECT product_id, warehouse_id, MAX(position) AS position FROM move WHERE sets_stock
       GROUP BY product_id, warehouse_id),
     effect AS (
       SELECT product_id, warehouse_id, change, position FROM move
       UNION ALL
       SELECT product_id, destination_id, -change, position FROM move WHERE destination_id IS NOT NULL)
     SELECT effect.product_id, NULLIF(effect.warehouse_id, '') AS warehouse_id, SUM(effect.change) AS quantity,
       MAX(effect.position) % 10000000000 AS last_move
     FROM effect LEFT JOIN last_count USING (product_id, warehouse_id)
     WHERE last_count.position IS NULL OR effect.position >= last_count.position
     GROUP BY effect.product_id, effect.warehouse_id`,
    ...condition.params,
  )
}

/** What the moves of a year that count leave of each product in each warehouse, or of one product or warehouse. */
export function stockOfYear(
  companyId: string,
  year: FiscalYear | undefined,
  { productId, warehouseId }: { productId?: string; warehouseId?: string | null } = {},
): StockQuantity[] {
  const quantities = stockQuantities(
    and(
      { sql: 'sm.company_id = ?', params: [companyId] },
      equal('sm.product_id', productId),
      warehouseId
        ? { sql: '? IN (sm.warehouse_id, sm.destination_warehouse_id)', params: [warehouseId] }
        : undefined,
      buildStockMoveFyClause(year),
      { sql: COUNTED_MOVES('sm'), params: [] },
    ),
  )
  return warehouseId ? quantities.filter((held) => held.warehouse_id === warehouseId) : quantities
}

export interface StockQuestion {
  productId: string
  /** The day whose fiscal year is meant. All of that year counts, also what comes after the day. */
  date?: string | null
  fiscalYearId?: string | null
}

type Holding = Pick<StockQuantity, 'warehouse_id' | 'quantity'>

/** What a year has left of one product. A company without fiscal years goes by the quantities that it keeps. */
export function stockHoldings(companyId: string, question: StockQuestion): Holding[] {
  const { productId, date, fiscalYearId } = question
  const named = fiscalYearId || date ? resolveFiscalYearIdForDate(companyId, date, fiscalYearId) : undefined
  const year = getEffectiveFiscalYear(companyId, named)
  return year ? stockOfYear(companyId, year, { productId }) : keptHoldings(productId)
}

/** The same as one number: in a warehouse or, if none is named, in all together. */
export const availableStock = (
  companyId: string,
  { warehouseId, ...question }: StockQuestion & { warehouseId?: string | null },
): number => heldIn(stockHoldings(companyId, question), warehouseId)

export const heldIn = (holdings: readonly Holding[], warehouseId?: string | null): number =>
  sumIf(holdings, ({ warehouse_id }) => !warehouseId || warehouse_id === warehouseId, 'quantity', 4)

/** What is kept of a product over the years; whatever is in none of its warehouses stands under null. */
export function keptHoldings(productId: string): Holding[] {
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

/** The moves `sm` of a company that meet all conditions, in their order. */
export function readMoves(companyId: string, ...conditions: (SqlClause | undefined)[]): StockMove[] {
  const { sql, params } = and({ sql: 'sm.company_id = ?', params: [companyId] }, ...conditions)
  return db.all<StockMove>(
    `SELECT sm.*, ${SETS_STOCK('sm')} AS sets_stock FROM stock_moves sm
     WHERE ${sql} ORDER BY ${MOVE_POSITION('sm')}`,
    ...params,
  )
}
