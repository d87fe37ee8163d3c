import { averageCost } from '../../core/costing.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { inList } from '../db/sql.ts'
import { MAY_CHANGE_COST, MOVE_DATE, ROW_OF_DAY } from '../db/stockDays.ts'
import { BRINGING_COST } from './documents/kinds.ts'
import { IssuePrices, type MispricedIssue } from './issuePrices.ts'
import { isMadeHere } from './products/madeCosts.ts'
import { quantityOn, shelfInYear } from './reading.ts'

const SALE = 'SALES_INVOICE'
const CORRECTION = `${SALE}_EDIT`

/** A cost is as exact as it has to be for a thousand cheap pieces in a pack. */
export const COST_DECIMALS = 8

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
  /** Whether somebody has said what its goods cost. */
  isSaid: number | null
}

interface CostedMove extends Pick<StoredMove, 'id' | 'day' | 'row' | 'document' | 'change'> {
  unitCost: number
  /** The production order that has taken its goods, at what they cost on their day. */
  takenBy: string | null
  /** Whether its goods come at a cost of their own. All others come or go at what there is costs. */
  bringsCost: boolean
  /** Whether it takes such goods away again at the cost at which they had come. */
  takesCost: boolean
  /** The document whose goods it takes back. */
  undone: string | null | undefined
  /** Whether a warehouse document, a count or a manual move has moved its goods at the cost of then. */
  isUnsold: boolean
}

interface ReckonedCost {
  cost: number
  mispriced: MispricedIssue[]
  /** As `product_costs` keeps it. It is missing where only some moves of the year were priced. */
  savedOnUnsold?: number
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
  { before, known }: { before?: string; known?: KnownGoods } = {},
): ReckonedCost {
  const latest = saidCost(yearId, productId)
  const said = known && known.since >= latest.since ? known : latest
  const moves = costed(
    companyId,
    movesOf(companyId, yearId, productId, said.held === undefined ? 0 : said.since),
  )
  const left = sharesLeft(moves)
  const issues = new IssuePrices()
  let { cost, held = 0 } = said
  let savedOnFound = 0
  const follow = (move: CostedMove) => {
    const { document, undone, unitCost, bringsCost, takesCost } = move
    const change = undone && left.has(undone) ? 0 : move.change * (left.get(document) ?? 1)
    if (change < 0 && move.row > said.since) issues.leave(move, -change, held, cost)
    const isFirst = unitCost > 0 && !cost
    const isAveraged = change > 0 ? bringsCost || isFirst : takesCost && round(held + change, 4) > 0
    if (isAveraged && move.row > said.since)
      cost = round(averageCost(round(held, 4), cost, change, unitCost), COST_DECIMALS)
    if (change > 0) issues.arrive(change, cost)
    if (change > 0 && move.isUnsold) savedOnFound += change * (cost - unitCost)
    held += change
  }
  const [earlier, later] = [true, false].map((isSaid) =>
    moves.filter(({ row }) => row <= said.since === isSaid),
  ) as [CostedMove[], CostedMove[]]
  for (const move of [...earlier, ...later]) {
    if (before && move.document === before) return { cost: move.row > said.since ? cost : 0, mispriced: [] }
    follow(move)
  }
  const decimals = bookDecimals(companyId)
  return {
    cost,
    mispriced: issues.mispriced(productId, cost, (amount) => round(amount, decimals)),
    savedOnUnsold: said.since > 0 ? undefined : issues.savedOnUnsold(cost) + savedOnFound,
  }
}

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
    ...[productId, yearId, day, day, moveId],
  )?.cost
}

interface SaidCost {
  cost: number
  /** The row of the latest move by then. */
  since: number
  held?: number
}

/** What there was of a product, and what it had cost, before the moves that are asked for. */
export type KnownGoods = Required<SaidCost>

/** What somebody has said last that a product costs. */
const saidCost = (yearId: string | undefined, productId: string): SaidCost =>
  db.get<{ cost: number; since: number }>(
    `SELECT said_cost AS cost, said_since AS since FROM product_costs
     WHERE product_id = ? AND fiscal_year_id = ? AND said_since IS NOT NULL`,
    ...[productId, yearId],
  ) ?? { cost: 0, since: 0 }

