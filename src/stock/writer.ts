import { randomUUID } from 'node:crypto'
import { sum } from '../../core/aggregates.ts'
import { isExact, round } from '../../core/numbers.ts'
import { existingUserId } from '../company/users.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import { resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { assertInYear } from '../ledger/fiscal/missingYear.ts'
import { addSavedWithoutSale, copyCostToYear } from './cost.ts'
import { bookChangeBeforeCount } from './countedGoods.ts'
import { addMoveToDays, type Count, heldOn, positionOfReversal, undoneQuantityAfter } from './days.ts'
import { isManualMove } from './documentKinds.ts'
import { stockInYear } from './reading.ts'
import './otherDecimals.ts'
import './settlement.ts'
import './reassignedMoves.ts'
import {
  causeOf,
  expectUnbookedDifference,
  recordContext,
  rememberStockBefore,
} from './transactionChanges.ts'

/*
 * The only module that writes stock moves. `writeStockMove` also updates everything derived from them: daily balances,
 * stored totals, later counts, and what `settlement.ts` needs to book the value.
 */

export type MoveType = 'IN' | 'OUT' | 'TRANSFER' | 'ADJUSTMENT'

/** Quantity and cost are per base unit of the product. */
export interface NewStockMove {
  productId: string
  type: MoveType
  /** For a count, the quantity found; for other adjustments, the difference. */
  quantity: number
  isCount?: boolean
  unitCost: number
  /** For a transfer, the source. Null only if the company has no warehouses. */
  warehouseId: string | null | undefined
  destinationWarehouseId?: string | null
  /** The business date, `YYYY-MM-DD`. */
  date: string
  /** Defaults to the fiscal year of `date`. */
  fiscalYearId?: string | null
  referenceType: string
  referenceId?: string | null
  notes?: string | null
  lotId?: string | null
  /** For a correction: the id of the earlier move whose position within the day the new one takes. */
  inPlaceOf?: string | null
  /** The move that this one reverses. Counts that covered that move keep their result. */
  undoes?: string | null
  /** The reversed move was no mistake: its goods were away until now, and counts in between did not find them. */
  wasAway?: boolean
  /** A user has entered the cost, so later cost changes don't reprice the move. */
  isCostSaid?: boolean
  /** For goods that a correction issues again: the move by which they first left. */
  firstIssueId?: string | null
  /** Defaults to the next "SM-" number. */
  number?: string
  /** In UTC. Defaults to the current time. */
  createdAt?: string
}

export interface WrittenStockMove {
  id: string
  moveNumber: string
  /** The product's total in all warehouses. */
  newStock: number
}

/**
 * Writes a stock move and updates the balances of its product. Callers check quantities, periods and rights beforehand,
 * and call this in the transaction of the document.
 */
export function writeStockMove(ctx: Ctx, asked: NewStockMove): WrittenStockMove {
  const { companyId, user } = ctx
  assertExact(asked.quantity, asked.unitCost)
  assertInYear(companyId, asked.date)
  return db.transaction(() => {
    const position = !asked.wasAway && positionOfReversal(companyId, asked.undoes, asked.date)
    const move = { ...asked, ...position }
    const { date, type } = move
    const yearId = move.fiscalYearId ?? resolveFiscalYearIdForDate(companyId, date)
    const stockBefore = rememberStockBefore({ ...causeOf(ctx, date), yearId }, move.productId)
    if (yearId && !stockBefore.hasOwnCost) copyCostToYear(yearId, move.productId)
    const undone = move.isCount
      ? undoneQuantityAfter(companyId, move.productId, move.warehouseId ?? null, date)
      : 0
    const changes = changesOf(companyId, move, undone)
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
      undone_later: undone || null,
      // A transfer changes two warehouses, and each may have counts of its own.
      in_place_of: type === 'TRANSFER' ? null : (move.inPlaceOf ?? null),
      out_since: move.firstIssueId,
      undoes: move.undoes,
      was_away: move.wasAway,
      replaces: replacedMoveOf(move),
      is_cost_said: move.isCostSaid ?? false,
      created_by: existingUserId(user.id),
      created_at: move.createdAt,
      move_date: date,
      fiscal_year_id: yearId ?? null,
    }
    insertRow('stock_moves', row)
    if (move.undoes) reversedMoves().set(reversalKey(move), move.undoes)
    const written = changes.map((change) => {
      const common = { companyId, productId: move.productId, yearId: row.fiscal_year_id, day: date }
      const { id: moveId, in_place_of: inPlaceOf } = row
      const count = addMoveToDays({ ...common, ...change, unitCost: move.unitCost, moveId, inPlaceOf })
      return { ...change, count }
    })
    for (const { count, ...change } of written)
      if (count) {
        bookChangeBeforeCount(ctx, move, change, count)
        addSavedWithoutSale(
          yearId,
          move.productId,
          change.change * ((count.unit_cost ?? 0) - stockBefore.cost),
        )
      } else if (isManualMove(move.referenceType)) {
        // Read the cost again, because a bill of materials may have changed it since the start of the transaction.
        const { cost } = stockInYear(companyId, yearId, move.productId)
        expectUnbookedDifference(ctx, date, change.warehouseId, change.change * cost)
      }
    updateStoredTotals(companyId, move.productId, written)
    recordContext(ctx)
    return {
      id: row.id,
      moveNumber: row.move_number,
      // A getter, because few callers need the query.
      get newStock() {
        return totalInStock(move.productId)
      },
    }
  })
}

