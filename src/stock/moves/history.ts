/** Reads stock moves in their order, in small batches if there are many. */
import { positiveOrZero } from '../../../core/numbers.ts'
import { formatReferenceType } from '../../../core/referenceTypes.ts'
import { db } from '../../db/connections.ts'
import { LongList } from '../../db/longList.ts'
import { and, inList, type SqlClause } from '../../db/sql.ts'
import { businessDate } from '../../http/dates.ts'
import {
  buildStockMoveFyClause,
  type FiscalYear,
  getEffectiveFiscalYear,
  MOVE_DATE,
} from '../../ledger/fiscal/context.ts'
import { MOVE_POSITION, type StockMove } from '../reading.ts'
import { COST_IN_YEAR } from '../yearCosts.ts'

export interface MoveRow extends StockMove {
  id: string
  company_id: string
  move_number: string | null
  unit_cost: number | null
  reference_type: string | null
  reference_id: string | null
  notes: string | null
  created_by: string | null
  created_at: string
  move_date: string | null
  fiscal_year_id: string | null
}

export interface ListedMove extends MoveRow {
  product_name: string
  product_sku: string | null
  warehouse_name: string | null
}

/** A move with the names and numbers of everything that it refers to. */
export interface MoveWithNames extends ListedMove {
  /** The business date. */
  day: string
  unit: string | null
  /** The product's cost in the fiscal year of the move. */
  cost_price: number
  destination_warehouse_name: string | null
  /** Only for moves of a warehouse document. */
  document_type: string | null
  document_number: string | null
  /** The customer or supplier of the invoice. */
  party_name: string | null
  creator_name: string | null
}

/** Joins for the documents whose number is shown next to a move. */
const NUMBERED = {
  sale: `LEFT JOIN sales_invoices sale ON sm.reference_type = 'SALES_INVOICE'
    AND sale.id = sm.reference_id AND sale.company_id = sm.company_id`,
  purchase: `LEFT JOIN purchase_invoices purchase ON sm.reference_type = 'PURCHASE_INVOICE'
    AND purchase.id = sm.reference_id AND purchase.company_id = sm.company_id`,
  document: `LEFT JOIN warehouse_documents document ON sm.reference_type = 'WAREHOUSE_DOCUMENT'
    AND document.id = sm.reference_id AND document.company_id = sm.company_id`,
  production: `LEFT JOIN production_orders production
    ON sm.reference_type IN ('PRODUCTION_ORDER', 'PRODUCTION', 'MANUFACTURING')
    AND production.id = sm.reference_id AND production.company_id = sm.company_id`,
}

/** The moves `sm` that meet all conditions, in their order. */
export function moveHistory(companyId: string, ...conditions: (SqlClause | undefined)[]): MoveWithNames[] {
  const { sql, params } = and({ sql: 'sm.company_id = ?', params: [companyId] }, ...conditions)
  return db.all<MoveWithNames>(
    `SELECT sm.*, ${MOVE_DATE('sm')} AS day,
       product.name AS product_name, product.sku AS product_sku, product.unit,
       ${COST_IN_YEAR('product', 'sm.fiscal_year_id')} AS cost_price,
       source.name AS warehouse_name, destination.name AS destination_warehouse_name,
       document.doc_type AS document_type,
       COALESCE(sale.invoice_number, purchase.invoice_number, document.document_number,
         production.order_number) AS document_number,
       COALESCE(customer.name, supplier.name) AS party_name,
       COALESCE(NULLIF(creator.name, ''), creator.username) AS creator_name
     FROM stock_moves sm
     JOIN products product ON product.id = sm.product_id
     LEFT JOIN warehouses source ON source.id = sm.warehouse_id
     LEFT JOIN warehouses destination ON destination.id = sm.destination_warehouse_id
     LEFT JOIN users creator ON creator.id = sm.created_by
     ${Object.values(NUMBERED).join('\n')}
     LEFT JOIN customers customer ON customer.id = sale.customer_id
     LEFT JOIN suppliers supplier ON supplier.id = purchase.supplier_id
     WHERE ${sql} ORDER BY ${MOVE_POSITION('sm')}`,
    ...params,
  )
}

