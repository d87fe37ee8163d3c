import { randomUUID } from 'node:crypto'
import { sum } from '../../core/aggregates.ts'
import { isExact, round } from '../../core/numbers.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import { resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { assertInYear } from '../ledger/fiscal/missingYear.ts'
import { addSavedOnUnsold, keepCost, noteMover } from './cost.ts'
import { bookCountedGoods, expectUnbooked } from './countedGoods.ts'
import { type Count, enterIntoDays, heldOn, placeOfUndoing } from './days.ts'
import './documentKinds.ts'
import { shelfInYear } from './reading.ts'
import './takeover.ts'
import { causeOf, watchGoods } from './settlement.ts'

export type MoveType = 'IN' | 'OUT' | 'TRANSFER' | 'ADJUSTMENT'

/** A change of stock as it is recorded. Quantity and cost are those of the product's base unit. */
export interface NewStockMove {
  productId: string
  type: MoveType
  /** Of a count, what its warehouse holds; any other adjustment is added to that. */
  quantity: number
  isCount?: boolean
  unitCost: number
  /** Of a transfer the source. Only a company without warehouses moves stock that lies in none. */
  warehouseId: string | null | undefined
  destinationWarehouseId?: string | null
  /** The business date, `YYYY-MM-DD`. */
  date: string
  /** That of the date, unless it is known already. */
  fiscalYearId?: string | null
  referenceType: string
  referenceId?: string | null
  notes?: string | null
  /** The lot that the goods belong to, as far as it is known. */
  lotId?: string | null
  /** The move in whose place of the day it stands, where it puts right what that one's document has said. */
  inPlaceOf?: string | null
  /** The move that it takes back. What a count had known of that one stays as it was found. */
  undoes?: string | null
  /** Whether somebody has said what the goods cost, so that no other day's price changes it. */
  isCostSaid?: boolean
  /** The move by which its goods had left first, where a correction has let them leave anew. */
  outSince?: string | null
  /** The next "SM-" number, unless it is given. */
  number?: string
  /** The present moment in UTC, unless it is given. */
  createdAt?: string
}

export interface WrittenStockMove {
  id: string
  moveNumber: string
  /** What the company holds of the product now, in all warehouses together. */
  newStock: number
}

/**
 * The only way into the stock: writes a move and brings along what is kept of its product. It hardly checks
 * anything and belongs into the transaction of what it records.
 */
export function writeStockMove(ctx: Ctx, asked: NewStockMove): WrittenStockMove {
  const { companyId, user } = ctx
  assertExact(asked.quantity, asked.unitCost)
  assertInYear(companyId, asked.date)
  return db.transaction(() => {
    const move = { ...asked, ...placeOfUndoing(companyId, asked.undoes, asked.date) }
    const { date, type } = move
    const yearId = move.fiscalYearId ?? resolveFiscalYearIdForDate(companyId, date)
    const shelf = watchGoods({ ...causeOf(ctx, date), yearId }, move.productId)
    if (yearId && !shelf.isKept) keepCost(yearId, move.productId)
    const changes = changesOf(companyId, move)
    const row = {
      id: newRowId('sm_', 'stock_moves'),
      company_id: companyId,
      move_number: move.number ?? nextMoveNumber(companyId),
      product_id: move.productId,
      warehouse_id: move.warehouseId ?? null,
      destination_warehouse_id: move.destinationWarehouseId ?? null,
      type,
      quantity: move.quantity,
      unit_cost: move.unitCost,
      reference_type: move.referenceType,
      reference_id: move.referenceId,
      notes: move.notes ?? '',
      lot_id: move.lotId,
      stock_change: changes[0].change,
      found: move.isCount ? changes[0].change : null,
      // A transfer stands in two places, of which either may have been counted.
      in_place_of: type === 'TRANSFER' ? null : (move.inPlaceOf ?? null),
      out_since: move.outSince,
      undoes: move.undoes,
      is_cost_said: move.isCostSaid ?? false,
      created_by: knownUser(user.id),
      created_at: move.createdAt,
      move_date: date,
      fiscal_year_id: yearId ?? null,
    }
    insertRow('stock_moves', row)
    const known = changes.map((change) => {
      const place = { companyId, productId: move.productId, yearId: row.fiscal_year_id, day: date }
      const { id: moveId, in_place_of: inPlaceOf } = row
      const count = enterIntoDays({ ...place, ...change, unitCost: move.unitCost, moveId, inPlaceOf })
      return { ...change, count }
    })
    for (const { count, ...change } of known)
      if (count) {
        bookCountedGoods(ctx, move, change, count)
        addSavedOnUnsold(yearId, move.productId, change.change * ((count.unit_cost ?? 0) - shelf.cost))
      } else if (isByHand(move.referenceType)) {
        // Not that of `shelf`: a bill may have given the product another one in the same transaction.
        const { cost } = shelfInYear(companyId, yearId, move.productId)
        expectUnbooked(ctx, date, change.place, change.change * cost)
      }
    keep(companyId, move.productId, known)
    noteMover(ctx)
    return {
      id: row.id,
      moveNumber: row.move_number,
      // Hardly anybody asks.
      get newStock() {
        return heldOf(move.productId)
      },
    }
  })
}