const REVERSED_KEY = {}

/** The moves that the transaction has reversed, by `reversalKey`. */
const reversedMoves = () =>
  db.perTransaction(
    REVERSED_KEY,
    () => new Map<string, string>(),
    () => {},
  )

const reversalKey = ({ productId, warehouseId, date }: NewStockMove): string =>
  `${productId} ${warehouseId} ${date}`

/**
 * The id of the wrong move that a new one replaces: a correction has reversed it on the same day and in the same
 * transaction.
 */
const replacedMoveOf = (move: NewStockMove): string | undefined =>
  move.undoes ? undefined : reversedMoves().get(reversalKey(move))

/** The change of a product's quantity in one warehouse. */
export interface StockChange {
  warehouseId: string | null
  change: number
}

/**
 * The changes that a move makes: first in its own warehouse, then in the destination of a transfer. For a count,
 * `undone` is what documents undone on later days have changed in the stock of its day.
 */
function changesOf(companyId: string, move: NewStockMove, undone: number): [StockChange, ...StockChange[]] {
  const { productId, type, quantity, date, isCount } = move
  const warehouseId = move.warehouseId ?? null
  const destination = move.destinationWarehouseId ?? null
  switch (type) {
    case 'ADJUSTMENT': {
      const held = isCount ? heldOn(companyId, productId, warehouseId, date) : 0
      return [{ warehouseId, change: round(quantity - held - undone, 4) }]
    }
    case 'TRANSFER':
      return [
        { warehouseId, change: -quantity },
        { warehouseId: destination, change: quantity },
      ]
    default:
      return [{ warehouseId, change: type === 'IN' ? quantity : -quantity }]
  }
}

/** Deactivates the counts of a reversed document, so that moves dated before them no longer change their result. */
export const deactivateCounts = (companyId: string, documentId: string): unknown =>
  db.run(
    'UPDATE stock_moves SET found = NULL WHERE company_id = ? AND reference_id = ?',
    companyId,
    documentId,
  )

/** Refuses numbers too large to be stored exactly, such as a barcode scanned into the quantity field. */
export function assertExact(quantity: number, unitCost: number): void {
  if (isExact(quantity, 4) && isExact(quantity * unitCost)) return
  throw new Refusal('الكمية أو قيمتها أكبر من أن يحفظها المخزون بدقة. يرجى مراجعة الكمية والتكلفة.')
}

/** Updates the stored totals over all fiscal years. */
function updateStoredTotals(
  companyId: string,
  productId: string,
  changes: readonly (StockChange & { count: Count | undefined })[],
): void {
  // A change dated before a later count leaves the current stock as it is.
  const lasting = changes.filter(({ count }) => !count)
  for (const { warehouseId, change } of lasting)
    if (warehouseId) updateWarehouseTotal(companyId, productId, warehouseId, change)
  db.run(
    `UPDATE products SET stock_quantity = COALESCE(stock_quantity, 0) + ?, updated_at = datetime('now')
     WHERE id = ?`,
    sum(lasting, 'change', 4),
    productId,
  )
}

const totalInStock = (productId: string): number =>
  db.get<{ held: number }>('SELECT stock_quantity AS held FROM products WHERE id = ?', productId)?.held ?? 0

function updateWarehouseTotal(
  companyId: string,
  productId: string,
  warehouseId: string,
  change: number,
): void {
  db.run(
    `INSERT INTO warehouse_stock (id, company_id, warehouse_id, product_id, quantity) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (company_id, warehouse_id, product_id)
     DO UPDATE SET quantity = quantity + excluded.quantity, updated_at = datetime('now')`,
    randomUUID(),
    companyId,
    warehouseId,
    productId,
    change,
  )
}

/** The next free "SM-" number. Transfers are counted too. */
function nextMoveNumber(companyId: string): string {
  const isTaken = 'SELECT 1 FROM stock_moves WHERE company_id = ? AND move_number = ?'
  let count = nextMoveCount(companyId)
  let number: string
  do number = `SM-${String(count++).padStart(5, '0')}`
  while (db.get(isTaken, companyId, number))
  return number
}

/**
 * The sequence number of the next move in the company. It is derived from the latest move's number, because counting
 * all moves gets slower with each one.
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