/** Identifies the position of a move in the order of all moves. */
export interface MovePosition {
  day: string
  row: number
}

const POSITIONS_PER_QUERY = 3000
const MOVES_PER_BATCH = 300

/**
 * Yields the same moves as `moveHistory`, but reads them in small batches, so that memory use does not grow with their
 * number.
 */
export function* movesInOrder(
  companyId: string,
  ...conditions: (SqlClause | undefined)[]
): Generator<MoveWithNames> {
  for (const positions of positionsInOrder(companyId, undefined, ...conditions))
    yield* moveHistory(companyId, movesAt(positions))
}

/**
 * Yields the positions of moves in small batches, starting after a given move or at the first. The index sorts moves by
 * day, so the database only has to sort within one day.
 */
export function* positionsInOrder(
  companyId: string,
  after: MovePosition | undefined,
  ...conditions: (SqlClause | undefined)[]
): Generator<MovePosition[]> {
  const day = MOVE_DATE('sm')
  let found: MovePosition[] = []
  do {
    const last = found.at(-1) ?? after
    const { sql, params } = and(
      { sql: 'sm.company_id = ?', params: [companyId] },
      last && {
        sql: `${day} >= ? AND (${MOVE_POSITION('sm')}) >
          (SELECT ${MOVE_POSITION('last')} FROM stock_moves last WHERE last.rowid = ?)`,
        params: [last.day, last.row],
      },
      ...conditions,
    )
    found = db.all<MovePosition>(
      `SELECT ${day} AS day, sm.rowid AS row FROM stock_moves sm
       WHERE ${sql} ORDER BY ${MOVE_POSITION('sm')} LIMIT ${POSITIONS_PER_QUERY}`,
      ...params,
    )
    for (let i = 0; i < found.length; i += MOVES_PER_BATCH) yield found.slice(i, i + MOVES_PER_BATCH)
  } while (found.length === POSITIONS_PER_QUERY)
}

/** The condition for the moves at some positions. */
export const movesAt = (positions: readonly MovePosition[]): SqlClause =>
  inList(
    'sm.rowid',
    positions.map(({ row }) => row),
  )

/** A move with the fields that totals need. The other fields may be missing. */
export type SummedMove = StockMove &
  Pick<MoveWithNames, 'day' | 'unit_cost' | 'cost_price'> &
  Partial<MoveWithNames>

const MOVES_PER_QUERY = 2000

/**
 * The moves since a day, for callers that only add them up. It reads no names and sorts the moves of one day by row,
 * not by `MOVE_POSITION`, so that an index returns them in order.
 */
export function* movesToSum(
  companyId: string,
  since: string,
  ...conditions: (SqlClause | undefined)[]
): Generator<SummedMove & MovePosition> {
  const day = MOVE_DATE('sm')
  const { sql, params } = and({ sql: 'sm.company_id = ?', params: [companyId] }, ...conditions)
  let last: MovePosition | undefined = { day: since, row: 0 }
  while (last) {
    const found: (SummedMove & MovePosition)[] = db.all(
      `SELECT sm.product_id, sm.warehouse_id, sm.destination_warehouse_id, sm.type, sm.quantity, sm.stock_change,
         sm.unit_cost, sm.reference_type, sm.notes, ${day} AS day, sm.rowid AS row,
         IIF(sm.unit_cost, 0, ${COST_IN_YEAR('product', 'sm.fiscal_year_id')}) AS cost_price
       FROM stock_moves sm JOIN products product ON product.id = sm.product_id
       WHERE ${sql} AND ${day} >= ? AND (${day}, sm.rowid) > (?, ?) ORDER BY ${day}, sm.rowid LIMIT ${MOVES_PER_QUERY}`,
      ...params,
      last.day,
      last.day,
      last.row,
    )
    yield* found
    last = found[MOVES_PER_QUERY - 1]
  }
}

