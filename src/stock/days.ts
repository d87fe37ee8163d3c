import { sum } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { and, type SqlClause } from '../db/sql.ts'
import { resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { availableStock, MOVE_POSITION, SETS_STOCK, type StockMove, stockEffect } from './reading.ts'
import { worthOf } from './worth.ts'

/*
 * What there is of a product is the sum of what its moves have changed. A count is a difference like any other: whatever is
 * dated before it changes that, and not what it has found.
 */

/** A move that has just been written. */
export interface WrittenMove extends StockMove {
  id: string
  company_id: string
  move_date: string
  fiscal_year_id: string | null
  unit_cost: number | null
  /** The move in whose place of the day it stands, if a count of that day comes behind. */
  in_place_of: string | null
}

/** The first count behind a move, as that has found it. */
export interface Count {
  id: string
  move_date: string
  /** How much more it has found than the books say, by all that is written now. */
  stock_change: number
  /** The same when it was written. */
  found: number
  unit_cost: number | null
  reference_type: string
  reference_id: string | null
}

/** What a move has changed in one place, and the count that has known it already. */
export interface StockChange {
  place: string | null
  change: number
  count: Count | undefined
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
): Count | undefined =>
  db.get<Count>(
    `SELECT * FROM stock_moves sm
     WHERE product_id = ? AND warehouse_id IS ? AND fiscal_year_id IS ? AND type = 'ADJUSTMENT' AND ${SETS_STOCK('sm')}
       AND (move_date > ? OR move_date = ? AND rowid > (SELECT rowid FROM stock_moves WHERE id = ?))
     ORDER BY move_date, rowid LIMIT 1`,
    ...[productId, warehouseId, resolveFiscalYearIdForDate(companyId, day) ?? null, day, day, inPlaceOf],
  )

const latestDay = ({ sql, params }: SqlClause, day: string) =>
  db.get<{
    day: string
    held: number
    held_in_year: number
    worth_in_year: number
    uncosted_in_year: number
  }>(
    `SELECT * FROM stock_days WHERE ${sql} AND day <= ? ORDER BY day DESC, rowid DESC LIMIT 1`,
    ...params,
    day,
  )

/** Enters a move into what is kept of a place by day, and into all days that follow until the next count. */
export function enterIntoDays(move: WrittenMove, place: string | null): StockChange {
  const { id, company_id, product_id: productId, move_date: day, fiscal_year_id: yearId, in_place_of } = move
  const goods = { productId, warehouseId: place }
  const everywhen = { sql: 'product_id = ? AND warehouse_id IS ?', params: [productId, place] }
  const inYear = and(everywhen, { sql: 'fiscal_year_id IS ?', params: [yearId] })
  const before = latestDay(inYear, day)
  const change = stockEffect(move, before?.held_in_year ?? 0, place)
  if (before?.day !== day) {
    const isLatest = !db.get(
      `SELECT 1 FROM stock_days WHERE ${inYear.sql} AND day > ?`,
      ...inYear.params,
      day,
    )
    if (isLatest)
      db.run(`UPDATE stock_days SET is_latest = 0 WHERE ${inYear.sql} AND is_latest`, ...inYear.params)
    const { held_in_year = 0, worth_in_year = 0, uncosted_in_year = 0 } = before ?? {}
    insertRow('stock_days', {
      ...{
        company_id,
        product_id: productId,
        warehouse_id: place,
        fiscal_year_id: yearId,
        day,
        is_latest: isLatest,
      },
      ...{ held: latestDay(everywhen, day)?.held ?? 0, held_in_year, worth_in_year, uncosted_in_year },
    })
  }
  const count = countBehind(company_id, goods, day, in_place_of ?? id)
  db.run(
    `UPDATE stock_days SET held = held + ?, held_in_year = held_in_year + IIF(fiscal_year_id IS ?, ?, 0)
     WHERE ${everywhen.sql} AND day >= ? AND day < ?`,
    ...[change, yearId, change, ...everywhen.params, day, count?.move_date ?? '9999'],
  )
  db.run(
    `UPDATE stock_days SET last_move_id = IIF(?, last_move_id, ?)
     WHERE ${inYear.sql} AND day = ?`,
    ...[in_place_of !== null, id, ...inYear.params, day],
  )
  addWorth(inYear, company_id, day, { change, unitCost: move.unit_cost })
  if (count) {
    db.run('UPDATE stock_moves SET stock_change = ROUND(stock_change - ?, 4) WHERE id = ?', change, count.id)
    const { move_date, stock_change, unit_cost: unitCost } = count
    addWorth(inYear, company_id, move_date, { change: stock_change - change, unitCost })
    addWorth(inYear, company_id, move_date, { change: stock_change, unitCost }, -1)
  }
  return { place, change: round(change, 4), count }
}

function addWorth(
  { sql, params }: SqlClause,
  companyId: string,
  day: string,
  { change, unitCost }: { change: number; unitCost: number | null },
  sign = 1,
): void {
  const { worth, uncosted } = worthOf(change, unitCost, bookDecimals(companyId))
  db.run(
    `UPDATE stock_days SET worth_in_year = worth_in_year + ?, uncosted_in_year = uncosted_in_year + ?
     WHERE ${sql} AND day >= ?`,
    ...[sign * worth, sign * uncosted, ...params, day],
  )
}

/** What the year of a day had of a product in a place when the day had ended. */
export function heldOn(companyId: string, productId: string, place: string | null, day: string): number {
  const inYear = {
    sql: 'product_id = ? AND warehouse_id IS ? AND fiscal_year_id IS ?',
    params: [productId, place, resolveFiscalYearIdForDate(companyId, day) ?? null],
  }
  return latestDay(inYear, day)?.held_in_year ?? 0
}

/** Whether goods were counted later in the year of a day: what moves on it changes nothing of what was found. */
export const isCountedAfter = (
  companyId: string,
  goods: GoodsPlace,
  day: string,
  inPlaceOf?: string | null,
): boolean => countBehind(companyId, goods, day, inPlaceOf) !== undefined

/** How much of the goods that are about to move on a day a count behind it has known already. */
export const countedOf = (
  companyId: string,
  goods: readonly (GoodsPlace & { quantity: number })[],
  day: string,
): number =>
  sum(
    goods.filter((one) => isCountedAfter(companyId, one, day)),
    'quantity',
    4,
  )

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
  const found =
    count && db.get<{ quantity: number }>('SELECT quantity FROM stock_moves WHERE id = ?', count.id)
  return found && round(found.quantity - count.stock_change, 4)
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
       AND counted.type = 'ADJUSTMENT' AND ${SETS_STOCK('counted')} AND (${MOVE_POSITION('counted')}) > (${MOVE_POSITION(sm)})
       AND +counted.rowid < IFNULL((SELECT rowid FROM stock_moves since WHERE since.id = ${sm}.out_since), ${sm}.rowid))`

/** The day of a document's goods in a warehouse, if they were counted there: whatever undoes it on that day is known, too. */
export function dayBeforeCount(
  companyId: string,
  documentId: string,
  { productId, warehouseId, undoneOn }: GoodsPlace & { undoneOn: string },
): string | undefined {
  const move = db.get<{ was_counted: number; move_date: string }>(
    `SELECT ${WAS_COUNTED('sm')} AS was_counted, move_date FROM stock_moves sm
     WHERE company_id = ? AND reference_id = ? AND product_id = ? AND warehouse_id IS COALESCE(?, warehouse_id)
     ORDER BY rowid DESC LIMIT 1`,
    ...[companyId, documentId, productId, warehouseId],
  )
  return move?.was_counted && isSameYear(companyId, move.move_date, undoneOn) ? move.move_date : undefined
}

/** In another year, whose counts know nothing of them, goods and entry are undone on one day like those of any document. */
export const isSameYear = (companyId: string, one: string, other: string): boolean =>
  resolveFiscalYearIdForDate(companyId, one) === resolveFiscalYearIdForDate(companyId, other)
