import { averageCost } from '../../core/costing.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { inList } from '../db/sql.ts'
import { IS_COUNT, MAY_CHANGE_COST, MOVE_DATE, ROW_OF_DAY } from '../db/stockDays.ts'
import { IssuePrices, type MispricedIssue } from './issuePrices.ts'
import { isMadeHere } from './products/madeCosts.ts'
import { isNothing } from './products/places.ts'
import { quantityOn, type Shelf, shelfInYear } from './reading.ts'

const SALE = 'SALES_INVOICE'
const CORRECTION = `${SALE}_EDIT`

/** A cost is as exact as it has to be for a thousand cheap pieces in a pack. */
export const COST_DECIMALS = 8

/**
 * Marks an issue for production that an earlier version has priced by other rules. What is left on the shelf has borne the
 * difference since then.
 */
export const PRICED_BEFORE = 2

interface StoredMove {
  id: string
  day: string
  /** Its place in the day, and its own row. */
  place: number
  row: number
  kind: string
  document: string | null
  change: number
  unitCost: number | null
  /** The move that it takes back. */
  undoes: string | null
  /** Whether a user has said what its goods cost, or `PRICED_BEFORE`. Only earlier versions have left it out. */
  isSaid: number | null
}

interface CostedMove extends Pick<StoredMove, 'id' | 'day' | 'row' | 'document' | 'change'> {
  unitCost: number
  /** The production order that has taken its goods, at what they cost on their day. */
  takenBy: string | null
  /** Whether its goods come at a cost of their own. All others come or go at what there is costs. */
  bringsCost: boolean
  /** Whether it takes goods away at a cost of their own, such as that at which they had come. */
  takesCost: boolean
  /** The document whose goods it takes back. */
  undone: string | null | undefined
  /** Whether a warehouse document, a count or a manual move has moved its goods at the cost of then. */
  isUnsold: boolean
}

interface ReckonedCost {
  cost: number
  mispriced: MispricedIssue[]
  /** As `product_costs` keeps it. */
  savedOnUnsold: number
}

/** What a piece of a product costs by its moves, or what it had cost when a document moved it first. */
export const costByMoves = (...asked: Parameters<typeof costsByMoves>): number => costsByMoves(...asked).cost

/**
 * What a piece of a product costs by all that has happened to it in a year, in the order of its days: as if nothing that was
 * taken back had ever been written. Nothing where no goods tell.
 */
export function costsByMoves(
  companyId: string,
  yearId: string | undefined,
  productId: string,
  before?: string,
): ReckonedCost {
  const said = saidCost(yearId, productId)
  const moves = costed(movesOf(companyId, yearId, productId))
  const left = sharesLeft(moves)
  let issues = new IssuePrices()
  let held = 0
  let cost = 0
  let savedOnUnsold = 0
  const follow = (move: CostedMove) => {
    const { document, undone } = move
    const change = undone && left.has(undone) ? 0 : move.change * (left.get(document) ?? 1)
    if (change < 0) issues.leave(move, -change, held, cost)
    cost = costAfter(move, change, { held, cost })
    if (change > 0) issues.arrive(change, cost)
    if (change > 0 && move.isUnsold) savedOnUnsold += change * (cost - move.unitCost)
    held += change
  }
  const [earlier, later] = [true, false].map((isSaid) =>
    moves.filter(({ row }) => row <= said.since === isSaid),
  ) as [CostedMove[], CostedMove[]]
  const costOnly = (cost: number): ReckonedCost => ({ cost, mispriced: [], savedOnUnsold: 0 })
  if (before && earlier.some(({ document }) => document === before)) return costOnly(0)
  earlier.forEach(follow)
  savedOnUnsold += issues.savedOnUnsold(cost)
  // A cost that a user has said holds from here on, and production keeps the prices of what it took before.
  issues = new IssuePrices()
  cost = said.cost
  for (const move of later) {
    if (before && move.document === before) return costOnly(cost)
    follow(move)
  }
  const decimals = bookDecimals(companyId)
  return {
    cost,
    mispriced: issues.mispriced(productId, cost, (amount) => round(amount, decimals)),
    savedOnUnsold: savedOnUnsold + issues.savedOnUnsold(cost),
  }
}

/** What a piece costs after a move. */
function costAfter(
  { unitCost, bringsCost, takesCost }: CostedMove,
  change: number,
  { held, cost }: { held: number; cost: number },
): number {
  const isFirst = unitCost > 0 && !cost
  const isAveraged = change > 0 ? bringsCost || isFirst : takesCost && round(held + change, 4) > 0
  if (!isAveraged) return cost
  const average = round(averageCost(round(held, 4), cost, change, unitCost), COST_DECIMALS)
  // A part of the goods cannot take along more than all of them are worth.
  return average < 0 ? cost : average
}

