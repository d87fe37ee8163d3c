import { sum } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { and, type SqlClause } from '../db/sql.ts'
import type { Ctx } from '../http/context.ts'
import { ensureInventoryPostingAccount } from '../ledger/chart/guaranteed.ts'
import { kindOfMove } from '../ledger/documentKinds.ts'
import { type FiscalYear, getActiveFiscalYearRecord } from '../ledger/fiscal/context.ts'
import { COUNTED_ENTRY } from '../ledger/journal/writer.ts'
import { bookCostChange, type EntryPlace } from './costChange.ts'
import { INVENTORY, resolveWarehouseAccount } from './documents/accounts.ts'
import { dueOf, isWorthAnEntry, letWait } from './fractions.ts'
import { isMadeHere } from './products/madeCosts.ts'
import { type Shelf, shelfInYear } from './reading.ts'
import { valueAt } from './worth.ts'

/*
 * What lies on the shelves is what the inventory accounts say. A document books its own amounts, while goods are worth
 * the average cost of their product: whatever takes or brings them at another one would part the two. So what a
 * transaction has changed on the shelves of the active year is held against what it has booked, and the difference is
 * booked as well.
 */

/** Nobody does where a product is only looked at. */
export type CostAuthor = Pick<Ctx, 'companyId' | 'clientLocalDate'> & { user?: { id: string } }

/** Who lets goods move or cost something else, and on which day. */
export interface Cause {
  companyId: string
  day: string
  userId?: string | null
}

export const causeOf = ({ companyId, clientLocalDate, user }: CostAuthor, day = clientLocalDate): Cause => ({
  companyId,
  day,
  userId: user?.id,
})

/** All that a transaction does to the goods of one company. */
export interface Act {
  cause: Cause
  year: FiscalYear | undefined
  /** The latest rows of those that were there before. */
  lastEntry: number
  lastMove: number
  /** The products that it touches, as it has found them. */
  shelves: Map<string, Shelf>
  /** Those that nobody has touched since they were last read. */
  latest: Map<string, Shelf>
  decimals: number
}

/** What has become of the goods of a product. */
interface Change {
  productId: string
  /** How much more they are worth in each warehouse, and whether they have left it. */
  places: { warehouseId: string | null; worth: number; isEmptied: boolean }[]
  /** What their moves say of that, if there are any. */
  moved: number
  isMoved: boolean
}

const ACTS = {}

/** Older charts keep what is being made below the inventory. */
const IN_PROGRESS = '1250'

/** Belongs before whatever moves goods of a product or changes its cost, into the transaction of that. */
export function watchGoods(cause: Cause, productId: string): void {
  const act = actOf(cause)
  if (!act.shelves.has(productId)) act.shelves.set(productId, shelfOf(act, productId))
  act.latest.delete(productId)
}

function actOf(cause: Cause): Act {
  const { companyId } = cause
  const acts = db.throughout(
    ACTS,
    () => new Map<string, Act>(),
    (begun) => begun.forEach(settle),
  )
  const act = acts.get(companyId) ?? beginAct(cause)
  acts.set(companyId, act)
  return act
}

interface MovedGoods {
  productId: string
  warehouseId: string | null | undefined
  quantity: number
  unitCost: number
}

/**
 * Lets goods come or go, and gives what their shelf is worth more or less for it: whatever goes piece by piece has then
 * taken as much with it as all of it together. Where the shelf has not changed, the goods alone count.
 */
export function worthMoved(cause: Cause, goods: MovedGoods, move: () => unknown): number {
  const { productId, warehouseId, quantity, unitCost } = goods
  const act = actOf(cause)
  const { decimals } = act
  const shelf = shelfOf(act, productId)
  if (!act.shelves.has(productId)) act.shelves.set(productId, shelf)
  move()
  const [before, after] = [shelf, shelfOf(act, productId)].map(({ held }) => heldAt(held, warehouseId)) as [
    number,
    number,
  ]
  return round(Math.abs(after - before) - quantity, 4) === 0
    ? round(Math.abs(valueAt(after, unitCost, decimals) - valueAt(before, unitCost, decimals)), decimals)
    : valueAt(quantity, unitCost, decimals)
}

