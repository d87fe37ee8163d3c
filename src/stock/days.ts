import { addDays } from '../../core/dates.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { and, equal, type SqlClause } from '../db/sql.ts'
import { MOVE_DATE, ORDER_IN_DAY, WAS_COUNTED } from '../db/stockDays.ts'
import { resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { availableStock, IS_COUNT } from './reading.ts'
import { worthOf } from './worth.ts'

/*
 * Keeps the daily stock balances in `stock_days`, and the results of stock counts.
 *
 * Stock is the sum of `stock_change` of all moves. A count is stored as the difference between what was found and what
 * the books said. If a move is entered that is dated before a count, the difference of that count changes by the same
 * quantity, so that the counted result and all later balances stay the same.
 *
 * Documents can be undone on a later day than their own. If that happens before a count of a day in between is entered,
 * the count did not find their goods, although the books of its day still hold them: see `undoneQuantitiesAfter`.
 * This holds for mistakes. Material of a cancelled order really was away (`was_away`) until it came back.
 */

/** The change that a move makes to one product in one warehouse. */
interface DayChange {
  companyId: string
  productId: string
  warehouseId: string | null
  yearId: string | null
  day: string
  change: number
  unitCost: number
  moveId: string
  /** The id of the earlier move whose position within the day the new one takes. A later count that day covers both. */
  inPlaceOf: string | null
}

/** A stock count: the first one after a given move. */
export interface Count {
  id: string
  move_date: string
  quantity: number
  /** Difference between what was found and what the books say, by all moves written so far. */
  stock_change: number
  /** The same difference when the count was written. */
  found: number
  unit_cost: number | null
  reference_type: string
  reference_id: string | null
}

export interface GoodsInWarehouse {
  productId: string
  warehouseId: string | null
}

/**
 * The first count of a product in a warehouse after a day, or after the move `inPlaceOf` on that day. Only counts of
 * the same fiscal year apply.
 */
export const firstCountAfter = (
  companyId: string,
  { productId, warehouseId }: GoodsInWarehouse,
  day: string,
  inPlaceOf: string | null = null,
  yearId = resolveFiscalYearIdForDate(companyId, day) ?? null,
): Count | undefined =>
  db.get<Count>(
    `SELECT * FROM stock_moves sm
     WHERE product_id = ? AND warehouse_id IS ? AND fiscal_year_id IS ? AND ${IS_COUNT('sm')}
       AND move_date >= ? AND (move_date > ? OR rowid > (SELECT rowid FROM stock_moves WHERE id = ?))
     ORDER BY move_date, rowid LIMIT 1`,
    productId,
    warehouseId,
    yearId,
    // A new move comes after all counts of its day, so these are read only for a correction.
    inPlaceOf ? day : addDays(day, 1),
    day,
    inPlaceOf,
  )

interface StockDay {
  day: string
  held_in_year: number
  worth_in_year: number
  uncosted_in_year: number
  is_latest: number
}

const lastDayUntil = ({ sql, params }: SqlClause, day: string): StockDay | undefined =>
  db.get<StockDay>(
    `SELECT * FROM stock_days WHERE ${sql} AND day <= ? ORDER BY day DESC LIMIT 1`,
    ...params,
    day,
  )

const daysOf = (productId: string, warehouseId: string | null, yearId: string | null): SqlClause => ({
  sql: 'product_id = ? AND warehouse_id IS ? AND fiscal_year_id IS ?',
  params: [productId, warehouseId, yearId],
})

/**
 * Adds a move to the daily balances. If a later count exists, its difference is adjusted; that count is returned as it
 * was before.
 */
export function addMoveToDays(moved: DayChange): Count | undefined {
  const { companyId, productId, warehouseId, yearId, day, change, unitCost, moveId, inPlaceOf } = moved
  const days = daysOf(productId, warehouseId, yearId)
  const lastMove = inPlaceOf ? lastMoveOn(moved) : moveId
  const before = lastDayUntil(days, day)
  if (before?.day === day) addToDays(days, companyId, { day, change, unitCost, lastMove })
  else insertDay(moved, days, { before, lastMove })
  const count = firstCountAfter(companyId, { productId, warehouseId }, day, inPlaceOf, yearId)
  if (count) {
    const { id, move_date, stock_change, unit_cost } = count
    const left = round(stock_change - change, 4)
    db.run('UPDATE stock_moves SET stock_change = ? WHERE id = ?', left, id)
    addToDays(days, companyId, { day: move_date, change: stock_change, unitCost: unit_cost }, -1)
    addToDays(days, companyId, { day: move_date, change: left, unitCost: unit_cost })
  }
  return count
}

const lastMoveOn = ({ companyId, productId, warehouseId, yearId, day }: DayChange): string | undefined =>
  db.get<{ id: string }>(
    `SELECT id FROM stock_moves sm
     WHERE company_id = ? AND product_id = ? AND fiscal_year_id IS ? AND move_date = ?
       AND (warehouse_id IS ? OR type = 'TRANSFER' AND destination_warehouse_id = ?)
     ORDER BY ${ORDER_IN_DAY('sm')} DESC, rowid DESC LIMIT 1`,
    companyId,
    productId,
    yearId,
    day,
    warehouseId,
    warehouseId,
  )?.id

/** Creates the row for the first move of a day, starting from the previous day's balance. */
function insertDay(
  { companyId, productId, warehouseId, yearId, day, change, unitCost }: DayChange,
  days: SqlClause,
  { before, lastMove }: { before: StockDay | undefined; lastMove: string | undefined },
): void {
  const isLatest = before
    ? before.is_latest
    : !db.get(`SELECT 1 FROM stock_days WHERE ${days.sql} AND day > ?`, ...days.params, day)
  if (before?.is_latest)
    db.run(`UPDATE stock_days SET is_latest = 0 WHERE ${days.sql} AND day = ?`, ...days.params, before.day)
  const { held_in_year = 0, worth_in_year = 0, uncosted_in_year = 0 } = before ?? {}
  const { worth, uncosted } = worthOf(change, unitCost, bookDecimals(companyId))
  insertRow('stock_days', {
    company_id: companyId,
    product_id: productId,
    warehouse_id: warehouseId,
    fiscal_year_id: yearId,
    day,
    held_in_year: round(held_in_year + change, 4),
    worth_in_year: worth_in_year + worth,
    uncosted_in_year: uncosted_in_year + uncosted,
    is_latest: isLatest,
    last_move_id: lastMove,
  })
  if (!isLatest) addToDays(days, companyId, { day: addDays(day, 1), change, unitCost })
}

interface Difference {
  day: string
  change: number
  unitCost: number | null
  /** The id of the last move of the day. */
  lastMove?: string
}

/** Adds a change to the balances of a day and all later ones. With `sign` -1, removes it. */
function addToDays(
  { sql, params }: SqlClause,
  companyId: string,
  { day, change, unitCost, lastMove }: Difference,
  sign: 1 | -1 = 1,
): void {
  const { worth, uncosted } = worthOf(change, unitCost, bookDecimals(companyId))
  db.run(
    `UPDATE stock_days SET held_in_year = ROUND(held_in_year + ?, 4), worth_in_year = worth_in_year + ?,
       uncosted_in_year = uncosted_in_year + ?, last_move_id = IIF(day = ?, ?, last_move_id)
     WHERE ${sql} AND day >= ?`,
    sign * change,
    sign * worth,
    sign * uncosted,
    lastMove && day,
    lastMove,
    ...params,
    day,
  )
}

/** Changes the unit cost of a move and the values in the daily balances. Production uses this when it is repriced. */
export function changeCostOfMove(id: string, unitCost: number): void {
  const move = db.get<ValuedMove>(
    `SELECT *, ${MOVE_DATE('sm')} AS day, stock_change AS change FROM stock_moves sm WHERE id = ?`,
    id,
  )
  if (!move) return
  const { company_id, product_id, warehouse_id, fiscal_year_id, day, change, unit_cost } = move
  const days = daysOf(product_id, warehouse_id, fiscal_year_id)
  const decimals = bookDecimals(company_id)
  const before = worthOf(change, unit_cost, decimals)
  const now = worthOf(change, unitCost, decimals)
  db.run(
    `UPDATE stock_days SET worth_in_year = worth_in_year + ?, uncosted_in_year = uncosted_in_year + ?
     WHERE ${days.sql} AND day >= ?`,
    now.worth - before.worth,
    now.uncosted - before.uncosted,
    ...days.params,
    day,
  )
  db.run('UPDATE stock_moves SET unit_cost = ? WHERE id = ?', unitCost, id)
}

interface ValuedMove {
  company_id: string
  product_id: string
  warehouse_id: string | null
  fiscal_year_id: string | null
  day: string
  change: number
  unit_cost: number | null
}

/** Stock of a product in a warehouse at the end of a day, within the fiscal year of that day. */
export const heldOn = (
  companyId: string,
  productId: string,
  warehouseId: string | null,
  day: string,
): number =>
  lastDayUntil(daysOf(productId, warehouseId, resolveFiscalYearIdForDate(companyId, day) ?? null), day)
    ?.held_in_year ?? 0

/**
 * By how much the stock of a day has changed since because documents were undone or replaced on later days, by
 * product. Wrong goods are not there to be counted, so a count of that day is compared with the stock without them.
 */
export function undoneQuantitiesAfter(
  companyId: string,
  warehouseId: string | null,
  day: string,
  productId?: string,
): ReadonlyMap<string, number> {
  const { sql, params } = and(
    {
      sql: 'back.company_id = ? AND back.fiscal_year_id IS ?',
      params: [companyId, resolveFiscalYearIdForDate(companyId, day) ?? null],
    },
    // The unary plus makes SQLite search the few reversals instead of all moves of the product.
    equal('+back.product_id', productId),
  )
  const undone = db.all<{ product_id: string; change: number }>(
    `SELECT back.product_id, SUM(IIF(back.warehouse_id IS warehouse, back.stock_change, back.quantity)) AS change
     FROM (SELECT ? AS warehouse, ? AS day) CROSS JOIN stock_moves back
       JOIN stock_moves undone ON undone.id = COALESCE(back.undoes, back.replaces)
     WHERE ${sql} AND back.move_date > day AND undone.move_date <= day AND undone.fiscal_year_id IS back.fiscal_year_id
       AND (back.warehouse_id IS warehouse OR back.type = 'TRANSFER' AND back.destination_warehouse_id = warehouse)
       AND back.was_away IS NOT TRUE
     GROUP BY back.product_id`,
    warehouseId,
    day,
    ...params,
  )
  return new Map(undone.map(({ product_id, change }) => [product_id, round(change, 4)]))
}

/** The same for a single product. */
export const undoneQuantityAfter = (
  companyId: string,
  productId: string,
  warehouseId: string | null,
  day: string,
): number => undoneQuantitiesAfter(companyId, warehouseId, day, productId).get(productId) ?? 0

/**
 * The quantity that the books said before the first count after a day. That much can still leave on that day, even if
 * nothing is in stock now, because the count keeps its result.
 */
export function expectedByCount(
  companyId: string,
  goods: GoodsInWarehouse,
  day: string,
  inPlaceOf: string | null = null,
): number | undefined {
  const count = firstCountAfter(companyId, goods, day, inPlaceOf)
  return count && round(count.quantity - count.stock_change, 4)
}

/** The same for all products of a warehouse that were counted after a day. */
export function expectedByCounts(
  companyId: string,
  warehouseId: string,
  day: string,
): ReadonlyMap<string, number> {
  const counts = db.all<{ product_id: string; expected: number }>(
    `SELECT product_id, ROUND(quantity - stock_change, 4) AS expected FROM stock_moves sm
     WHERE company_id = ? AND fiscal_year_id IS ? AND move_date > ? AND warehouse_id = ? AND ${IS_COUNT('sm')}
     ORDER BY move_date DESC, rowid DESC`,
    companyId,
    resolveFiscalYearIdForDate(companyId, day) ?? null,
    day,
    warehouseId,
  )
  return new Map(counts.map(({ product_id, expected }) => [product_id, expected]))
}

/**
 * The quantity that can leave a warehouse on a day: the current stock of its fiscal year, or what the books said before
 * the next count.
 */
export const availableOn = (companyId: string, goods: GoodsInWarehouse, date: string): number =>
  Math.max(
    availableStock(companyId, { ...goods, dateInYear: date }),
    expectedByCount(companyId, goods, date) ?? 0,
  )

/**
 * The date and position for a move that reverses `undoneId`. If the reversed move is a count, or a count already
 * covered it when it was written, the reversal takes its place, so that the count covers both. Undefined for all other
 * moves.
 */
export function positionOfReversal(
  companyId: string,
  undoneId: string | null | undefined,
  day: string,
): { date: string; inPlaceOf: string } | undefined {
  const undone =
    undoneId &&
    db.get<{ date: string; inPlaceOf: string }>(
      `SELECT move_date AS date, COALESCE(in_place_of, id) AS inPlaceOf FROM stock_moves sm
       WHERE id = ? AND (${IS_COUNT('sm')} OR ${WAS_COUNTED('sm')})`,
      undoneId,
    )
  return undone && isSameYear(companyId, undone.date, day) ? undone : undefined
}

/** The last move by which a document has moved a product, in one warehouse or in any. */
export const lastMoveOf = (
  companyId: string,
  documentId: string,
  { productId, warehouseId = null }: { productId: string; warehouseId?: string | null },
): string | undefined =>
  db.get<{ id: string }>(
    `SELECT id FROM stock_moves WHERE company_id = ? AND reference_id = ? AND product_id = ?
       AND warehouse_id IS COALESCE(?, warehouse_id) ORDER BY rowid DESC LIMIT 1`,
    companyId,
    documentId,
    productId,
    warehouseId,
  )?.id

/** A reversal takes the place of a move only within the same fiscal year, because counts cover only their own year. */
export const isSameYear = (companyId: string, one: string, other: string): boolean =>
  resolveFiscalYearIdForDate(companyId, one) === resolveFiscalYearIdForDate(companyId, other)
