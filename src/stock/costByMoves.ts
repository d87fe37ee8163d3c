import { averageCost } from '../../core/costing.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { inList, type SqlClause } from '../db/sql.ts'
import { IS_COUNT, MAY_CHANGE_COST, MOVE_DATE, ORDER_IN_DAY } from '../db/stockDays.ts'
import { flatMapInTurns } from '../http/turns.ts'
import { type CostRule, costRuleOf, hasCostRule, kindOfMove } from '../ledger/documentKinds.ts'
import type { FiscalYear } from '../ledger/fiscal/context.ts'
import { IssuePrices, type MispricedIssue } from './issuePrices.ts'
import { hasActiveBill } from './products/activeBills.ts'
import { isNegligible } from './products/productWarehouses.ts'
import { stockInYear, totalQuantity, type YearStock } from './reading.ts'

/*
 * Computes what one unit of a product costs in a fiscal year: the weighted average that follows from the year's stock
 * moves, replayed in the order of their dates.
 *
 * - Purchases, opening stock, receipts and finished goods come at a cost of their own and change the average
 *   (`bringsCost`). All other moves use the average of their day.
 * - Reversed or returned goods count as never moved (`remainingShares`).
 * - A cost that a user has entered starts a new average (`EnteredCost`).
 *
 * `replayMoves` replays the whole year. `costAfterNewMoves` avoids that in the usual case, where the new moves are the
 * latest ones. Nothing is written here; `cost.ts` stores the results.
 */

/** Costs keep more decimals than amounts, so that a pack of a thousand cheap pieces is still valued exactly. */
export const COST_DECIMALS = 8

/**
 * Value of `stock_moves.is_cost_said` for issues to production that an earlier version has priced by other rules. They
 * keep their recorded cost, and the goods left in stock bear the difference.
 */
export const PRICED_BY_EARLIER_VERSION = 2

interface StoredMove {
  id: string
  day: string
  /** The rowid in `stock_moves`. */
  row: number
  /** The same, or that of the earlier move whose position within the day this one takes. */
  orderInDay: number
  kind: string
  document: string | null
  change: number
  unitCost: number | null
  /** The id of the move that this one reverses. */
  undoes: string | null
  /**
   * The column `is_cost_said`: 1 if a user has entered the cost, 0 if not, or `PRICED_BY_EARLIER_VERSION`. Null in moves
   * of earlier versions.
   */
  costOrigin: number | null
}

interface CostedMove extends Pick<StoredMove, 'id' | 'day' | 'row' | 'document' | 'change'> {
  unitCost: number
  /** The production order that has taken the goods at the average cost of the day. */
  takenBy: string | null
  /** Arrives at a cost of its own, such as a purchase price, and changes the average. */
  bringsCost: boolean
  /** Leaves at a cost of its own, such as the one at which it had arrived, and changes the average. */
  takesCost: boolean
  /** The document, or the production move, that this move reverses. */
  undoes: string | null | undefined
  /** Moved by a warehouse document, a count or a manual move, valued at the average of that time. */
  isWithoutSale: boolean
}

interface ComputedCost {
  /** Undefined if no move and no user says what the product costs. */
  cost: number | undefined
  mispriced: MispricedIssue[]
  /** As in `product_costs`. */
  savedWithoutSale: number
}

/** The unit cost by all moves of the year or, given a document, before its first move. 0 if it is not known. */
export const costByMoves = (...args: Parameters<typeof replayMoves>): number => replayMoves(...args).cost ?? 0

/**
 * Replays the moves of a product in a fiscal year. Besides the cost, the result lists issues to production that were
 * recorded at another cost than they have now.
 */
export function replayMoves(
  companyId: string,
  yearId: string | undefined,
  productId: string,
  { document }: { document?: string } = {},
): ComputedCost {
  const moves = movesOf(companyId, yearId, { sql: 'product_id = ?', params: [productId] })
  const [sources] = sourcesOf(companyId, yearId, [productId], moves, documentsOf(moves))
  return replay(sources as CostSources, document)
}

/** What the cost of a product in a fiscal year follows from. */
export interface CostSources {
  productId: string
  stored: StoredMove[]
  entered: readonly EnteredCost[]
  /** May include documents of other products. */
  documents: DocumentsOfMoves
  decimals: number
}