/** The moves of a product in their order. They come by an index that has them nearly so. */
function movesOf(
  companyId: string,
  yearId: string | undefined,
  productId: string,
  since: number,
): StoredMove[] {
  const moves = db.all<StoredMove>(
    `SELECT id, ${MOVE_DATE('sm')} AS day, ${ROW_OF_DAY('sm')} AS place, rowid AS row, reference_type AS kind,
       reference_id AS document, stock_change AS change, unit_cost AS unitCost, undoes, is_cost_said AS isSaid
     FROM stock_moves sm ${since > 0 ? 'NOT INDEXED' : ''}
     WHERE rowid > ? AND company_id = ? AND product_id = ? AND fiscal_year_id IS ? AND type <> 'TRANSFER'`,
    ...[since, companyId, productId, yearId ?? null],
  )
  moves.sort((one, other) => {
    if (one.day !== other.day) return one.day < other.day ? -1 : 1
    return one.place - other.place || one.row - other.row
  })
  return asCorrected(moves)
}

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

const BRINGS_COST = /^(PURCHASE_INVOICE|OPENING)$/
const TAKES_COST = 'FINISHED_GOODS_REVERSAL'

/** Says of each move what its document makes of its goods. */
function costed(companyId: string, moves: readonly StoredMove[]): CostedMove[] {
  const named = (kind: string) => {
    const ids = moves.flatMap((move) => (move.document && move.kind.startsWith(kind) ? move.document : []))
    return inList('document.id', [...new Set(ids)])
  }
  const [vouchers, returns] = [named('WAREHOUSE_DOCUMENT'), named('PURCHASE_RETURN')]
  const documents = db.all<{ id: string; type: string; undone: string | null }>(
    `SELECT document.id, document.doc_type AS type, undone.id AS undone FROM warehouse_documents document
       LEFT JOIN warehouse_documents undone ON undone.reversal_document_id = document.id WHERE ${vouchers.sql}
     UNION ALL SELECT id, '', original_invoice_id FROM purchase_returns document WHERE ${returns.sql}
     UNION ALL SELECT id, 'GIVEN_UP', NULL FROM production_orders WHERE company_id = ? AND status = 'CANCELLED'`,
    ...[...vouchers.params, ...returns.params, companyId],
  )
  const byId = new Map<string | null, (typeof documents)[number]>(documents.map((one) => [one.id, one]))
  return moves.map((move) => {
    const { id, day, row, kind, document, change } = move
    const unitCost = move.unitCost ?? 0
    const known = byId.get(document)
    const takesCost = kind === TAKES_COST
    const common = { id, day, row, change, unitCost, takesCost }
    if (takesCost || kind.startsWith('PRODUCTION'))
      return { ...common, bringsCost: true, isUnsold: false, ...ofOrder(move, Boolean(known)) }
    const bringsCost = known ? BRINGING_COST.includes(known.type) : BRINGS_COST.test(kind)
    const undone = known?.undone ?? (kind.endsWith('_CANCEL') ? document : null)
    const isUnsold = !bringsCost && /^(WAREHOUSE_DOCUMENT|MANUAL)/.test(kind)
    return { ...common, bringsCost, document, undone, takenBy: null, isUnsold }
  })
}

/** An order moves goods many times, and each move is taken back by itself; but with an order that is given up all that it had taken. */
function ofOrder(
  { id, kind, document, change, undoes, isSaid }: StoredMove,
  isGivenUp: boolean,
): Pick<CostedMove, 'document' | 'undone' | 'takenBy'> {
  const isIssue = kind === 'PRODUCTION_ORDER' && change < 0
  const isMaterial = isIssue || ['PRODUCTION_RETURN', 'PRODUCTION_REVERSAL'].includes(kind)
  if (isGivenUp && isMaterial) return { document, undone: isIssue ? null : document, takenBy: null }
  return { document: id, undone: undoes, takenBy: isIssue && !isSaid ? document : null }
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