/** What a transaction has moved of a product in a year. */
interface MovedGoods {
  productId: string
  yearId: string | undefined
  /** The earliest day, and the move in whose place others stand there, if there is one. */
  day: string
  inPlaceOf: string | undefined
  /** In the order of their days. */
  moves: readonly CostedMove[]
}

/** A transfer changes no cost by itself, but it changes what a later count has found. */
const IS_BEFORE_COUNT = `EXISTS (SELECT 1 FROM stock_moves counted
  WHERE counted.product_id = sm.product_id AND counted.fiscal_year_id IS sm.fiscal_year_id
    AND counted.move_date >= sm.move_date AND ${IS_COUNT('counted')})`

/** What a company has moved behind a row of `stock_moves`, by product and year. */
export function movedSince(companyId: string, row: number): MovedGoods[] {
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
    return { productId, yearId: yearId ?? undefined, day, inPlaceOf, moves: costed(moves, documents) }
  })
}

/**
 * What a product costs after its latest moves, if they only add goods to what there was or take some away. Undefined if they
 * change what earlier or later goods have cost: then `costsByMoves` has to go through the whole year.
 */
export function costWith(
  companyId: string,
  { productId, yearId, day, inPlaceOf, moves }: MovedGoods,
  before: Shelf,
): number | undefined {
  let { cost } = before
  let held = quantityOn(before)
  const comesIn = moves.some(({ change }) => change > 0)
  // More had left than there was, or the cost of an empty shelf is that of a bill.
  const isRefill = () => held < 0 || (isNothing(held) && isMadeHere(companyId, productId))
  if (moves.some(({ undone, takesCost }) => undone || takesCost) || (comesIn && isRefill())) return undefined
  if (inPlaceOf || hasMovedAfter(companyId, yearId, productId, day)) {
    const bringsCost = moves.some((move) => move.change > 0 && move.bringsCost)
    return bringsCost
      ? undefined
      : costSince(companyId, yearId, productId, { day, moveId: inPlaceOf ?? moves[0]?.id })
  }
  for (const move of moves) {
    cost = costAfter(move, move.change, { held, cost })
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
 * What a product costs in a year, if it has cost as much ever since the place of a move on a day, or since that day: nothing
 * has come in after it. Then whatever else leaves there changes no cost, and nobody has to follow the whole year.
 */
export function costSince(
  companyId: string,
  yearId: string | undefined,
  productId: string,
  { day, moveId }: { day: string; moveId?: string },
): number | undefined {
  // What is made here takes the cost of its bill whenever there is nothing of it.
  const isOnShelf = () => quantityOn(shelfInYear(companyId, yearId, productId)) > 0
  if (isMadeHere(companyId, productId) && !isOnShelf()) return undefined
  return db.get<{ cost: number }>(
    `SELECT cost_price AS cost FROM product_costs own
     WHERE own.product_id = ? AND own.fiscal_year_id = ? AND cost_price > 0 AND said_since IS NULL AND NOT EXISTS (
       SELECT 1 FROM stock_moves later
       WHERE later.product_id = own.product_id AND later.fiscal_year_id = own.fiscal_year_id
         AND ${MAY_CHANGE_COST('later')} AND later.reference_type IS NOT '${CORRECTION}' AND later.move_date >= ?
         AND (later.move_date > ? OR later.rowid > IFNULL((SELECT rowid FROM stock_moves WHERE id = ?), 0)))`,
    productId,
    yearId,
    day,
    day,
    moveId,
  )?.cost
}

/** What somebody has said last that a product costs, and the row of the latest move by then. */
const saidCost = (yearId: string | undefined, productId: string): { cost: number; since: number } =>
  db.get<{ cost: number; since: number }>(
    `SELECT said_cost AS cost, said_since AS since FROM product_costs
     WHERE product_id = ? AND fiscal_year_id = ? AND said_since IS NOT NULL`,
    productId,
    yearId,
  ) ?? { cost: 0, since: 0 }

const STORED_MOVE = `id, ${MOVE_DATE('sm')} AS day, ${ROW_OF_DAY('sm')} AS place, rowid AS row,
  reference_type AS kind, reference_id AS document, IIF(type = 'TRANSFER', 0, stock_change) AS change,
  unit_cost AS unitCost, undoes, is_cost_said AS isSaid`

/** The moves of a product in their order. They come by an index that has them nearly so. */
function movesOf(companyId: string, yearId: string | undefined, productId: string): StoredMove[] {
  const moves = db.all<StoredMove>(
    `SELECT ${STORED_MOVE} FROM stock_moves sm
     WHERE company_id = ? AND product_id = ? AND fiscal_year_id IS ? AND type <> 'TRANSFER'`,
    companyId,
    productId,
    yearId ?? null,
  )
  return asCorrected(inOrder(moves))
}

const inOrder = <Move extends StoredMove>(moves: Move[]): Move[] =>
  moves.sort((one, other) => {
    if (one.day !== other.day) return one.day < other.day ? -1 : 1
    return one.place - other.place || one.row - other.row
  })

/** What a corrected sale has given back had never left: on each of its days it has moved once. */
function asCorrected(moves: StoredMove[]): StoredMove[] {
  const corrected = new Set(moves.filter(({ kind }) => kind === CORRECTION).map(({ document }) => document))
  if (corrected.size === 0) return moves
  const known = new Map<string, StoredMove>()
  return moves.filter((move) => {
    if (!corrected.has(move.document) || ![SALE, CORRECTION].includes(move.kind)) return true
    const place = `${move.document} ${move.day}`
    const first = known.get(place)
    if (first) first.change += move.change
    else known.set(place, move)
    return !first
  })
}

/** The kinds of moves and of warehouse documents whose goods come at a cost of their own. So does all that production moves. */
const BRINGS_COST = new Set<string>(['PURCHASE_INVOICE', 'OPENING', 'RECEIPT', 'FG_RECEIPT'])
const TAKES_COST = 'FINISHED_GOODS_REVERSAL'

interface DocumentOfMoves {
  id: string
  /** Of a warehouse document. */
  type: string | null
  /** The document that it takes back. */
  undone: string | null
}

/** The kinds of moves that don't say by themselves what their document is. */
const IS_DESCRIBED = /^(WAREHOUSE_DOCUMENT|PURCHASE_RETURN|PRODUCTION)/

/** Warehouse documents, returns to suppliers, and the production orders that were given up. */
function documentsOf(moves: readonly StoredMove[]): ReadonlyMap<string | null, DocumentOfMoves> {
  const ids = moves.flatMap(({ kind, document }) => (document && IS_DESCRIBED.test(kind) ? document : []))
  if (ids.length === 0) return new Map()
  const { sql, params } = inList('document.id', [...new Set(ids)])
  const documents = db.all<DocumentOfMoves>(
    `SELECT document.id, document.doc_type AS type, undone.id AS undone FROM warehouse_documents document
       LEFT JOIN warehouse_documents undone ON undone.reversal_document_id = document.id WHERE ${sql}
     UNION ALL SELECT id, NULL, original_invoice_id FROM purchase_returns document WHERE ${sql}
     UNION ALL SELECT id, NULL, NULL FROM production_orders document WHERE ${sql} AND status = 'CANCELLED'`,
    ...params,
    ...params,
    ...params,
  )
  return new Map(documents.map((one) => [one.id, one]))
}

/** Says of each move what its document makes of its goods. */
function costed(moves: readonly StoredMove[], documents = documentsOf(moves)): CostedMove[] {
  return moves.map((move) => {
    const { id, day, row, kind, document, change } = move
    const unitCost = move.unitCost ?? 0
    const known = documents.get(document)
    const common = { id, day, row, change, unitCost }
    if (kind === TAKES_COST || kind.startsWith('PRODUCTION'))
      return { ...common, bringsCost: true, isUnsold: false, ...ofOrder(move, Boolean(known)) }
    const bringsCost = BRINGS_COST.has(known?.type ?? kind)
    const undone = known?.undone ?? (kind.endsWith('_CANCEL') ? document : null)
    const isUnsold = !bringsCost && /^(WAREHOUSE_DOCUMENT|MANUAL)/.test(kind)
    return { ...common, takesCost: false, bringsCost, document, undone, takenBy: null, isUnsold }
  })
}

/** An order moves goods many times, and each move is taken back by itself; but with an order that is given up all that it had taken. */
function ofOrder(
  { id, kind, document, change, undoes, isSaid }: StoredMove,
  isGivenUp: boolean,
): Pick<CostedMove, 'document' | 'undone' | 'takenBy' | 'takesCost'> {
  const isIssue = kind === 'PRODUCTION_ORDER' && change < 0
  const isMaterial = isIssue || ['PRODUCTION_RETURN', 'PRODUCTION_REVERSAL'].includes(kind)
  const takesCost = kind === TAKES_COST || (isIssue && (isSaid ?? PRICED_BEFORE) === PRICED_BEFORE)
  if (isGivenUp && isMaterial)
    return { document, undone: isIssue ? null : document, takenBy: null, takesCost }
  return { document: id, undone: undoes, takenBy: isIssue && !isSaid ? document : null, takesCost }
}

/** How much is left of what a document has moved, if any of it was taken back. Of another year's nobody knows here. */
function sharesLeft(moves: readonly CostedMove[]): ReadonlyMap<string | null, number> {
  const add = (to: Map<string | null, number>, id: string | null, change: number) =>
    to.set(id, (to.get(id) ?? 0) + change)
  const back = new Map<string | null, number>()
  for (const { undone, change } of moves) if (undone) add(back, undone, change)
  const moved = new Map<string | null, number>()
  for (const { undone, document, change } of moves)
    if (!undone && back.has(document)) add(moved, document, change)
  return new Map([...moved].filter(([, all]) => all).map(([id, all]) => [id, 1 + (back.get(id) ?? 0) / all]))
}
