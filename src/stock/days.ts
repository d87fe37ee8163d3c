import { sum } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { and, type SqlClause } from '../db/sql.ts'
import { resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import {
  availableStock,
  MOVE_POSITION,
  readMoves,
  SETS_STOCK,
  type StockMove,
  stockEffect,
} from './reading.ts'
import { type Worth, worthOf } from './worth.ts'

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

/** A count that is written already. */
export interface WrittenCount extends WrittenMove {
  reference_type: string
  reference_id: string | null
  /** What it had found beyond what was expected when it was written, as far as that has been noted. */
  stock_change: number | null
  /** The same by all that is written now. */
  difference: number
}

/** What a move has done in one place. Each year stands alone, and a count says what its own year holds. */
export interface StockChange {
  place: string | null
  /** What it has changed on its day. */
  change: number
  /** The day of the next count: that has found the goods as they were, so nothing has changed from there on. */
  countedOn: string | null
  /** That count, as the move has left it. */
  count?: WrittenCount
  /** What it has changed of the quantity that is kept over all years. */
  lasting: number
}

interface StockDay {
  day: string
  fiscal_year_id: string | null
  held: number
  held_in_year: number
  worth_in_year: number
  uncosted_in_year: number
}

/** Enters a move into what is kept of a place by day, and into all days that follow until the next count. */
export function enterIntoDays(move: WrittenMove, place: string | null): StockChange {
  const { id, company_id, product_id, move_date: day, fiscal_year_id, sets_stock } = move
  const decimals = bookDecimals(company_id)
  const { held: ever, held_in_year: inYear } = daysOf(move, place)
  const before = latestDay(ever, day)
  const beforeInYear = before?.fiscal_year_id === fiscal_year_id ? before : latestDay(inYear, day)
  const held = before?.held ?? 0
  const heldInYear = beforeInYear?.held_in_year ?? 0
  const change = stockEffect(move, held, place)
  const changeInYear = stockEffect(move, heldInYear, place)

  if (beforeInYear?.day !== day) {
    const isLatest = !db.get(
      `SELECT 1 FROM stock_days WHERE ${inYear.sql} AND day > ?`,
      ...inYear.params,
      day,
    )
    if (isLatest)
      db.run(`UPDATE stock_days SET is_latest = 0 WHERE ${inYear.sql} AND is_latest`, ...inYear.params)
    insertRow('stock_days', {
      ...{ company_id, product_id, warehouse_id: place, fiscal_year_id, day, held, is_latest: isLatest },
      held_in_year: heldInYear,
      worth_in_year: beforeInYear?.worth_in_year ?? 0,
      uncosted_in_year: beforeInYear?.uncosted_in_year ?? 0,
    })
  }
  const countedEver = carryOn(ever, 'held', change, move)
  const countedOn = carryOn(inYear, 'held_in_year', changeInYear, move)
  addWorth(inYear, day, worthOf(changeInYear, move.unit_cost, decimals))
  const count = countedOn ? countBehind(inYear, countedOn, move, place) : undefined
  if (count) addWorth(inYear, count.move_date, worthOfCount(count, changeInYear, decimals))
  db.run(
    `UPDATE stock_days SET last_move_id = IIF(?, last_move_id, ?), is_counted = MAX(is_counted, ?)
     WHERE ${inYear.sql} AND day = ?`,
    move.in_place_of !== null,
    id,
    sets_stock,
    ...inYear.params,
    day,
  )
  return { place, change: changeInYear, countedOn, count, lasting: countedEver ? 0 : change }
}

/** The days that each of the two quantities follows from. */
const daysOf = (
  { product_id, fiscal_year_id }: Pick<WrittenMove, 'product_id' | 'fiscal_year_id'>,
  place: string | null,
) => {
  const held = { sql: 'product_id = ? AND warehouse_id IS ?', params: [product_id, place] }
  return { held, held_in_year: and(held, { sql: 'fiscal_year_id IS ?', params: [fiscal_year_id] }) }
}

const latestDay = ({ sql, params }: SqlClause, day: string, until: '<=' | '<' = '<='): StockDay | undefined =>
  db.get<StockDay>(
    `SELECT * FROM stock_days WHERE ${sql} AND day ${until} ? ORDER BY day DESC, rowid DESC LIMIT 1`,
    ...params,
    day,
  )

/** Changes what was held from the day of a move on until the next count, and gives the day of that. */
function carryOn(
  { sql, params }: SqlClause,
  column: 'held' | 'held_in_year',
  change: number,
  { move_date: day, in_place_of }: Pick<WrittenMove, 'move_date' | 'in_place_of'>,
): string | null {
  const next = db.get<{ day: string | null }>(
    `SELECT MIN(day) AS day FROM stock_days WHERE ${sql} AND day ${in_place_of ? '>=' : '>'} ? AND is_counted`,
    ...params,
    day,
  )
  const countedOn = next?.day ?? null
  db.run(
    `UPDATE stock_days SET ${column} = ${column} + ? WHERE ${sql} AND day >= ? AND (? IS NULL OR day < ?)`,
    change,
    ...params,
    day,
    countedOn,
    countedOn,
  )
  return countedOn
}

function addWorth({ sql, params }: SqlClause, day: string, { worth, uncosted }: Worth): void {
  db.run(
    `UPDATE stock_days SET worth_in_year = worth_in_year + ?, uncosted_in_year = uncosted_in_year + ?
     WHERE ${sql} AND day >= ?`,
    worth,
    uncosted,
    ...params,
    day,
  )
}

/** The first count of a place behind a move, on a day of which it is known that there is one. */
function countBehind(
  inYear: SqlClause,
  day: string,
  move: WrittenMove,
  place: string | null,
): WrittenCount | undefined {
  const { id, company_id, product_id, fiscal_year_id, move_date } = move
  const ofDay = {
    sql: 'sm.product_id = ? AND sm.fiscal_year_id IS ? AND sm.move_date = ?',
    params: [product_id, fiscal_year_id, day],
  }
  let running = latestDay(inYear, day, '<')?.held_in_year ?? 0
  let isBehind = day !== move_date
  for (const other of readMoves<WrittenCount>(company_id, ofDay)) {
    const difference = stockEffect(other, running, place)
    if (isBehind && other.sets_stock && other.warehouse_id === place) return { ...other, difference }
    isBehind ||= other.id === id
    running += difference
  }
  return undefined
}

type MoveOfDay = Pick<WrittenMove, 'id' | 'company_id' | 'product_id' | 'fiscal_year_id' | 'move_date'>

/** What a place had of a product before a move, by all that is written now. */
function heldBefore(move: MoveOfDay, place: string | null, column: 'held' | 'held_in_year'): number {
  const { id, company_id, product_id, fiscal_year_id, move_date } = move
  const ofDay = {
    sql: 'sm.product_id = ? AND sm.fiscal_year_id IS ? AND sm.move_date = ?',
    params: [product_id, fiscal_year_id, move_date],
  }
  let held = latestDay(daysOf(move, place)[column], move_date, '<')?.[column] ?? 0
  for (const other of readMoves<WrittenMove>(company_id, ofDay)) {
    if (other.id === id) break
    held += stockEffect(other, held, place)
  }
  return round(held, 4)
}

/**
 * A count that is taken back says no more what there is, and what has moved before it reaches beyond it again. It is kept as
 * what it has found or lost by all that is written now, so that its year has as much as before.
 */
export function silenceCount(count: WrittenMove): StockChange {
  const { id, product_id, warehouse_id: place, fiscal_year_id, move_date: day, quantity } = count
  const change = round(quantity - heldBefore(count, place, 'held_in_year'), 4)
  const overYears = round(quantity - heldBefore(count, place, 'held'), 4)
  db.run(
    'UPDATE stock_moves SET quantity = ?, stock_change = ?, in_place_of = id WHERE id = ?',
    ...[change, change, id],
  )
  const others = `SELECT 1 FROM stock_moves counted WHERE counted.product_id = moved.product_id
    AND counted.fiscal_year_id IS moved.fiscal_year_id AND counted.type = 'ADJUSTMENT' AND ${SETS_STOCK('counted')}`
  const ofYear = [product_id, fiscal_year_id]
  db.run(
    `UPDATE stock_days AS moved SET is_counted = EXISTS (
       ${others} AND counted.warehouse_id IS moved.warehouse_id AND counted.move_date = moved.day)
     WHERE product_id = ? AND fiscal_year_id IS ? AND warehouse_id IS ? AND day = ?`,
    ...[...ofYear, place, day],
  )
  db.run(
    `UPDATE stock_moves AS moved SET is_swallowed = 0
     WHERE product_id = ? AND fiscal_year_id IS ? AND is_swallowed AND NOT EXISTS (
       ${others} AND (counted.warehouse_id IS moved.warehouse_id OR counted.warehouse_id = moved.destination_warehouse_id)
         AND counted.rowid < moved.rowid AND (${MOVE_POSITION('counted')}) > (${MOVE_POSITION('moved')}))`,
    ...ofYear,
  )
  const isCounted = isCountedBehind({ productId: product_id, warehouseId: place }, day, id)
  const placeInDay = { move_date: day, in_place_of: isCounted ? id : null }
  const countedOn = carryOn(daysOf(count, place).held, 'held', change - overYears, placeInDay)
  return { place, change, countedOn, lasting: countedOn ? 0 : change - overYears }
}

/** What a count is worth more than before, now that it has found so much more of the goods in their place. */
function worthOfCount({ unit_cost, difference }: WrittenCount, found: number, decimals: number): Worth {
  const now = worthOf(difference, unit_cost, decimals)
  const before = worthOf(difference + found, unit_cost, decimals)
  return { worth: now.worth - before.worth, uncosted: now.uncosted - before.uncosted }
}

/** What the year of a day had of a product in a place when the day had ended. */
export function heldOn(companyId: string, productId: string, place: string | null, day: string): number {
  const inYear = {
    sql: 'product_id = ? AND warehouse_id IS ? AND fiscal_year_id IS ?',
    params: [productId, place, resolveFiscalYearIdForDate(companyId, day) ?? null],
  }
  return latestDay(inYear, day)?.held_in_year ?? 0
}

interface GoodsPlace {
  productId: string
  warehouseId: string | null
}

/**
 * Whether goods of a place were counted later in the year of a day: what moves on it changes nothing of what was found. A
 * count of the same day is later than a move that stands in the place of one before it.
 */
export const isCountedAfter = (
  companyId: string,
  goods: GoodsPlace,
  day: string,
  inPlaceOf?: string | null,
): boolean =>
  isCountedBehind(goods, day, inPlaceOf) ||
  db.get(
    `SELECT 1 FROM stock_days WHERE product_id = ? AND warehouse_id IS ? AND fiscal_year_id IS ? AND day > ? AND is_counted`,
    ...[goods.productId, goods.warehouseId, resolveFiscalYearIdForDate(companyId, day), day],
  ) !== undefined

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

/** Whether goods were counted on a day after a move that was written on it or on any other. */
export const isCountedBehind = (
  { productId, warehouseId }: GoodsPlace,
  day: string,
  inPlaceOf: string | null | undefined,
): boolean =>
  Boolean(inPlaceOf) &&
  db.get(
    `SELECT 1 FROM stock_moves sm WHERE product_id = ? AND warehouse_id IS ? AND move_date = ? AND ${SETS_STOCK('sm')}
       AND type = 'ADJUSTMENT' AND rowid > (SELECT rowid FROM stock_moves WHERE id = ?)`,
    ...[productId, warehouseId, day, inPlaceOf],
  ) !== undefined

/**
 * What the first count behind a day has expected of some goods, by all that is written now. They can leave on that day even
 * if nothing of them is there any more: the count goes on saying what it has found.
 */
export function expectedByCount(
  companyId: string,
  { productId, warehouseId }: GoodsPlace,
  day: string,
  inPlaceOf: string | null = null,
): number | undefined {
  const yearId = resolveFiscalYearIdForDate(companyId, day) ?? null
  const count = db.get<{ id: string; move_date: string }>(
    `SELECT id, move_date FROM stock_moves sm
     WHERE product_id = ? AND warehouse_id IS ? AND fiscal_year_id IS ? AND type = 'ADJUSTMENT' AND ${SETS_STOCK('sm')}
       AND (move_date > ? OR move_date = ? AND rowid > (SELECT rowid FROM stock_moves WHERE id = ?))
     ORDER BY ${MOVE_POSITION('sm')} LIMIT 1`,
    ...[productId, warehouseId, yearId, day, day, inPlaceOf],
  )
  if (!count) return undefined
  const ofYear = { company_id: companyId, product_id: productId, fiscal_year_id: yearId }
  return heldBefore({ ...count, ...ofYear }, warehouseId, 'held_in_year')
}

/** What can leave a place on a day: what its year has left there, or what was there for the first count behind that day. */
export const availableOn = (companyId: string, goods: GoodsPlace, date: string): number =>
  Math.max(availableStock(companyId, { ...goods, date }), expectedByCount(companyId, goods, date) ?? 0)

/**
 * Whether all counts that have found the goods of a move as they were were written when they had left already. A correction
 * lets goods leave anew that have been out since an earlier move.
 */
export const wasCountedWithout = (moveId: string): boolean =>
  db.get(
    `SELECT 1 FROM stock_moves sm JOIN stock_moves since ON since.id = COALESCE(sm.out_since, sm.id)
       JOIN stock_moves counted ON counted.product_id = sm.product_id AND counted.warehouse_id IS sm.warehouse_id
         AND counted.fiscal_year_id IS sm.fiscal_year_id AND counted.type = 'ADJUSTMENT' AND ${SETS_STOCK('counted')}
     WHERE sm.id = ? AND (${MOVE_POSITION('counted')}) > (${MOVE_POSITION('sm')}) AND counted.rowid < since.rowid`,
    moveId,
  ) === undefined

/**
 * The day of a document's goods in a warehouse, if they had been counted there before it was written: it has changed nothing
 * of what is there today, and whatever undoes it on that day does not either. `undoneOn` is that of the counter-entry.
 */
export function dayBeforeCount(
  companyId: string,
  documentId: string,
  { productId, warehouseId, undoneOn }: GoodsPlace & { undoneOn: string },
): string | undefined {
  const move = db.get<{ is_swallowed: number; move_date: string }>(
    `SELECT is_swallowed, move_date FROM stock_moves
     WHERE company_id = ? AND reference_id = ? AND product_id = ? AND warehouse_id IS COALESCE(?, warehouse_id)
     ORDER BY rowid DESC LIMIT 1`,
    ...[companyId, documentId, productId, warehouseId],
  )
  return move?.is_swallowed && isSameYear(companyId, move.move_date, undoneOn) ? move.move_date : undefined
}

/** In another year, whose counts know nothing of them, goods and entry are undone on one day like those of any document. */
export const isSameYear = (companyId: string, one: string, other: string): boolean =>
  resolveFiscalYearIdForDate(companyId, one) === resolveFiscalYearIdForDate(companyId, other)
