import { randomUUID } from 'node:crypto'
import { isExact } from '../../core/numbers.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { Refusal } from '../http/refusal.ts'
import { resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { assertInYear } from '../ledger/fiscal/missingYear.ts'
import { keepCost, refillAtCost } from './cost.ts'
import { bookCountedGoods } from './countedGoods.ts'
import { countBehind, enterIntoDays, type StockChange, type WrittenMove } from './days.ts'
import './documentKinds.ts'
import './takeover.ts'
import { SETS_STOCK } from './reading.ts'
import { watchGoods } from './settlement.ts'

export type MoveType = 'IN' | 'OUT' | 'TRANSFER' | 'ADJUSTMENT'

/** A change of stock as it is recorded. Quantity and cost are those of the product's base unit. */
export interface NewStockMove {
  companyId: string
  productId: string
  /** An adjustment sets its warehouse to the quantity; that of any document but a count and a negative one are added. */
  type: MoveType
  quantity: number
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
  /** The move by which its goods had left first, where a correction has let them leave anew. */
  outSince?: string | null
  /** The id of the user who records it. */
  createdBy?: string | null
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
export function writeStockMove(move: NewStockMove): WrittenStockMove {
  const { companyId, date, type } = move
  assertExact(move.quantity, move.unitCost)
  assertInYear(companyId, date)
  return db.transaction(() => {
    const yearId = move.fiscalYearId ?? resolveFiscalYearIdForDate(companyId, date)
    const shelf = watchGoods({ companyId, day: date, yearId, userId: move.createdBy }, move.productId)
    if (yearId && !shelf.isKept) keepCost(yearId, move.productId)
    if (type === 'IN') refillAtCost({ companyId, clientLocalDate: date }, { ...move, yearId }, move.unitCost)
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
      in_place_of: isOrdered(move) ? (move.inPlaceOf ?? null) : null,
      out_since: move.outSince,
      created_by: knownUser(move.createdBy),
      created_at: move.createdAt,
      move_date: date,
      fiscal_year_id: yearId ?? null,
    }
    insertRow('stock_moves', row)
    const written = { ...row, sets_stock: setsStock(row.id) }
    const places = type === 'TRANSFER' ? [row.warehouse_id, row.destination_warehouse_id] : [row.warehouse_id]
    const changes = places.map((place) => enterIntoDays(written, place))
    const change = changes[0]?.change ?? 0
    db.run('UPDATE stock_moves SET stock_change = ?, found = ? WHERE id = ?', change, change, row.id)
    if (isBooked(row.reference_type))
      for (const { place, change, count } of changes)
        if (count) bookCountedGoods({ ...move, createdBy: row.created_by }, { place, change, count })
    return { id: row.id, moveNumber: row.move_number, newStock: keep(row, changes) }
  })
}

/** A barcode that is scanned into the field of a quantity would spoil all that is reckoned from it. */
export function assertExact(quantity: number, unitCost: number): void {
  if (isExact(quantity, 4) && isExact(quantity * unitCost)) return
  throw new Refusal('الكمية أو قيمتها أكبر من أن يحفظها المخزون بدقة. يرجى مراجعة الكمية والتكلفة.')
}

/** Where a move stands in its day makes a difference only to a count. */
const isOrdered = ({ companyId, productId, warehouseId = null, date, inPlaceOf }: NewStockMove): boolean =>
  countBehind(companyId, { productId, warehouseId }, date, inPlaceOf)?.move_date === date

/** What has been entered by hand never stood in the ledger. */
const isBooked = (referenceType: string): boolean => referenceType !== 'MANUAL'

const setsStock = (moveId: string): number =>
  db.get<{ sets_stock: number }>(
    `SELECT ${SETS_STOCK('sm')} AS sets_stock FROM stock_moves sm WHERE sm.id = ?`,
    moveId,
  )?.sets_stock ?? 0

type Moved = Pick<WrittenMove, 'company_id' | 'product_id'>

/** Brings what is kept over the years along, and gives what the company holds of the product. */
function keep(move: Moved, changes: readonly StockChange[]): number {
  // What a count has known already has changed nothing of what there is.
  const lasting = changes.filter(({ count }) => !count)
  for (const { place, change } of lasting) if (place) keepInWarehouse(move, place, change)
  const change = lasting.reduce((total, { change }) => total + change, 0)
  const product = db.get<{ stock_quantity: number }>(
    `UPDATE products SET stock_quantity = COALESCE(stock_quantity, 0) + ?, updated_at = datetime('now')
     WHERE id = ? RETURNING stock_quantity`,
    change,
    move.product_id,
  )
  return product?.stock_quantity ?? 0
}

function keepInWarehouse({ company_id, product_id }: Moved, place: string, change: number): void {
  db.run(
    `INSERT INTO warehouse_stock (id, company_id, warehouse_id, product_id, quantity) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (company_id, warehouse_id, product_id)
     DO UPDATE SET quantity = quantity + excluded.quantity, updated_at = datetime('now')`,
    randomUUID(),
    company_id,
    place,
    product_id,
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
  return db.get<{ id: string }>('SELECT id FROM users WHERE id = ?', id)?.id
}
