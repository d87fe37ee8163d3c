import { round } from '../../../core/numbers.ts'
import { matchesProductCategory } from '../../../core/reportMatching.ts'
import { db } from '../../db/connections.ts'
import { LongList } from '../../db/longList.ts'
import { and, equal, inList } from '../../db/sql.ts'
import { MOVE_DATE } from '../../db/stockDays.ts'
import { flatMapInTurns, readAll } from '../../http/turns.ts'
import { HAS_NO_DOCUMENT } from '../../stock/documentKinds.ts'
import { filterValue } from './filters.ts'
import { buildRow, columnsOf, rowIfFound, totals } from './rows.ts'
import type { ReportProduct, ReportRun } from './run.ts'

interface Move {
  id: string
  move_number: string
  type: string
  product_id: string
  warehouse_id: string
  quantity: number
  unit_cost: number
  reference_id: string | null
  notes: string | null
  created_at: string
  move_date: string | null
  order_number: string | null
  warehouse_name: string
  creator_name: string | null
}

interface Moved {
  move: Move
  product: ReportProduct
}

const COLUMNS = columnsOf<Moved>()(
  ['id', null, ({ move }) => move.id],
  ['moveNumber', null, ({ move }) => move.move_number],
  ['type', null, ({ move }) => move.type],
  ['productId', null, ({ move }) => move.product_id],
  ['warehouseId', null, ({ move }) => move.warehouse_id],
  ['moveDate', null, ({ move }) => momentOf(move)],
  ['orderId', null, ({ move }) => move.reference_id],
  ['orderNumber', null, ({ move }) => move.order_number || move.reference_id || '-'],
  ['productName', null, ({ product }) => product.name],
  ['productSku', null, ({ product }) => product.sku],
  ['unit', null, ({ product }) => product.unit],
  ['warehouseName', null, ({ move }) => move.warehouse_name],
  ['quantity', 4, ({ move }) => move.quantity],
  ['unitCost', 4, ({ move }) => move.unit_cost],
  ['totalValue', 'money', ({ move }) => move.quantity * move.unit_cost],
  ['createdByName', null, ({ move }) => move.creator_name || 'مدير الإنتاج'],
  ['notes', null, ({ move }) => move.notes || ''],
)

/** The time of entry, or the business date if that is another day. */
const momentOf = ({ created_at, move_date }: Move): string =>
  move_date && !created_at.startsWith(move_date) ? move_date : created_at

const DAY = MOVE_DATE('move')

/** Issues, receipts, returns and reversals of production orders. */
const OF_ORDERS = inList('move.reference_type', [
  'PRODUCTION_ORDER',
  'PRODUCTION',
  'MANUFACTURING',
  'PRODUCTION_RETURN',
  'PRODUCTION_REVERSAL',
])

/** SQL condition: the notes of a move without a document mention production. */
export const MENTIONS_PRODUCTION = (move: string, ...more: string[]): string => {
  const phrases = ['صرف خامات', 'استلام منتج تام', 'تصنيع', ...more]
  return `(${HAS_NO_DOCUMENT(move)} AND (${phrases.map((words) => `${move}.notes LIKE '%${words}%'`).join(' OR ')}))`
}

/** Stock moves of production, the latest first. */
export async function getManufacturingWarehouseMovements(run: ReportRun) {
  const { category, search } = run.filters
  const rows = await flatMapInTurns(await readAll(productionMoves(run)), (move) => {
    const product = run.product(move.product_id)
    if (!product || !matchesProductCategory(product, category)) return []
    return rowIfFound(buildRow(run, COLUMNS, { move, product }), search, [
      'productName',
      'productSku',
      'warehouseName',
      'orderNumber',
      'notes',
      'moveNumber',
    ])
  })
  const incoming = totals(
    run,
    rows.filter(({ type }) => type === 'IN'),
    ['totalQuantityIn', 4, 'quantity'],
    ['totalValueIn', 'money', 'totalValue'],
  )
  const outgoing = totals(
    run,
    rows.filter(({ type }) => type !== 'IN'),
    ['totalQuantityOut', 4, 'quantity'],
    ['totalValueOut', 'money', 'totalValue'],
  )
  return {
    summary: {
      totalMovesCount: rows.length,
      ...incoming,
      ...outgoing,
      netQuantityChange: round(incoming.totalQuantityIn - outgoing.totalQuantityOut, 4),
      netValueChange: run.money(incoming.totalValueIn - outgoing.totalValueOut),
    },
    rows,
  }
}

function productionMoves({ companyId, filters, range }: ReportRun): LongList<Move> {
  const { productId, orderId } = filters
  const { dateFrom, dateTo } = range
  const warehouse = filterValue(filters.warehouseId)
  return new LongList({
    table: 'stock_moves move',
    by: DAY,
    scope: and(
      { sql: 'move.company_id = ?', params: [companyId] },
      equal('move.reference_id', orderId),
      dateFrom ? { sql: `${DAY} >= ?`, params: [dateFrom] } : undefined,
      dateTo ? { sql: `${DAY} <= ?`, params: [dateTo] } : undefined,
    ),
    filters: [
      { sql: `${OF_ORDERS.sql} OR ${MENTIONS_PRODUCTION('move')}`, params: OF_ORDERS.params },
      warehouse
        ? { sql: '? IN (move.warehouse_id, move.destination_warehouse_id)', params: [warehouse] }
        : undefined,
      productId ? { sql: '? IN (move.product_id, own.product_id)', params: [productId] } : undefined,
      equal('own.status', filterValue(filters.status)),
      equal('move.type', filterValue(filters.movementType)),
    ],
    size: 1000,
    read: ({ sql, params }) =>
      db.all<Move>(
        `SELECT move.id, move.move_number, move.type, move.product_id, move.warehouse_id, move.quantity,
           move.unit_cost, move.reference_id, move.notes, move.created_at, move.move_date, own.order_number,
           warehouse.name AS warehouse_name, creator.name AS creator_name
         FROM stock_moves move
         JOIN warehouses warehouse ON warehouse.id = move.warehouse_id AND warehouse.company_id = move.company_id
         LEFT JOIN production_orders own
           ON own.id = move.reference_id AND own.company_id = move.company_id AND ${OF_ORDERS.sql}
         LEFT JOIN users creator ON creator.id = move.created_by
         WHERE ${sql} ORDER BY ${DAY} DESC, move.created_at DESC, move.rowid DESC`,
        ...OF_ORDERS.params,
        ...params,
      ),
  })
}
