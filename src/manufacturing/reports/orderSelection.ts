/** Selects the orders that match the filters of a report. */
import { FINISHED_GOODS, matchesProductCategory } from '../../../core/reportMatching.ts'
import { db } from '../../db/connections.ts'
import { and, equal, inList, type SqlClause } from '../../db/sql.ts'
import { activeWithin } from '../orders/activeOrders.ts'
import type { ProductionOrder, ProductionOrderStatus } from '../records.ts'
import { type DateRange, filterValue, type ReportFilters } from './filters.ts'
import type { ReportRun } from './run.ts'

/**
 * The columns that hold a record's date; the first one with a value counts. Of a timestamp, only the date is
 * used.
 */
export interface DateRule {
  columns: readonly string[]
  /** Whether an empty text counts as missing. Otherwise it sorts before every day. */
  skipEmpty: boolean
}

export function dateExpr({ columns, skipEmpty }: DateRule): string {
  const days = columns.map((column) => {
    const day = column.endsWith('_at') ? `SUBSTR(${column}, 1, 10)` : column
    return skipEmpty ? `NULLIF(${day}, '')` : day
  })
  return `COALESCE(${days.join(', ')}, NULL)`
}

/**
 * Limits records to a range of days, by one date or by a start and an end. An open range matches everything.
 */
export function within({ dateFrom, dateTo }: Partial<DateRange>, start: DateRule, end = start): SqlClause {
  return and(
    dateFrom ? { sql: `${dateExpr(start)} >= ?`, params: [dateFrom] } : undefined,
    dateTo ? { sql: `${dateExpr(end)} <= ?`, params: [dateTo] } : undefined,
  )
}

export const LATEST_FIRST = 'own.created_at DESC, own.rowid DESC'

export const NOT_CANCELLED: readonly ProductionOrderStatus[] = [
  'DRAFT',
  'RELEASED',
  'IN_PROGRESS',
  'PARTIALLY_COMPLETED',
  'COMPLETED',
]

interface StatusRule {
  /** The statuses listed if the filters name none; missing for all. */
  defaultStatuses?: readonly ProductionOrderStatus[]
  /** Whether `defaultStatuses` are ignored if the filters name an order by its id. */
  ignoresStatusForOrderId?: boolean
}

export interface OrderSelection extends StatusRule {
  /** Leaves out orders whose product or bill was deleted. */
  join?: readonly ('product' | 'bom')[]
  /**
   * `own` matches the order's own warehouses; `links` also those of its issues and receipts, and those that
   * stock its product.
   */
  warehouse: 'links' | 'own'
  /** SQL; the alias of the order is `own`. */
  sort: string
}

export interface SelectedOrder
  extends Pick<
    ProductionOrder,
    | 'id'
    | 'order_number'
    | 'status'
    | 'bom_version'
    | 'start_date'
    | 'end_date'
    | 'planned_start_date'
    | 'planned_completion_date'
    | 'source_warehouse_id'
    | 'destination_warehouse_id'
    | 'material_cost'
    | 'wip_cost'
    | 'started_at'
    | 'completed_at'
    | 'created_at'
  > {
  /** Null in some orders of older versions. */
  target_quantity: number | null
  produced_quantity: number | null
  product_id: string | null
  bom_id: string | null
  product_name: string | null
  product_sku: string | null
  product_unit: string | null
  bom_code: string | null
  bom_name: string | null
  source_warehouse_name: string | null
  destination_warehouse_name: string | null
}

const COLUMNS = `own.id, own.order_number, own.status, own.product_id, own.bom_id, own.bom_version, own.target_quantity,
  own.produced_quantity, own.start_date, own.end_date, own.planned_start_date, own.planned_completion_date,
  own.source_warehouse_id, own.destination_warehouse_id, own.material_cost, own.wip_cost, own.started_at,
  own.completed_at, own.created_at, product.name AS product_name, product.sku AS product_sku,
  product.unit AS product_unit, bom.code AS bom_code, bom.name AS bom_name,
  source.name AS source_warehouse_name,
  destination.name AS destination_warehouse_name`