/** The condition for moves up to and including a day. */
export const movesUntil = (day: string | undefined): SqlClause | undefined =>
  day ? { sql: `${MOVE_DATE('sm')} <= ?`, params: [day] } : undefined

/** The condition for moves on or after a day. */
export const movesSince = (day: string | undefined): SqlClause | undefined =>
  day ? { sql: `${MOVE_DATE('sm')} >= ?`, params: [day] } : undefined

/** The warehouse of a move as text, or both warehouses of a transfer. */
export function warehouseText(move: MoveWithNames): string {
  const source = move.warehouse_name || 'المستودع الرئيسي'
  return move.type === 'TRANSFER' ? `${source} ➔ ${move.destination_warehouse_name ?? ''}` : source
}

/** The kind and number of a move's document. `kind` is the caller's label for it. */
export function referenceText(move: MoveWithNames, kind: string | undefined): string {
  const { reference_type, move_number, document_number } = move
  const number = reference_type === 'TRANSFER' ? move_number : document_number
  if (kind) return number ? `${kind} (${number})` : kind
  // Pages have their own label for manual moves.
  if (reference_type === 'MANUAL') return reference_type
  return reference_type ? formatReferenceType(reference_type) : 'يدوي'
}

/** Selects a range of days, or a page of rows. By default, all moves are returned. */
export interface MovePage {
  startDate?: string
  endDate?: string
  limit?: string
  offset?: string
}

/** The moves of the viewed fiscal year, the latest first. */
export function moveList(companyId: string, asked: MovePage = {}): LongList<ListedMove> {
  const year = getEffectiveFiscalYear(companyId)
  const limit = Math.floor(positiveOrZero(asked.limit))
  const offset = Math.floor(positiveOrZero(asked.offset))
  return new LongList({
    table: 'stock_moves sm',
    by: MOVE_DATE('sm'),
    scope: and(
      { sql: 'sm.company_id = ?', params: [companyId] },
      buildStockMoveFyClause(year),
      movesSince(businessDate(asked.startDate)),
      movesUntil(businessDate(asked.endDate)),
    ),
    span: year && daysOf(year),
    page: limit || offset ? { limit: limit || undefined, offset } : undefined,
    read: (where, page) =>
      db.all<ListedMove>(
        `SELECT sm.*, product.name AS product_name, product.sku AS product_sku, warehouse.name AS warehouse_name
         FROM stock_moves sm
         JOIN products product ON product.id = sm.product_id
         LEFT JOIN warehouses warehouse ON warehouse.id = sm.warehouse_id
         WHERE ${where.sql} ORDER BY ${MOVE_DATE('sm')} DESC, sm.rowid DESC ${page.sql}`,
        ...where.params,
        ...page.params,
      ),
  })
}

/**
 * The range of dates that moves of a fiscal year have. It can exceed the year, because a move may be assigned to a year
 * in which its date does not lie. Undefined if some moves have no date.
 */
function daysOf({ id, company_id, start_date, end_date }: FiscalYear): readonly [string, string] | undefined {
  const stamped = 'FROM stock_moves WHERE company_id = ? AND fiscal_year_id = ?'
  const days = db.get<{ first: string | null; last: string | null }>(
    `SELECT (SELECT MIN(move_date) ${stamped}) AS first, (SELECT MAX(move_date) ${stamped}) AS last
     WHERE NOT EXISTS (SELECT 1 FROM stock_moves WHERE COALESCE(move_date, '') = '')`,
    company_id,
    id,
    company_id,
    id,
  )
  if (!days) return undefined
  const { first, last } = days
  return [first && first < start_date ? first : start_date, last && last > end_date ? last : end_date]
}

export const getStockMoves = (...asked: Parameters<typeof moveList>): ListedMove[] => moveList(...asked).all()
