import { addDays } from '../../core/dates.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import type { SqlClause } from '../db/sql.ts'
import { MOVE_DATE, ROW_OF_DAY } from '../db/stockDays.ts'
import { resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { availableStock, IS_COUNT, MOVE_POSITION } from './reading.ts'
import { worthOf } from './worth.ts'

/*
 * What there is of a product is the sum of what its moves have changed. A count is a difference like any other: whatever is
 * dated before it lowers that by as much, and changes nothing of what was found.
 */

/** What a move changes in one place. */
export interface PlaceChange {
  companyId: string
  productId: string
  place: string | null
  yearId: string | null
  day: string
  change: number
  unitCost: number
  moveId: string
  /** The move in whose place of the day it stands, if a count of that day comes behind. */
  inPlaceOf: string | null
}

/** The first count behind a move. */
export interface Count {
  id: string
  move_date: string
  quantity: number
  /** How much more it has found than the books say, by all that is written now. */
  stock_change: number
  /** The same when it was written. */
  found: number
  unit_cost: number | null
  reference_type: string
  reference_id: string | null
}

interface GoodsPlace {
  productId: string
  warehouseId: string | null
}

/** The first count of a place behind a day, or behind a move of that day. Each year stands alone. */
export const countBehind = (
  companyId: string,
  { productId, warehouseId }: GoodsPlace,
  day: string,
  inPlaceOf: string | null = null,
  yearId = resolveFiscalYearIdForDate(companyId, day) ?? null,
): Count | undefined =>
  db.get<Count>(
    `SELECT * FROM stock_moves sm
     WHERE product_id = ? AND warehouse_id IS ? AND fiscal_year_id IS ? AND ${IS_COUNT('sm')}
       AND (move_date > ? OR move_date = ? AND rowid > (SELECT rowid FROM stock_moves WHERE id = ?))
     ORDER BY move_date, rowid LIMIT 1`,
    productId,
    warehouseId,
    yearId,
    day,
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

const latestDay = ({ sql, params }: SqlClause, day: string): StockDay | undefined =>
  db.get<StockDay>(
    `SELECT * FROM stock_days WHERE ${sql} AND day <= ? ORDER BY day DESC LIMIT 1`,
    ...params,
    day,
  )

const daysOf = (productId: string, place: string | null, yearId: string | null): SqlClause => ({
  sql: 'product_id = ? AND warehouse_id IS ? AND fiscal_year_id IS ?',
  params: [productId, place, yearId],
})

/** Enters a move into what is kept of a place by day. Gives the count that has known it already, as that was before. */
export function enterIntoDays(moved: PlaceChange): Count | undefined {
  const { companyId, productId, place, yearId, day, change, unitCost, moveId, inPlaceOf } = moved
  const days = daysOf(productId, place, yearId)
  const lastMove = inPlaceOf ? lastMoveOn(moved) : moveId
  const before = latestDay(days, day)
  if (before?.day === day) add(days, companyId, { day, change, unitCost, lastMove })
  else beginDay(moved, days, { before, lastMove })
  const count = countBehind(companyId, { productId, warehouseId: place }, day, inPlaceOf ?? moveId, yearId)
  if (count) {
    const { id, move_date, stock_change, unit_cost } = count
    const left = round(stock_change - change, 4)
    db.run('UPDATE stock_moves SET stock_change = ? WHERE id = ?', left, id)
    add(days, companyId, { day: move_date, change: stock_change, unitCost: unit_cost }, -1)
    add(days, companyId, { day: move_date, change: left, unitCost: unit_cost })
  }
  return count
}

const lastMoveOn = ({ companyId, productId, place, yearId, day }: PlaceChange): string | undefined =>
  db.get<{ id: string }>(
    `SELECT id FROM stock_moves sm
     WHERE company_id = ? AND product_id = ? AND fiscal_year_id IS ? AND move_date = ?
       AND (warehouse_id IS ? OR type = 'TRANSFER' AND destination_warehouse_id = ?)
     ORDER BY ${ROW_OF_DAY('sm')} DESC, rowid DESC LIMIT 1`,
    companyId,
    productId,
    yearId,
    day,
    place,
    place,
  )?.id

/** A day on which a place moves for the first time begins with what the one before has left. */
function beginDay(
  { companyId, productId, place, yearId, day, change, unitCost }: PlaceChange,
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
    warehouse_id: place,
    fiscal_year_id: yearId,
    day,
    held_in_year: round(held_in_year + change, 4),
    worth_in_year: worth_in_year + worth,
    uncosted_in_year: uncosted_in_year + uncosted,
    is_latest: isLatest,
    last_move_id: lastMove,
  })
  if (!isLatest) add(days, companyId, { day: addDays(day, 1), change, unitCost })
}