const heldAt = (held: Shelf['held'], warehouseId: string | null | undefined): number =>
  warehouseId ? (held.get(warehouseId) ?? 0) : sum([...held.values()], undefined, 4)

function beginAct(cause: Cause): Act {
  const latest = db.get<{ entry: number | null; move: number | null }>(
    'SELECT (SELECT MAX(rowid) FROM journal_entries) AS entry, (SELECT MAX(rowid) FROM stock_moves) AS move',
  )
  const year = getActiveFiscalYearRecord(cause.companyId)
  return {
    ...{ cause, year, decimals: bookDecimals(cause.companyId) },
    ...{ lastEntry: latest?.entry ?? 0, lastMove: latest?.move ?? 0 },
    ...{ shelves: new Map(), latest: new Map() },
  }
}

function shelfOf({ cause: { companyId }, year, latest }: Act, productId: string): Shelf {
  const shelf = latest.get(productId) ?? shelfInYear(companyId, year, productId)
  latest.set(productId, shelf)
  return shelf
}

export function settle(act: Act): void {
  const { companyId } = act.cause
  // A company's first document may set up its first year, which takes in what was there before.
  if (!act.year) {
    act.year = getActiveFiscalYearRecord(companyId)
    act.latest.clear()
  }
  const { decimals } = act
  const changes = changesOf(act)
  // A year that the company comes back to may have got scrap, which lies on no shelf, and no goods.
  if (changes.length === 0 && act.shelves.size > 0) return

  const { gaps, emptied } = compare(act, changes)
  const accounts = [...gaps].flatMap(([accountId, gap]) => {
    const amount = dueOf(companyId, accountId, { gap, isEmptied: emptied.has(accountId), decimals })
    return amount ? [{ accountId, amount }] : []
  })
  // Goods that have only changed their warehouse take along what they are worth, and no fraction of it is a gain.
  const fraction = sum(accounts, 'amount', decimals)
  const other = accounts.length > 1 && accounts.find(({ accountId }) => !emptied.has(accountId))
  if (other && fraction && !isWorthAnEntry(fraction, decimals)) {
    other.amount = round(other.amount - fraction, decimals)
    letWait(companyId, other.accountId, fraction)
  }
  if (accounts.length > 0)
    bookCostChange({
      ...act.cause,
      year: act.year,
      accounts,
      goods: changes.map(gainOf),
      place: placeOf(act),
      isMoved: changes.some(({ isMoved }) => isMoved),
      decimals,
    })
}

/** What the shelves behind each inventory account have gained more than was booked to it, and which of them are empty. */
function compare(act: Act, changes: readonly Change[]) {
  const { cause, decimals } = act
  const { companyId } = cause
  const gaps = bookedBy(act)
  const emptied = new Set<string>()
  const places = changes
    .flatMap((change) => change.places)
    .filter(({ worth, isEmptied }) => worth || isEmptied)
  for (const [warehouseId, ofWarehouse] of Map.groupBy(places, ({ warehouseId }) => warehouseId)) {
    const { id } = resolveWarehouseAccount(companyId, warehouseId) ?? ensureInventoryPostingAccount(companyId)
    gaps.set(id, (gaps.get(id) ?? 0) + sum(ofWarehouse, 'worth', decimals))
    if (ofWarehouse.some(({ isEmptied }) => isEmptied)) emptied.add(id)
  }
  return { gaps, emptied }
}

/** What a product is worth more than its moves say. */
const gainOf = ({ productId, places, moved }: Change) => ({
  productId,
  gain: sum(places, 'worth', 4) - moved,
})