/**
 * Reads the moves of many products. Each of the `parts` is a condition for some of the moves; other requests are handled
 * in between.
 */
export async function readCostSources(
  { id: yearId, company_id }: FiscalYear,
  productIds: ReadonlySet<string>,
  parts: readonly SqlClause[],
): Promise<CostSources[]> {
  const documents = new Map<string | null, DocumentOfMoves>()
  const moves = await flatMapInTurns(parts, (part) => {
    const some = movesOf(company_id, yearId, part).filter(({ productId }) => productIds.has(productId))
    for (const [id, document] of documentsOf(some)) documents.set(id, document)
    return some
  })
  return sourcesOf(company_id, yearId, [...productIds], moves, documents)
}

/**
 * The unit cost at the beginning of a day, if it is known. It still contains the goods whose documents were undone later,
 * as the quantities of that day do.
 */
export function costBefore(day: string, sources: CostSources): number | undefined {
  const isEarlier = (one: { day: string }) => one.day < day
  const [stored, entered] = [sources.stored.filter(isEarlier), sources.entered.filter(isEarlier)]
  return replay({ ...sources, stored, entered }).cost
}

function sourcesOf(
  companyId: string,
  yearId: string | undefined,
  productIds: readonly string[],
  moves: readonly MoveOfProduct[],
  documents: DocumentsOfMoves,
): CostSources[] {
  const stored = Map.groupBy(moves, ({ productId }) => productId)
  const entered = enteredCosts(yearId, productIds)
  const common = { documents, decimals: bookDecimals(companyId) }
  return productIds.map((productId) => ({
    ...common,
    productId,
    stored: stored.get(productId) ?? [],
    entered: entered.get(productId) ?? [],
  }))
}

/**
 * Replays moves in the order of their days, up to the first one of the document `end`. An entered cost applies to the
 * goods that the user knew of: moves written later follow it, even if they are dated earlier.
 */
function replay(
  { productId, stored, entered, documents, decimals }: CostSources,
  end?: string,
): ComputedCost {
  const sorted = mergeCorrectedSales(inOrder(stored))
  const moves = withCostRules(sorted, documentsInYear(sorted, documents))
  const remaining = remainingShares(moves)
  let issues = new IssuePrices()
  let held = 0
  let cost = 0
  let isEntered = false
  let savedWithoutSale = 0
  // Goods are free only if a user says so. Moves without a cost do not say it.
  const knownCost = () => (isEntered ? cost : cost || undefined)
  const applyMove = (move: CostedMove) => {
    const { document, undoes } = move
    const change = undoes && remaining.has(undoes) ? 0 : move.change * (remaining.get(document) ?? 1)
    if (change < 0) issues.leave(move, -change, held, knownCost())
    cost = costAfter(move, change, { held, knownCost: knownCost() })
    if (change > 0) issues.arrive(change, cost)
    if (change > 0 && move.isWithoutSale) savedWithoutSale += change * (cost - move.unitCost)
    held += change
  }
  const costOnly = (cost: number): ComputedCost => ({ cost, mispriced: [], savedWithoutSale: 0 })
  let since = 0
  for (const { lastMove, unitCost } of entered) {
    const earlier = moves.filter(({ row }) => row > since && row <= lastMove)
    if (end && earlier.some(({ document }) => document === end)) return costOnly(0)
    earlier.forEach(applyMove)
    savedWithoutSale += issues.savedWithoutSale(knownCost())
    // Issues from before an entered cost are not repriced.
    issues = new IssuePrices()
    cost = unitCost
    isEntered = true
    since = lastMove
  }
  for (const move of moves) {
    if (move.row <= since) continue
    if (end && move.document === end) return costOnly(cost)
    applyMove(move)
  }
  return {
    cost: knownCost(),
    mispriced: issues.mispriced(productId, knownCost(), (amount) => round(amount, decimals)),
    savedWithoutSale: savedWithoutSale + issues.savedWithoutSale(knownCost()),
  }
}

/** The average unit cost after a move. */
function costAfter(
  { unitCost, bringsCost, takesCost }: CostedMove,
  change: number,
  { held, knownCost }: { held: number; knownCost: number | undefined },
): number {
  const cost = knownCost ?? 0
  const isFirst = unitCost > 0 && knownCost === undefined
  const isAveraged = change > 0 ? bringsCost || isFirst : takesCost && round(held + change, 4) > 0
  if (!isAveraged) return cost
  const average = round(averageCost(round(held, 4), cost, change, unitCost), COST_DECIMALS)
  // Rounding or corrections can make the goods that leave worth more than the whole stock. Keep the cost then.
  return average < 0 ? cost : average
}

