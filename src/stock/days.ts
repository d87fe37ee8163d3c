import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { and, type SqlClause } from '../db/sql.ts'
import { getEffectiveFiscalYear, resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { readMoves, type StockMove, stockEffect } from './reading.ts'
import { type Worth, worthOf } from './worth.ts'

/** A move that has just been written. */
export interface WrittenMove extends StockMove {
  id: string
  company_id: string
  move_date: string
  fiscal_year_id: string | null
  unit_cost: number | null
}

/** What a move has done in one place. Each year stands alone, and a count says what its own year holds. */
export interface StockChange {
  place: string | null
  /** What it has changed on its day. */
  change: number
  /** The day of the next count: that has found the goods as they were, so nothing has changed from there on. */
  countedOn: string | null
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
  const ever = { sql: 'product_id = ? AND warehouse_id IS ?', params: [product_id, place] }
  const inYear = and(ever, { sql: 'fiscal_year_id IS ?', params: [fiscal_year_id] })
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
  const countedEver = carryOn(ever, 'held', change, day)
  const countedOn = carryOn(inYear, 'held_in_year', changeInYear, day)
  addWorth(inYear, day, worthOf(changeInYear, move.unit_cost, decimals))
  if (countedOn) addWorth(inYear, countedOn, worthOfCount(inYear, countedOn, move, place, changeInYear))
  db.run(
    `UPDATE stock_days SET last_move_id = ?, is_counted = MAX(is_counted, ?) WHERE ${inYear.sql} AND day = ?`,
    id,
    sets_stock,
    ...inYear.params,
    day,
  )
  return { place, change: changeInYear, countedOn, lasting: countedEver ? 0 : change }
}

const latestDay = ({ sql, params }: SqlClause, day: string, until: '<=' | '<' = '<='): StockDay | undefined =>
  db.get<StockDay>(
    `SELECT * FROM stock_days WHERE ${sql} AND day ${until} ? ORDER BY day DESC, rowid DESC LIMIT 1`,
    ...params,
    day,
  )

/** Changes what was held from a day on until the next count, and gives the day of that. */
function carryOn(
  { sql, params }: SqlClause,
  column: 'held' | 'held_in_year',
  change: number,
  day: string,
): string | null {
  const next = db.get<{ day: string | null }>(
    `SELECT MIN(day) AS day FROM stock_days WHERE ${sql} AND day > ? AND is_counted`,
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

/** What the first count of a day is worth more than before, now that it has found so much more of the goods in their place. */
function worthOfCount(
  inYear: SqlClause,
  day: string,
  { company_id, product_id, fiscal_year_id }: WrittenMove,
  place: string | null,
  found: number,
): Worth {
  const ofDay = {
    sql: 'sm.product_id = ? AND sm.fiscal_year_id IS ? AND sm.move_date = ?',
    params: [product_id, fiscal_year_id, day],
  }
  const decimals = bookDecimals(company_id)
  let running = latestDay(inYear, day, '<')?.held_in_year ?? 0
  for (const move of readMoves<WrittenMove>(company_id, ofDay)) {
    const change = stockEffect(move, running, place)
    if (move.sets_stock && move.warehouse_id === place) {
      const worth = (quantity: number) => worthOf(quantity, move.unit_cost, decimals)
      const [now, before] = [worth(change), worth(change + found)]
      return { worth: now.worth - before.worth, uncosted: now.uncosted - before.uncosted }
    }
    running += change
  }
  return { worth: 0, uncosted: 0 }
}

/** What the year of a day had of a product in a place when the day had ended. */
export function heldOn(companyId: string, productId: string, place: string | null, day: string): number {
  const inYear = {
    sql: 'product_id = ? AND warehouse_id IS ? AND fiscal_year_id IS ?',
    params: [productId, place, resolveFiscalYearIdForDate(companyId, day) ?? null],
  }
  return latestDay(inYear, day)?.held_in_year ?? 0
}

/** Whether goods of a place were counted later in the year of a day: what moves on it changes nothing of what was found. */
export const isCountedAfter = (
  companyId: string,
  { productId, warehouseId }: { productId: string; warehouseId: string | null },
  day: string,
): boolean =>
  db.get(
    `SELECT 1 FROM stock_days WHERE product_id = ? AND warehouse_id IS ? AND fiscal_year_id IS ? AND day > ? AND is_counted`,
    ...[productId, warehouseId, resolveFiscalYearIdForDate(companyId, day), day],
  ) !== undefined

/**
 * The day of a document's goods, if they had been counted before it was written: it has changed nothing of what is there
 * today, and whatever undoes it on that day does not either.
 */
export function dayBeforeCount(companyId: string, documentId: string, productId: string): string | undefined {
  const move = db.get<{ is_swallowed: number; move_date: string }>(
    `SELECT is_swallowed, move_date FROM stock_moves
     WHERE company_id = ? AND reference_id = ? AND product_id = ? ORDER BY rowid DESC LIMIT 1`,
    companyId,
    documentId,
    productId,
  )
  return move?.is_swallowed && isUndoneOn(companyId, move.move_date) ? move.move_date : undefined
}

/** In a later year, whose counts know nothing of them, goods and entry are undone on one day like those of any document. */
export function isUndoneOn(companyId: string, day: string): boolean {
  const year = getEffectiveFiscalYear(companyId)
  return !year || day >= year.start_date
}
