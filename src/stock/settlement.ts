import { sum, sumIf } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { and, type SqlClause } from '../db/sql.ts'
import type { Ctx } from '../http/context.ts'
import { ensureInventoryPostingAccount } from '../ledger/chart/guaranteed.ts'
import { KEEPS_GOODS } from '../ledger/chart/warehouses.ts'
import { kindOfMove } from '../ledger/documentKinds.ts'
import { getActiveFiscalYearRecord, resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { COUNTED_ENTRY, type NewLine } from '../ledger/journal/writer.ts'
import { reckonMovedGoods } from './cost.ts'
import { addSaleCost, bookCostChange, dayInYear, type EntryPlace, lineOf, openPlaceIn } from './costChange.ts'
import { bookExchangedGoods } from './countedGoods.ts'
import { WAS_COUNTED } from './days.ts'
import { resolveWarehouseAccount } from './documents/accounts.ts'
import { updateReceiptOwners } from './documents/receiptOwners.ts'
import { dueOf, isWorthAnEntry, letWait } from './fractions.ts'
import { isMadeHere } from './products/madeCosts.ts'
import { type Shelf, shelfInYear } from './reading.ts'
import { valueAt } from './worth.ts'

/*
 * What lies on the shelves of a year is what its inventory accounts say. A document books its own amounts, while goods are
 * worth the average cost of their product: whatever takes or brings them at another one would part the two. So what a
 * transaction has changed on the shelves of each year is held against what it has booked in it, and the difference is
 * booked there as well.
 */

/** Nobody does where a product is only looked at. */
export type CostAuthor = Pick<Ctx, 'companyId' | 'clientLocalDate'> & { user?: { id: string } }

/** Who lets goods move or cost something else, and on which day. */
export interface Cause {
  companyId: string
  day: string
  /** The year whose goods are meant, unless it is that of the day. */
  yearId?: string | null
  userId?: string | null
}

export const causeOf = ({ companyId, clientLocalDate, user }: CostAuthor, day = clientLocalDate): Cause => ({
  companyId,
  day,
  userId: user?.id,
})

/** All that a transaction does to the goods of one year of a company. */
interface Act {
  cause: Cause
  /** Missing as long as the company has no year. */
  yearId: string | undefined
  /** The products that it touches, as it has found them. */
  shelves: Map<string, Shelf>
  /** Those that nobody has touched since they were last read. */
  latest: Map<string, Shelf>
  known: KnownDifference[]
  carried: CarriedGoods[]
  /** Where differences are booked, if that is known before the end. */
  place?: EntryPlace
  decimals: number
}

/** Goods that come from another year or go to one, and what their documents have taken from each inventory account. */
export interface CarriedGoods {
  moves: readonly Moved[]
  taken: ReadonlyMap<string, number>
}

/** A document says something else of its goods than they are worth, and knows what becomes of that. */
export interface KnownDifference {
  /** How much more than the document has booked to this inventory account. */
  worth: number
  inStock: string
  /** What stands against it, and what the entry says of that. Without it, the difference stays as it is. */
  against?: { accountId: string; memo: string }
  /** The product that has not gained it by itself. */
  productId?: string
}

interface Transaction {
  /** The latest rows of those that were there before. */
  lastEntry: number
  lastMove: number
  acts: Act[]
}

/** What has become of the goods of a product. */
interface Change {
  productId: string
  /** How much more they are worth in each warehouse, and whether they have left it. */
  places: { warehouseId: string | null; worth: number; isEmptied: boolean }[]
  /** What their moves say of that, if there are any. */
  moved: number
  isMoved: boolean
  /** How much less its sold goods have cost than the books said before this transaction. */
  savedOnSales: number
}

const ACTS = {}

/** Belongs before whatever moves goods of a product or changes its cost, into the transaction of that. Gives what was there. */
export function watchGoods(cause: Cause, productId: string): Shelf {
  const act = actOf(cause)
  const shelf = act.shelves.get(productId) ?? shelfOf(act, productId)
  act.shelves.set(productId, shelf)
  act.latest.delete(productId)
  return shelf
}

/** Says beforehand what becomes of a difference that a document makes between its goods and their account. */
export function expectDifference(cause: Cause, difference: KnownDifference): void {
  actOf(cause).known.push(difference)
}

/** Lets differences stand beside the latest entry of now, whatever is written on other days after it. */
export function keepPlace(cause: Cause): void {
  const act = actOf(cause)
  act.place = placeOf(act)
}

/** Goods that stand in another year from now on have left or reached this one with the entries of their documents. */
export function carryGoods(cause: Cause, carried: CarriedGoods): void {
  actOf(cause).carried.push(carried)
}

function actOf(cause: Cause): Act {
  const { companyId, day } = cause
  const { acts } = transaction()
  const yearId = cause.yearId ?? resolveFiscalYearIdForDate(companyId, day)
  const known = acts.find(
    (act) => act.cause.companyId === companyId && [yearId, undefined].includes(act.yearId),
  )
  if (!known) {
    const decimals = bookDecimals(companyId)
    const act = { cause, yearId, shelves: new Map(), latest: new Map(), known: [], carried: [], decimals }
    acts.push(act)
    return act
  }
  if (known.yearId !== yearId) enterYear(known, yearId)
  return known
}

/** A company's first document may set up its first year, which takes in what was there before. */
function enterYear(act: Act, yearId: string | undefined): void {
  act.yearId = yearId
  act.latest.clear()
}

const transaction = (): Transaction =>
  db.throughout(
    ACTS,
    () => {
      const latest = db.get<{ entry: number | null; move: number | null }>(
        'SELECT (SELECT MAX(rowid) FROM journal_entries) AS entry, (SELECT MAX(rowid) FROM stock_moves) AS move',
      )
      return { lastEntry: latest?.entry ?? 0, lastMove: latest?.move ?? 0, acts: [] }
    },
    ({ acts, lastMove }) => {
      reckonMovedGoods(lastMove)
      bookExchangedGoods()
      acts.forEach(settle)
      updateReceiptOwners(lastMove)
    },
  )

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

function shelfOf({ cause: { companyId }, yearId, latest }: Act, productId: string): Shelf {
  const shelf = latest.get(productId) ?? shelfInYear(companyId, yearId, productId)
  latest.set(productId, shelf)
  return shelf
}

function settle(act: Act): void {
  const { companyId } = act.cause
  if (!act.yearId) enterYear(act, getActiveFiscalYearRecord(companyId)?.id)
  const { yearId, decimals } = act
  const changes = changesOf(act)
  if (changes.length === 0) return
  const products = new Set(changes.map(({ productId }) => productId))
  const known = act.known.filter(({ productId }) => !productId || products.has(productId))

  const { gaps, emptied } = compare(act, changes, known)
  const accounts = [...gaps].flatMap(([accountId, gap]) => {
    const isEmptied = emptied.has(accountId)
    const amount = dueOf({ companyId, accountId, yearId }, { gap, isEmptied, decimals })
    return amount ? [{ accountId, amount }] : []
  })
  // Goods that have only changed their warehouse take along what they are worth, and no fraction of it is a gain.
  const fraction = sum(accounts, 'amount', decimals)
  const other = accounts.length > 1 && accounts.find(({ accountId }) => !emptied.has(accountId))
  if (other && fraction && !isWorthAnEntry(fraction, decimals)) {
    other.amount = round(other.amount - fraction, decimals)
    letWait({ companyId, accountId: other.accountId, yearId }, fraction)
  }
  const differences = linesOf(known, decimals)
  const isBooked = accounts.length + differences.length > 0
  // The changes of several products can cancel each other out, so that there is nothing to book.
  const repriced = changes.filter(({ savedOnSales }) => isWorthAnEntry(savedOnSales, decimals))
  if (!isBooked && repriced.length === 0) return
  const isCarried = act.carried.length > 0
  const place =
    isCarried && yearId ? openPlaceIn(companyId, yearId, act.cause.day) : (act.place ?? placeOf(act))
  const day = place?.date ?? dayInYear(companyId, yearId, act.cause.day)
  for (const { productId, savedOnSales } of repriced) addSaleCost(companyId, productId, day, -savedOnSales)
  if (!isBooked) return
  if (isCarried && !place)
    for (const { accountId, amount } of accounts) letWait({ companyId, accountId, yearId }, amount)
  else
    bookCostChange({
      ...act.cause,
      yearId,
      accounts,
      differences,
      goods: changes.map((change) => gainOf(change, known)),
      place,
      isMoved: changes.some(({ isMoved }) => isMoved),
      decimals,
    })
}

/** What the shelves behind each inventory account have gained more than was booked to it, and which of them are empty. */
function compare(act: Act, changes: readonly Change[], known: readonly KnownDifference[]) {
  const { cause, decimals } = act
  const { companyId } = cause
  const gaps = bookedBy(ofAct(act))
  const add = (id: string, amount: number) => gaps.set(id, (gaps.get(id) ?? 0) + amount)
  for (const { taken } of act.carried) for (const [id, amount] of taken) add(id, amount)
  for (const { inStock, worth } of known) add(inStock, -worth)
  const emptied = new Set<string>()
  const places = changes
    .flatMap((change) => change.places)
    .filter(({ worth, isEmptied }) => worth || isEmptied)
  for (const [warehouseId, ofWarehouse] of Map.groupBy(places, ({ warehouseId }) => warehouseId)) {
    const { id } = resolveWarehouseAccount(companyId, warehouseId) ?? ensureInventoryPostingAccount(companyId)
    add(id, sum(ofWarehouse, 'worth', decimals))
    if (ofWarehouse.some(({ isEmptied }) => isEmptied)) emptied.add(id)
  }
  return { gaps, emptied }
}

/** What the differences come to whose other side their documents have named. One may have taken back another. */
function linesOf(known: readonly KnownDifference[], decimals: number): NewLine[] {
  const lines = known.flatMap(({ inStock, worth, against }) =>
    against ? [lineOf(inStock, worth, against.memo), lineOf(against.accountId, -worth, against.memo)] : [],
  )
  return [...Map.groupBy(lines, ({ account_id, memo }) => `${account_id} ${memo}`).values()].flatMap(
    (same) => {
      const amount = sum(same, ({ debit = 0, credit = 0 }) => debit - credit, decimals)
      return amount && same[0] ? lineOf(same[0].account_id, amount, same[0].memo ?? '') : []
    },
  )
}

/** What a product is worth more than its moves say, and than is known of it. */
const gainOf = ({ productId, places, moved }: Change, known: readonly KnownDifference[]) => ({
  productId,
  gain: sum(places, 'worth', 4) - moved - sumIf(known, (one) => one.productId === productId, 'worth', 4),
})

/** What has become of the products whose goods stand in the ledger. */
function changesOf(act: Act): Change[] {
  const { decimals } = act
  const moves = [...movesOf(act), ...act.carried.flatMap((carried) => carried.moves)]
  return [...act.shelves].flatMap(([productId, before]) => {
    const ofProduct = moves.filter(({ product_id }) => product_id === productId)
    const { booked = [], unbooked = [] } = Object.groupBy(ofProduct, (moved) =>
      isBooked(act, moved) ? 'booked' : 'unbooked',
    )
    if (booked.length === 0 && (unbooked.length > 0 || !isInLedger(act, productId))) return []
    const after = shelfOf(act, productId)
    const places = [...new Set([...before.held.keys(), ...after.held.keys()])].map((warehouseId) => {
      const [then, now] = [before, after].map(({ held }) => held.get(warehouseId) ?? 0) as [number, number]
      const gained = valueAt(now, after.cost, decimals) - valueAt(then, before.cost, decimals)
      const unbookedHere = unbooked.filter((moved) => moved.warehouse_id === warehouseId)
      const worth = round(gained - sum(unbookedHere, 'worth', decimals), decimals)
      return { warehouseId, worth, isEmptied: then !== 0 && now === 0 }
    })
    const savedOnSales = after.savedOnSales - before.savedOnSales
    const isMoved = ofProduct.length > 0
    return [{ productId, places, moved: sum(booked, 'worth', decimals), isMoved, savedOnSales }]
  })
}

/** The moves of a product in a warehouse, by the kind of their documents. */
export interface Moved {
  product_id: string
  warehouse_id: string | null
  reference_type: string
  worth: number
  /** Of those that come from another year: what was entered by hand is in no entry that could come along. */
  isByHand?: number
}

const movesOf = ({ cause: { companyId }, yearId }: Act): Moved[] =>
  db.all<Moved>(
    `SELECT product_id, warehouse_id, reference_type, TOTAL(IIF(type = 'TRANSFER' OR ${WAS_COUNTED('stock_moves')}, 0, stock_change * unit_cost)) AS worth
     FROM stock_moves NOT INDEXED WHERE rowid > ? AND company_id = ? AND fiscal_year_id IS ?
     GROUP BY product_id, warehouse_id, reference_type`,
    transaction().lastMove,
    companyId,
    yearId,
  )

const isBooked = (
  { cause: { companyId } }: Act,
  { reference_type, isByHand }: Pick<Moved, 'reference_type' | 'isByHand'>,
): boolean => !isByHand && !isUnbookedKind(companyId, reference_type)

/** Whether the ledger of a company knows nothing of what moves of a kind are worth. */
export const isUnbookedKind = (companyId: string, referenceType: string): boolean =>
  kindOfMove(referenceType)?.isUnbooked?.(companyId) ?? false

/**
 * Some companies keep what they make out of their ledger, and then also what that costs later on. What has a bill and is
 * bought all the same stands in it like any other goods.
 */
function isInLedger(act: Act, productId: string): boolean {
  const { cause, yearId } = act
  if (isBooked(act, { reference_type: 'PRODUCTION_ORDER' }) || !isMadeHere(cause.companyId, productId))
    return true
  return !db.get(
    `SELECT 1 FROM stock_moves WHERE product_id = ? AND fiscal_year_id IS ? AND reference_type = 'PRODUCTION_ORDER'`,
    productId,
    yearId,
  )
}

/** The entries of an act, in the year in which its moves stand: that of their day, or the active one where it has none yet. */
const ofAct = ({ cause: { companyId }, yearId }: Act): SqlClause =>
  and(
    {
      // Else the engine takes them for many, and reads all accounts to be prepared.
      sql: `LIKELIHOOD(je.rowid > ?, 0.0001) AND je.company_id = ? AND ${COUNTED_ENTRY('je')}`,
      params: [transaction().lastEntry, companyId],
    },
    yearId
      ? {
          sql: `COALESCE(NULLIF(je.fiscal_year_id, ''), (SELECT id FROM fiscal_years year
            WHERE year.company_id = je.company_id AND je.date BETWEEN start_date AND end_date), ?) = ?`,
          params: [getActiveFiscalYearRecord(companyId)?.id, yearId],
        }
      : undefined,
  )

/** Where its latest entry stands, if it has any in its year. */
function placeOf(act: Act): EntryPlace | undefined {
  const { sql, params } = ofAct(act)
  return db.get<EntryPlace>(
    `SELECT date, fiscal_year_id, period_id FROM journal_entries je NOT INDEXED WHERE ${sql} ORDER BY je.rowid DESC LIMIT 1`,
    ...params,
  )
}

/** What entries `je` have taken from each inventory account. */
export function bookedBy({ sql, params }: SqlClause): Map<string, number> {
  const rows = db.all<{ id: string; taken: number }>(
    `SELECT account.id, SUM(line.credit) - SUM(line.debit) AS taken
     FROM journal_entries je NOT INDEXED JOIN journal_lines line ON line.entry_id = je.id
       JOIN accounts account ON account.id = line.account_id
       LEFT JOIN accounts parent ON parent.id = account.parent_id
     WHERE ${sql} AND ${KEEPS_GOODS} GROUP BY account.id`,
    ...params,
  )
  return new Map(rows.map(({ id, taken }) => [id, taken]))
}