/** What has become of the products whose goods stand in the ledger. */
function changesOf(act: Act): Change[] {
  const { decimals } = act
  const moves = movesOf(act)
  return [...act.shelves].flatMap(([productId, before]) => {
    const ofProduct = moves.filter(({ product_id }) => product_id === productId)
    if (!isInLedger(act, productId, ofProduct)) return []
    const after = shelfOf(act, productId)
    const places = [...new Set([...before.held.keys(), ...after.held.keys()])].map((warehouseId) => {
      const [then, now] = [before, after].map(({ held }) => held.get(warehouseId) ?? 0) as [number, number]
      const worth = round(valueAt(now, after.cost, decimals) - valueAt(then, before.cost, decimals), decimals)
      return { warehouseId, worth, isEmptied: then !== 0 && now === 0 }
    })
    return [{ productId, places, moved: sum(ofProduct, 'worth', decimals), isMoved: ofProduct.length > 0 }]
  })
}

interface Moved {
  product_id: string
  reference_type: string
  worth: number
}

const movesOf = ({ cause: { companyId }, year, lastMove }: Act): Moved[] =>
  db.all<Moved>(
    `SELECT product_id, reference_type, TOTAL(IIF(type = 'TRANSFER' OR is_swallowed, 0, stock_change * unit_cost)) AS worth
     FROM stock_moves NOT INDEXED WHERE rowid > ? AND company_id = ? AND fiscal_year_id IS ?
     GROUP BY product_id, reference_type`,
    lastMove,
    companyId,
    year?.id ?? null,
  )

/**
 * Some companies keep what they make out of their ledger, and then also what that costs later on. What has a bill and is
 * bought all the same stands in it like any other goods.
 */
function isInLedger(
  { cause: { companyId }, year }: Act,
  productId: string,
  moves: readonly Moved[],
): boolean {
  const isBooked = (type: string) => !kindOfMove(type)?.isUnbooked?.(companyId)
  if (moves.length > 0) return moves.every(({ reference_type }) => isBooked(reference_type))
  if (isBooked('PRODUCTION_ORDER') || !isMadeHere(companyId, productId)) return true
  return !db.get(
    `SELECT 1 FROM stock_moves WHERE product_id = ? AND fiscal_year_id IS ? AND reference_type = 'PRODUCTION_ORDER'`,
    productId,
    year?.id ?? null,
  )
}

/** The entries of an act, in the year in which its moves stand: that of their day, or the active one where it has none yet. */
const ofAct = ({ cause: { companyId }, year, lastEntry }: Act): SqlClause =>
  and(
    { sql: `je.rowid > ? AND je.company_id = ? AND ${COUNTED_ENTRY('je')}`, params: [lastEntry, companyId] },
    year && {
      sql: `COALESCE(NULLIF(je.fiscal_year_id, ''), (SELECT id FROM fiscal_years year
        WHERE year.company_id = je.company_id AND je.date BETWEEN start_date AND end_date), ?) = ?`,
      params: [year.id, year.id],
    },
  )

/** Where its latest entry stands, if it has any in the active year. */
function placeOf(act: Act): EntryPlace | undefined {
  const { sql, params } = ofAct(act)
  return db.get<EntryPlace>(
    `SELECT date, fiscal_year_id, period_id FROM journal_entries je NOT INDEXED WHERE ${sql} ORDER BY je.rowid DESC LIMIT 1`,
    ...params,
  )
}

/** What the entries of a transaction have taken from each inventory account. */
function bookedBy(act: Act): Map<string, number> {
  const { sql, params } = ofAct(act)
  const rows = db.all<{ id: string; taken: number }>(
    `SELECT account.id, SUM(line.credit) - SUM(line.debit) AS taken
     FROM journal_entries je NOT INDEXED JOIN journal_lines line ON line.entry_id = je.id
       JOIN accounts account ON account.id = line.account_id
       LEFT JOIN accounts parent ON parent.id = account.parent_id
     WHERE ${sql} AND account.code IS NOT ? AND (? IN (account.code, parent.code)
       OR EXISTS (SELECT 1 FROM warehouses WHERE company_id = je.company_id AND account_id = account.id))
     GROUP BY account.id`,
    ...params,
    IN_PROGRESS,
    INVENTORY,
  )
  return new Map(rows.map(({ id, taken }) => [id, taken]))
}