/** The moves of one product in one fiscal year that a transaction has written. */
interface NewMoves {
  productId: string
  yearId: string | undefined
  /** The earliest date of the moves. */
  day: string
  /** The id of the earlier move whose position within the day one of the new moves takes. */
  inPlaceOf: string | undefined
  /** Sorted by date. */
  moves: readonly CostedMove[]
}

/** Transfers don't change the cost. They matter only if a later count exists, because they change its difference. */
const IS_BEFORE_COUNT = `EXISTS (SELECT 1 FROM stock_moves counted
  WHERE counted.product_id = sm.product_id AND counted.fiscal_year_id IS sm.fiscal_year_id
    AND counted.move_date >= sm.move_date AND ${IS_COUNT('counted')})`

/** The moves that a company has written after a row of `stock_moves`, grouped by product and fiscal year. */
export function movedSince(companyId: string, row: number): NewMoves[] {
  const stored = db.all<StoredMove & { productId: string; yearId: string | null; inPlaceOf: string | null }>(
    `SELECT product_id AS productId, fiscal_year_id AS yearId, in_place_of AS inPlaceOf, ${STORED_MOVE}
     FROM stock_moves sm NOT INDEXED
     WHERE rowid > ? AND company_id = ? AND (type <> 'TRANSFER' OR ${IS_BEFORE_COUNT})`,
    row,
    companyId,
  )
  const documents = documentsOf(stored)
  const byGoods = Map.groupBy(inOrder(stored), ({ productId, yearId }) => `${productId} ${yearId}`)
  return [...byGoods.values()].map((moves) => {
    const [{ productId, yearId, day }] = moves as [(typeof stored)[number]]
    const inPlaceOf = moves.find((move) => move.inPlaceOf)?.inPlaceOf ?? undefined
    return { productId, yearId: yearId ?? undefined, day, inPlaceOf, moves: withCostRules(moves, documents) }
  })
}

/**
 * The cost of a product after new moves, computed from the previous cost alone. Returns undefined if the moves affect
 * the cost of earlier or later ones; the caller then needs `replayMoves`.
 */
export function costAfterNewMoves(
  companyId: string,
  { productId, yearId, day, inPlaceOf, moves }: NewMoves,
  before: YearStock,
): number | undefined {
  let { cost } = before
  let held = totalQuantity(before)
  const comesIn = moves.some(({ change }) => change > 0)
  const comesInAtAverage = moves.some(({ change, bringsCost }) => change > 0 && !bringsCost)
  // With negative stock, the goods that arrive also price those that left too early. The cost of an empty stock can be
  // that of a bill or of a purchase that was undone since.
  const isRefill = () =>
    held < 0 || (isNegligible(held) && (comesInAtAverage || hasActiveBill(companyId, productId)))
  if (moves.some(({ undoes, takesCost }) => undoes || takesCost) || (comesIn && isRefill())) return undefined
  if (inPlaceOf || hasMovedAfter(companyId, yearId, productId, day)) {
    const bringsCost = moves.some((move) => move.change > 0 && move.bringsCost)
    return bringsCost
      ? undefined
      : costUnchangedSince(companyId, yearId, productId, { day, moveId: inPlaceOf ?? moves[0]?.id })
  }
  for (const move of moves) {
    cost = costAfter(move, move.change, { held, knownCost: cost || undefined })
    held += move.change
  }
  return cost
}

const hasMovedAfter = (
  companyId: string,
  yearId: string | undefined,
  productId: string,
  day: string,
): boolean =>
  db.get(
    `SELECT 1 FROM stock_days
     WHERE company_id = ? AND fiscal_year_id IS ? AND product_id = ? AND is_latest AND day > ?`,
    companyId,
    yearId,
    productId,
    day,
  ) !== undefined

/**
 * The current cost of a product, if no move since the given day (or since the position of `moveId` in it) can have
 * changed it. Goods that leave after that point don't change the cost either, so the year need not be replayed.
 */