/** How much more there is of a product in one place. */
export interface StockChange {
  place: string | null
  change: number
}

/** What a move changes: first the warehouse that it names, and then the destination of a transfer. */
function changesOf(companyId: string, move: NewStockMove): [StockChange, ...StockChange[]] {
  const { productId, type, quantity, date, isCount } = move
  const [place, destination] = [move.warehouseId ?? null, move.destinationWarehouseId ?? null]
  switch (type) {
    case 'ADJUSTMENT': {
      const held = isCount ? heldOn(companyId, productId, place, date) : 0
      return [{ place, change: round(quantity - held, 4) }]
    }
    case 'TRANSFER':
      return [
        { place, change: -quantity },
        { place: destination, change: quantity },
      ]
    default:
      return [{ place, change: type === 'IN' ? quantity : -quantity }]
  }
}

/** Lets the counts of a document say nothing more of what is dated before them: it has been taken back. */
export const endCounts = (companyId: string, documentId: string): unknown =>
  db.run(
    'UPDATE stock_moves SET found = NULL WHERE company_id = ? AND reference_id = ?',
    companyId,
    documentId,
  )

/** A barcode that is scanned into the field of a quantity would spoil all that is reckoned from it. */
export function assertExact(quantity: number, unitCost: number): void {
  if (isExact(quantity, 4) && isExact(quantity * unitCost)) return
  throw new Refusal('الكمية أو قيمتها أكبر من أن يحفظها المخزون بدقة. يرجى مراجعة الكمية والتكلفة.')
}

/** What has been entered by hand never stood in the ledger. */
export const isByHand = (referenceType: string): boolean => referenceType === 'MANUAL'

/** Brings what is kept over the years along. */
function keep(
  companyId: string,
  productId: string,
  changes: readonly (StockChange & { count: Count | undefined })[],
): void {
  // What a count has known already has changed nothing of what there is.
  const lasting = changes.filter(({ count }) => !count)
  for (const { place, change } of lasting) if (place) keepInWarehouse(companyId, productId, place, change)
  db.run(
    `UPDATE products SET stock_quantity = COALESCE(stock_quantity, 0) + ?, updated_at = datetime('now')
     WHERE id = ?`,
    sum(lasting, 'change', 4),
    productId,
  )
}

const heldOf = (productId: string): number =>
  db.get<{ held: number }>('SELECT stock_quantity AS held FROM products WHERE id = ?', productId)?.held ?? 0

function keepInWarehouse(companyId: string, productId: string, place: string, change: number): void {
  db.run(
    `INSERT INTO warehouse_stock (id, company_id, warehouse_id, product_id, quantity) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (company_id, warehouse_id, product_id)
     DO UPDATE SET quantity = quantity + excluded.quantity, updated_at = datetime('now')`,
    randomUUID(),
    companyId,
    place,
    productId,
    change,
  )
}

/** Moves are numbered as they are counted, transfers among them; a number that is in use is passed over. */
function nextMoveNumber(companyId: string): string {
  const isTaken = 'SELECT 1 FROM stock_moves WHERE company_id = ? AND move_number = ?'
  let count = nextMoveCount(companyId)
  let number: string
  do number = `SM-${String(count++).padStart(5, '0')}`
  while (db.get(isTaken, companyId, number))
  return number
}

/**
 * The place that the next move takes among all moves of the company. The number of the latest tells it: counting them
 * would take longer with every move.
 */
export function nextMoveCount(companyId: string): number {
  const latest = db.get<{ move_number: string | null }>(
    'SELECT move_number FROM stock_moves WHERE +company_id = ? ORDER BY rowid DESC LIMIT 1',
    companyId,
  )
  const [, count, line = 1] = /^(?:SM|TR)-(\d+)(?:-(\d+))?$/.exec(latest?.move_number ?? '') ?? []
  return count ? Number(count) + Number(line) : countMoves(companyId) + 1
}

const countMoves = (companyId: string): number =>
  db.get<{ moves: number }>('SELECT COUNT(*) AS moves FROM stock_moves WHERE company_id = ?', companyId)
    ?.moves ?? 0

/** Users of the platform may be unknown to the company's file. */
export function knownUser(id: string | null | undefined): string | undefined {
  return db.steadily(`user ${id}`, () => db.get<{ id: string }>('SELECT id FROM users WHERE id = ?', id))?.id
}