interface Difference {
  day: string
  change: number
  unitCost: number | null
  /** What has moved last on that day. */
  lastMove?: string
}

/** Adds a difference to a day and all that follow, or takes one out that is no more. */
function add(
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

/** Lets the goods of a move have cost something else: production takes and makes them at what has come to light since. */
export function changeCostOfMove(id: string, unitCost: number): void {
  const move = db.get<StoredMove>(
    `SELECT *, ${MOVE_DATE('sm')} AS day, stock_change AS change FROM stock_moves sm WHERE id = ?`,
    id,
  )
  if (!move) return
  const { company_id, product_id, warehouse_id, fiscal_year_id, day, change, unit_cost } = move
  const days = daysOf(product_id, warehouse_id, fiscal_year_id)
  const decimals = bookDecimals(company_id)
  const [before, now] = [worthOf(change, unit_cost, decimals), worthOf(change, unitCost, decimals)]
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

interface StoredMove {
  company_id: string
  product_id: string
  warehouse_id: string | null
  fiscal_year_id: string | null
  day: string
  change: number
  unit_cost: number | null
}

/** What the year of a day had of a product in a place when the day had ended. */
export const heldOn = (companyId: string, productId: string, place: string | null, day: string): number =>
  latestDay(daysOf(productId, place, resolveFiscalYearIdForDate(companyId, day) ?? null), day)
    ?.held_in_year ?? 0

/**
 * What the first count behind a day has expected of some goods, by all that is written now. They can leave on that day even
 * if nothing of them is there any more: the count goes on saying what it has found.
 */
export function expectedByCount(
  companyId: string,
  goods: GoodsPlace,
  day: string,
  inPlaceOf: string | null = null,
): number | undefined {
  const count = countBehind(companyId, goods, day, inPlaceOf)
  return count && round(count.quantity - count.stock_change, 4)
}

/** The same of all products of a warehouse that were counted behind a day. */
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

/** What can leave a place on a day: what its year has left there, or what was there for the first count behind that day. */
export const availableOn = (companyId: string, goods: GoodsPlace, date: string): number =>
  Math.max(availableStock(companyId, { ...goods, date }), expectedByCount(companyId, goods, date) ?? 0)

/**
 * Whether the goods of a move `sm` had been counted behind it before it was written: it has changed nothing of what is there
 * today. A correction lets goods leave anew that have been out since an earlier move.
 */
export const WAS_COUNTED = (sm: string): string =>
  `EXISTS (SELECT 1 FROM stock_moves counted
     WHERE counted.product_id = ${sm}.product_id AND +counted.fiscal_year_id IS ${sm}.fiscal_year_id
       AND (counted.warehouse_id IS ${sm}.warehouse_id OR counted.warehouse_id = ${sm}.destination_warehouse_id)
       AND ${IS_COUNT('counted')} AND (${MOVE_POSITION('counted')}) > (${MOVE_POSITION(sm)})
       AND +counted.rowid < IFNULL((SELECT rowid FROM stock_moves since WHERE since.id = ${sm}.out_since), ${sm}.rowid))`

/**
 * Where a move stands that takes back another one: what a count had known of that, it knows of this, too. A count itself is
 * taken back in its own place, and so is what had been counted before it was written.
 */
export function placeOfUndoing(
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

/** The move by which a document has moved some goods last, wherever that was unless a warehouse is named. */
export const moveOf = (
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

/** In another year, whose counts know nothing of them, goods and entry are undone on one day like those of any document. */
export const isSameYear = (companyId: string, one: string, other: string): boolean =>
  resolveFiscalYearIdForDate(companyId, one) === resolveFiscalYearIdForDate(companyId, other)