export function costUnchangedSince(
  companyId: string,
  yearId: string | undefined,
  productId: string,
  { day, moveId }: { day: string; moveId?: string },
): number | undefined {
  // A manufactured product takes the cost of its bill each time it runs out.
  const hasStock = () => totalQuantity(stockInYear(companyId, yearId, productId)) > 0
  if (hasActiveBill(companyId, productId) && !hasStock()) return undefined
  return db.get<{ cost: number }>(
    `SELECT cost_price AS cost FROM product_costs own
     WHERE own.product_id = ? AND own.fiscal_year_id = ? AND cost_price > 0
       AND NOT EXISTS (
         SELECT 1 FROM entered_costs entered
         WHERE entered.product_id = own.product_id AND entered.fiscal_year_id = own.fiscal_year_id)
       AND NOT EXISTS (
         SELECT 1 FROM stock_moves later
         WHERE later.product_id = own.product_id AND later.fiscal_year_id = own.fiscal_year_id
           AND ${MAY_CHANGE_COST('later')} AND NOT ${hasCostRule('later.reference_type', 'correction')}
           AND later.move_date >= ?
           AND (later.move_date > ? OR later.rowid > IFNULL((SELECT rowid FROM stock_moves WHERE id = ?), 0)))`,
    productId,
    yearId,
    day,
    day,
    moveId,
  )?.cost
}

/** A cost that a user has entered. `lastMove` is the latest row of `stock_moves` at that time. */
interface EnteredCost {
  day: string
  lastMove: number
  unitCost: number
}

/** The costs that users have entered in a fiscal year, in order, by product id. */
function enteredCosts(
  yearId: string | undefined,
  productIds: readonly string[],
): ReadonlyMap<string, EnteredCost[]> {
  const { sql, params } = inList('product_id', productIds)
  const costs = db.all<EnteredCost & { productId: string }>(
    `SELECT product_id AS productId, day, last_move AS lastMove, unit_cost AS unitCost FROM entered_costs
     WHERE ${sql} AND fiscal_year_id = ? ORDER BY rowid`,
    ...params,
    yearId,
  )
  return Map.groupBy(costs, ({ productId }) => productId)
}

const STORED_MOVE = `id, ${MOVE_DATE('sm')} AS day, ${ORDER_IN_DAY('sm')} AS orderInDay, rowid AS row,
  reference_type AS kind, reference_id AS document, IIF(type = 'TRANSFER', 0, stock_change) AS change,
  unit_cost AS unitCost, undoes, is_cost_said AS costOrigin`

type MoveOfProduct = StoredMove & { productId: string }

const movesOf = (
  companyId: string,
  yearId: string | undefined,
  { sql, params }: SqlClause,
): MoveOfProduct[] =>
  db.all<MoveOfProduct>(
    `SELECT product_id AS productId, ${STORED_MOVE} FROM stock_moves sm
     WHERE company_id = ? AND ${sql} AND fiscal_year_id IS ? AND type <> 'TRANSFER'`,
    companyId,
    ...params,
    yearId ?? null,
  )

/** Sorting is cheap: the index returns the moves of a product almost in order. */
const inOrder = <Move extends StoredMove>(moves: Move[]): Move[] =>
  moves.sort((one, other) => {
    if (one.day !== other.day) return one.day < other.day ? -1 : 1
    return one.orderInDay - other.orderInDay || one.row - other.row
  })

/**
 * A corrected sale gives goods back and issues new ones. Merge these moves into one for each day, as if the sale had
 * been written correctly.
 */
function mergeCorrectedSales(moves: StoredMove[]): StoredMove[] {
  const isCorrection = ({ kind }: StoredMove) => costRuleOf(kind) === 'correction'
  const corrected = new Set(moves.filter(isCorrection).map(({ document }) => document))
  if (corrected.size === 0) return moves
  const firstMoves = new Map<string, StoredMove>()
  const copies = moves.map((move) => ({ ...move }))
  return copies.filter((move) => {
    if (!corrected.has(move.document) || costRuleOf(move.kind) === 'reversal') return true
    const documentDay = `${move.document} ${move.day}`
    const first = firstMoves.get(documentDay)
    if (first) first.change += move.change
    else firstMoves.set(documentDay, move)
    return !first
  })
}

interface DocumentOfMoves {
  id: string
  /** The rule for its moves, if it depends on the document. */
  rule: CostRule | null
  /** The document that this one reverses or returns. */
  undoes: string | null
}