/** Orders that match the filters for status, order, warehouse and dates. */
export function selectOrders(run: ReportRun, selection: OrderSelection): SelectedOrder[] {
  const { companyId, filters, range } = run
  const { join = [], sort } = selection
  const joined = (name: 'product' | 'bom', table: string, key: string) =>
    `${join.includes(name) ? '' : 'LEFT '}JOIN ${table} ${name} ON ${name}.id = ${key} AND ${name}.company_id = own.company_id`
  const { sql, params } = and(
    { sql: 'own.company_id = ?', params: [companyId] },
    statusCondition(filters, selection),
    equal('own.id', filters.orderId),
    warehouseCondition(run, selection.warehouse),
    activeWithin(range),
  )
  const orders = db.all<SelectedOrder>(
    `SELECT ${COLUMNS} FROM production_orders own
     ${joined('product', 'products', 'own.product_id')}
     ${joined('bom', 'boms', 'own.bom_id')}
     LEFT JOIN warehouses source ON source.id = own.source_warehouse_id AND source.company_id = own.company_id
     LEFT JOIN warehouses destination
       ON destination.id = own.destination_warehouse_id AND destination.company_id = own.company_id
     WHERE ${sql} ORDER BY ${sort}`,
    ...params,
  )
  run.expectOrders(orders)
  return orders
}

export function statusCondition(
  { status, orderId }: ReportFilters,
  { defaultStatuses, ignoresStatusForOrderId }: StatusRule = {},
): SqlClause | undefined {
  if (status && status !== 'ALL') return equal('own.status', status)
  const isUnrestricted = !defaultStatuses || (ignoresStatusForOrderId && orderId)
  return isUnrestricted ? undefined : inList('own.status', defaultStatuses)
}

const OWN_WAREHOUSE = '? IN (own.source_warehouse_id, own.destination_warehouse_id, own.warehouse_id)'

/**
 * Warehouses of the order, of its issues and receipts, and those that its product is assigned to or has stock
 * in.
 */
const LINKED_WAREHOUSE = `${OWN_WAREHOUSE}
  OR own.id IN (SELECT production_order_id FROM production_material_issues WHERE warehouse_id = ?
    UNION SELECT production_order_id FROM production_finished_goods_receipts WHERE warehouse_id = ?)
  OR own.product_id IN (SELECT product_id FROM product_warehouses WHERE warehouse_id = ? AND company_id = ?
    UNION SELECT product_id FROM warehouse_stock WHERE warehouse_id = ? AND company_id = ?)`

/** The condition for the warehouse filter. The alias of the order is `own`. */
export function warehouseCondition(
  { companyId, filters }: ReportRun,
  scope: OrderSelection['warehouse'],
): SqlClause | undefined {
  const id = filterValue(filters.warehouseId)
  if (!id) return undefined
  return scope === 'own'
    ? { sql: OWN_WAREHOUSE, params: [id] }
    : { sql: LINKED_WAREHOUSE, params: [id, id, id, id, companyId, id, companyId] }
}

/** An order, or a bill if the id is missing. */
export interface OrderOrBill {
  id?: string
  product_id: string | null
  bom_id: string | null
}

/** Whether the finished product or any material matches the filters for product and category. */
export const matchesProductAndCategory = (run: ReportRun, made: OrderOrBill): boolean =>
  matchesProduct(run, made) && matchesCategory(run, made, run.filters.category)

function matchesProduct(run: ReportRun, made: OrderOrBill): boolean {
  const { productId, finishedProductId, rawMaterialId } = run.filters
  const wanted = productId || finishedProductId || rawMaterialId
  return !wanted || made.product_id === wanted || materialsOf(run, made).some(({ id }) => id === wanted)
}

/** A filter for finished goods checks only the finished product, not the materials. */
export function matchesCategory(run: ReportRun, made: OrderOrBill, category: string | null): boolean {
  const wanted = filterValue(category)
  if (!wanted) return true
  const isWanted = ({ id, item_category }: NamedMaterial) => {
    const product = run.product(id)
    return product !== undefined && matchesProductCategory({ ...product, item_category }, wanted)
  }
  if (isWanted({ id: made.product_id })) return true
  return !FINISHED_GOODS.includes(wanted.toUpperCase()) && materialsOf(run, made).some(isWanted)
}

interface NamedMaterial {
  id: string | null
  /** The category on the bill. */
  item_category?: string | null
}

/** The components of a bill, or the planned and issued materials of an order. */
function materialsOf(run: ReportRun, { id, bom_id }: OrderOrBill): NamedMaterial[] {
  if (id === undefined)
    return run.bomLines(bom_id).map(({ material, item_category }) => ({ id: material.id, item_category }))
  const planned = run.plan(id).map(({ material, item_category }) => ({ id: material.id, item_category }))
  const others = run
    .materialLines(id)
    .filter(({ product_id }) => !planned.some((material) => material.id === product_id))
  return [...planned, ...others.map(({ product_id }) => ({ id: product_id }))]
}