type DocumentsOfMoves = ReadonlyMap<string | null, DocumentOfMoves>

/** Reads the documents behind some moves, for the kinds in which the cost of goods depends on the document. */
function documentsOf(moves: readonly StoredMove[]): DocumentsOfMoves {
  const documents = [...Map.groupBy(moves, ({ kind }) => kind)].flatMap(([type, ofType]) => {
    const { table, costRule, undoes } = kindOfMove(type) ?? {}
    if (!costRule && !undoes) return []
    const { sql, params } = inList('id', [...new Set(ofType.flatMap(({ document }) => document ?? []))])
    return db.all<DocumentOfMoves>(
      `SELECT id, ${costRule ?? null} AS rule, ${undoes ?? null} AS undoes FROM ${table} document WHERE ${sql}`,
      ...params,
    )
  })
  return new Map(documents.map((one) => [one.id, one]))
}

/**
 * The same for all moves of a year. A return of goods from another year's purchase reverses nothing here, so it can be
 * reversed itself like any other document.
 */
function documentsInYear(moves: readonly StoredMove[], documents: DocumentsOfMoves): DocumentsOfMoves {
  // The rules for sales and purchases do not depend on the document.
  if (documents.size === 0) return documents
  const own = [...new Set(moves.map(({ document }) => document))].flatMap((id) => documents.get(id) ?? [])
  // If another year's purchase is voided in this one, only its reversal has moves here.
  const written = moves.filter(({ kind }) => costRuleOf(kind) !== 'reversal')
  const inYear = new Set(written.map(({ document }) => document))
  return new Map(own.map((one) => [one.id, inYear.has(one.undoes) ? one : { ...one, undoes: null }]))
}

/** Determines for each move whether it changes the average cost and what it reverses. */
function withCostRules(moves: readonly StoredMove[], documents: DocumentsOfMoves): CostedMove[] {
  return moves.map((move) => {
    const { id, day, row, document, change } = move
    const known = documents.get(document)
    const rule = known?.rule ?? costRuleOf(move.kind)
    const common = {
      id,
      day,
      row,
      change,
      unitCost: move.unitCost ?? 0,
      isWithoutSale: rule === 'withoutSale',
    }
    if (rule === 'production' || rule === 'materialBack' || rule === 'productBack')
      return { ...common, bringsCost: true, ...productionRules(move, rule, Boolean(known?.undoes)) }
    const undoes = known?.undoes ?? (rule === 'reversal' ? document : null)
    return { ...common, takesCost: false, bringsCost: rule === 'own', document, undoes, takenBy: null }
  })
}

/**
 * An order moves goods many times, so each of its moves counts as a document of its own and is reversed by itself. If
 * the order was cancelled, all moves of material count as one document that was reversed.
 */
function productionRules(
  { id, document, change, undoes, costOrigin }: StoredMove,
  rule: CostRule,
  isCancelled: boolean,
): Pick<CostedMove, 'document' | 'undoes' | 'takenBy' | 'takesCost'> {
  const isIssue = rule === 'production' && change < 0
  const takesCost =
    rule === 'productBack' ||
    (isIssue && (costOrigin ?? PRICED_BY_EARLIER_VERSION) === PRICED_BY_EARLIER_VERSION)
  const takenBy = isIssue && !costOrigin ? document : null
  if (isCancelled && (isIssue || rule === 'materialBack'))
    return { document, undoes: isIssue ? null : document, takenBy, takesCost }
  return { document: id, undoes, takenBy, takesCost }
}

/**
 * For each document that was reversed or returned at least in part, the share of its goods that remains. Documents of
 * another fiscal year are missing here, so what reverses them counts as an ordinary move.
 */
function remainingShares(moves: readonly CostedMove[]): ReadonlyMap<string | null, number> {
  const add = (to: Map<string | null, number>, id: string | null, change: number) =>
    to.set(id, (to.get(id) ?? 0) + change)
  const back = new Map<string | null, number>()
  for (const { undoes, change } of moves) if (undoes) add(back, undoes, change)
  if (back.size === 0) return back
  const moved = new Map<string | null, number>()
  for (const { undoes, document, change } of moves)
    if (!undoes && back.has(document)) add(moved, document, change)
  return new Map([...moved].filter(([, all]) => all).map(([id, all]) => [id, 1 + (back.get(id) ?? 0) / all]))
}
