import { sum } from '../../../core/aggregates.ts'
import { addDays } from '../../../core/dates.ts'
import { numberOrZero, round } from '../../../core/numbers.ts'
import { getUnitArabicLabel } from '../../../core/units.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { type Cursor, type ListPart, LongList } from '../../db/longList.ts'
import { requireOwned } from '../../db/owned.ts'
import { and, inList } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import { readTextField } from '../../http/requestFields.ts'
import { flatMapInTurns } from '../../http/turns.ts'
import {
  buildStockMoveFyClause,
  type FiscalYear,
  getEffectiveFiscalYear,
  MOVE_DATE,
} from '../../ledger/fiscal/context.ts'
import { isManualMove } from '../documentKinds.ts'
import { requireProductWithFreshCost } from '../products/products.ts'
import { balancesBefore, followStock, type StockQuantity } from '../reading.ts'
import type { Warehouse } from '../warehouses/warehouses.ts'
import { valueAt } from '../worth.ts'
import { withCostsOfYear } from '../yearCosts.ts'
import {
  type MovePosition,
  type MoveWithNames,
  moveHistory,
  movesAt,
  movesInOrder,
  movesSince,
  movesToSum,
  movesUntil,
  positionsInOrder,
  referenceText,
  type SummedMove,
  warehouseText,
} from './history.ts'
import { costsOnDays } from './pastCosts.ts'
import { reconcile, type Scope, valuationOf, valueAtCosts } from './reconciliation.ts'

/** Days are `YYYY-MM-DD`, and both ends of the range are included. */
export interface MovementFilters {
  /** Defaults to all warehouses, like "ALL". */
  warehouseId?: string
  productId?: string
  /** "ALL" selects all years. */
  fiscalYearId?: string
  dateFrom?: string
  dateTo?: string
  /** Leaves out the single moves. Pages load these separately as a long list (`reportedMoves`). */
  sumsOnly?: boolean
}

/** Reads the filters of a request, which different pages send under different names. */
export const sentFilters = (query: Readonly<Record<string, string | undefined>>): MovementFilters => ({
  warehouseId: readTextField(query, 'warehouseId'),
  productId: readTextField(query, 'productId'),
  dateFrom: readTextField(query, 'dateFrom', 'startDate', 'fromDate'),
  dateTo: readTextField(query, 'dateTo', 'endDate', 'toDate'),
  sumsOnly: query.sumsOnly === 'true',
})

/** The quantities that the summary adds up. */
const COLUMNS = ['inbound', 'outbound', 'transfers_in', 'transfers_out', 'adjustments', 'returns'] as const

type Column = (typeof COLUMNS)[number]

interface Category {
  type_category: string
  type_label: string
  /** The quantities that the move adds to these columns. */
  quantities: Partial<Record<Column, number>>
}

/** Quantity and value in stock at one point of the report. */
interface Balance {
  running_quantity: number
  running_value: number
}

/** A move as the report shows it, with the balance after it. */
interface Entry<Move = SummedMove> extends Category, Balance {
  move: Move
  change: number
  unit_cost: number
}

const REFERENCES: Readonly<Record<string, string>> = {
  SALES_INVOICE: 'فاتورة مبيعات',
  PURCHASE_INVOICE: 'فاتورة مشتريات',
  PRODUCTION_ORDER: 'أمر إنتاج',
  PRODUCTION: 'أمر إنتاج',
  MANUFACTURING: 'أمر إنتاج',
  TRANSFER: 'إذن تحويل',
  OPENING: 'رصيد افتتاحي',
}

const DOCUMENTS: Readonly<Record<string, string>> = {
  RECEIPT: 'إذن استلام وارد',
  ISSUE: 'إذن صرف صادر',
  TRANSFER: 'إذن تحويل',
  ADJUSTMENT: 'تسوية جردية',
}

/** Looks up the records that the filters name and builds the conditions for the moves. */
function readFilters(companyId: string, filters: MovementFilters) {
  const year = getEffectiveFiscalYear(companyId, filters.fiscalYearId)
  const dateFrom = (filters.dateFrom || year?.start_date)?.slice(0, 10)
  const dateTo = (filters.dateTo || year?.end_date)?.slice(0, 10)
  if (dateFrom && dateTo && dateTo < dateFrom)
    throw new Refusal('تاريخ بداية الفترة لا يمكن أن يكون بعد تاريخ النهاية.')
  const warehouse =
    filters.warehouseId && filters.warehouseId !== 'ALL'
      ? requireOwned<Warehouse>('warehouses', companyId, filters.warehouseId, 'المستودع المحدد غير موجود.')
      : undefined
  const [product] = filters.productId
    ? withCostsOfYear(year, [
        requireProductWithFreshCost(companyId, filters.productId, 'المنتج المحدد غير موجود.'),
      ])
    : []
  const scope: Scope = {
    companyId,
    year,
    warehouse,
    productId: product?.id,
    decimals: bookDecimals(companyId),
  }
  const ofProduct = product && { sql: 'sm.product_id = ?', params: [product.id] }
  const ofWarehouse = warehouse && {
    sql: "sm.warehouse_id = ? OR (sm.type = 'TRANSFER' AND sm.destination_warehouse_id = ?)",
    params: [warehouse.id, warehouse.id],
  }
  const conditions = [ofProduct, ofWarehouse, buildStockMoveFyClause(year), movesUntil(dateTo)]
  return { year, dateFrom, dateTo, warehouse, product, scope, conditions }
}

/**
 * Incoming and outgoing quantities and values of the warehouses, the balances before and after, and whether they agree
 * with the ledger.
 */
export async function getWarehouseMovementReport(companyId: string, filters: MovementFilters = {}) {
  const { year, dateFrom, dateTo, warehouse, product, scope, conditions } = readFilters(companyId, filters)
  const { decimals } = scope
  // A single fiscal year has stored balances to start from. Over all years, moves before the first day have to be read
  // too.
  const storedOpening = year && dateFrom ? openingOf(scope, year, dateFrom) : undefined
  const current = valuationOf(scope)
  const start = (storedOpening && dateFrom) ?? ''
  const moves: Iterable<SummedMove> = filters.sumsOnly
    ? movesToSum(companyId, start, ...conditions)
    : movesInOrder(companyId, ...conditions, movesSince(start))
  const totals = new Map<string, Total>()
  let opening: Balance | undefined = storedOpening
  let closing: Balance | undefined = storedOpening
  const movements = await flatMapInTurns(entriesOf(moves, scope, storedOpening), (entry) => {
    closing = entry
    if (dateFrom && entry.move.day < dateFrom) {
      opening = entry
      return []
    }
    addTo(totals, entry, decimals)
    return isListed(entry) ? [reportRow(entry, decimals)] : []
  })
  // A purchase for one warehouse changes the value of the goods in all, so values are not the sum of the moves.
  const [opening_value = 0, closing_value = 0] =
    year && storedOpening && dateTo
      ? await valuesOn(scope, year, [
          { day: start, goods: storedOpening.goods },
          stockOn(scope, year, addDays(dateTo, 1)),
        ])
      : [opening?.running_value, Math.max(0, closing?.running_value ?? 0)]

  return {
    companyId,
    warehouse: warehouse
      ? { id: warehouse.id, name: warehouse.name, code: warehouse.code }
      : { id: 'ALL', name: 'كافة المستودعات والفروع', code: 'ALL' },
    product: product
      ? { id: product.id, name: product.name, sku: product.sku, cost_price: product.cost_price }
      : null,
    /** Null if the figures cover all years. */
    year: year ? { name: year.name, start_date: year.start_date, end_date: year.end_date } : null,
    filters: {
      warehouseId: filters.warehouseId || 'ALL',
      productId: product?.id ?? null,
      dateFrom: dateFrom ?? null,
      dateTo: dateTo ?? null,
    },
    summary: {
      opening_quantity: opening?.running_quantity ?? 0,
      opening_value,
      ...shownTotals(totals, decimals),
      closing_quantity: closing?.running_quantity ?? 0,
      closing_value,
      current_total_quantity: current.quantity,
      current_total_valuation: current.valuation,
    },
    reconciliation: reconcile(scope),
    movements,
  }
}

export type Movement = ReturnType<typeof reportRow>

/**
 * The moves of the report as a long list, the earliest first. The position after each part also contains the balance
 * there, so that the next part need not read earlier moves.
 */
class ReportedMoves extends LongList<Movement> {
  readonly #filters: ReturnType<typeof readFilters>

  constructor(filters: ReturnType<typeof readFilters>) {
    const { dateFrom, scope, conditions } = filters
    const ofCompany = { sql: 'sm.company_id = ?', params: [scope.companyId] }
    super({
      table: 'stock_moves sm',
      by: MOVE_DATE('sm'),
      scope: and(ofCompany, ...conditions, movesSince(dateFrom)),
      read: () => this.all(),
    })
    this.#filters = filters
  }

  override *parts(after?: Cursor): Generator<ListPart<Movement>> {
    const { year, dateFrom = '', scope, conditions } = this.#filters
    const { companyId, decimals } = scope
    const [day = '', ...balance] = after?.value.split(' ') ?? []
    const [running_quantity = 0, running_value = 0] = balance.map(numberOrZero)
    let opening = after
      ? { goods: [], running_quantity, running_value }
      : year && openingOf(scope, year, dateFrom)
    const start = after && { day, row: after.row }
    let part: ListPart<Movement> = { rows: [] }
    for (const positions of positionsInOrder(companyId, start, ...conditions, movesSince(year && dateFrom))) {
      if (part.next) yield part
      const entries = [...entriesOf(moveHistory(companyId, movesAt(positions)), scope, opening)]
      const { running_quantity, running_value } = entries.at(-1) ?? opening ?? NOTHING
      opening = { goods: [], running_quantity, running_value }
      const last = positions.at(-1) as MovePosition
      part = {
        rows: entries.filter(({ move }) => move.day >= dateFrom).map((entry) => reportRow(entry, decimals)),
        next: { value: [last.day, running_quantity, running_value].join(' '), row: last.row },
      }
    }
    yield { rows: part.rows }
  }

  override rows(): Iterable<Movement[]> {
    return this.parts().map(({ rows }) => rows)
  }

  override all(): Movement[] {
    return [...this.rows()].flat()
  }
}

export const reportedMoves = (companyId: string, filters: MovementFilters = {}): LongList<Movement> =>
  new ReportedMoves(readFilters(companyId, filters))

const isListed = (entry: Entry): entry is Entry<MoveWithNames> => entry.move.id !== undefined

interface StockOnDay {
  day: string
  goods: readonly StockQuantity[]
}

/** The stock at the beginning of a day. */
function stockOn({ companyId, warehouse, productId }: Scope, year: FiscalYear, day: string) {
  return { day, goods: balancesBefore(companyId, day, year, { productId, warehouseId: warehouse?.id }) }
}

/** The value of the stock at the beginning of each day, at the costs of that time. */
async function valuesOn(scope: Scope, year: FiscalYear, stock: readonly StockOnDay[]): Promise<number[]> {
  const held = stock.map(({ day, goods }) => ({ day, goods: goods.filter(({ quantity }) => quantity !== 0) }))
  const costs = costsOf(
    year,
    held.flatMap(({ goods }) => goods),
  )
  const pastCosts = await costsOnDays(
    year,
    held.map(({ day, goods }) => ({ day, productIds: goods.map(({ product_id }) => product_id) })),
  )
  return held.map(
    ({ goods }, i) => valueAtCosts(scope, goods, new Map([...costs, ...(pastCosts[i] ?? [])])).valuation,
  )
}

/** The balance before the first entry. */
interface Opening extends Balance {
  goods: readonly StockQuantity[]
}

const NOTHING: Opening = { goods: [], running_quantity: 0, running_value: 0 }

function openingOf(scope: Scope, year: FiscalYear, day: string): Opening {
  const { decimals } = scope
  const { goods } = stockOn(scope, year, day)
  const costs = costsOf(
    year,
    goods.filter(({ uncosted }) => uncosted !== 0),
  )
  return {
    goods,
    running_quantity: sum(goods, 'quantity', 4),
    running_value: sum(
      goods,
      ({ product_id, worth, uncosted }) => worth + valueAt(uncosted, costs.get(product_id) ?? 0, decimals),
      decimals,
    ),
  }
}

/** The cost of each product in a fiscal year, which values moves without a cost of their own. */
function costsOf(year: FiscalYear, goods: readonly StockQuantity[]): Map<string, number> {
  const { sql, params } = inList(
    'id',
    goods.map(({ product_id }) => product_id),
  )
  const products = db.all<{ id: string; cost_price: number | null }>(
    `SELECT id, cost_price FROM products WHERE ${sql}`,
    ...params,
  )
  return new Map(withCostsOfYear(year, products).map(({ id, cost_price }) => [id, numberOrZero(cost_price)]))
}

function entriesOf<Move extends SummedMove>(
  moves: Iterable<Move>,
  { warehouse, decimals }: Scope,
  opening = NOTHING,
): Iterable<Entry<Move>> {
  const warehouseId = warehouse?.id
  let { running_quantity, running_value } = opening
  return followStock(moves, { warehouseId, opening: opening.goods }).map(({ move, change }) => {
    const unit_cost = numberOrZero(move.unit_cost) || numberOrZero(move.cost_price)
    running_quantity = round(running_quantity + change, 4)
    running_value = round(running_value + valueAt(change, unit_cost, decimals), decimals)
    const category = categoryOf(move, change, warehouseId)
    return { move, change, unit_cost, running_quantity, running_value, ...category }
  })
}

function categoryOf(move: SummedMove, change: number, warehouseId: string | undefined): Category {
  const { type, quantity } = move
  if (type === 'TRANSFER') {
    if (!warehouseId)
      return category('TRANSFER_INTERNAL', 'تحويل داخلي بين الفروع', {
        transfers_in: quantity,
        transfers_out: quantity,
      })
    const { warehouse_name: source, destination_warehouse_name: destination } = move
    return change < 0
      ? category('TRANSFER_OUT', `تحويل صادر إلى ${destination || 'مستودع الوجهة'}`, {
          transfers_out: -change,
        })
      : category('TRANSFER_IN', `تحويل وارد من ${source || 'مستودع المصدر'}`, { transfers_in: change })
  }
  if (type === 'ADJUSTMENT') return category('ADJUSTMENT', 'تسوية جردية', { adjustments: change })
  if (change === 0) return category('', '', {})
  if (isReturn(move))
    return change > 0
      ? category('RETURN_IN', 'مرتجع مبيعات (وارد)', { returns: change })
      : category('RETURN_OUT', 'مرتجع مشتريات (صادر)', { returns: change })
  if (change < 0) return category('OUTBOUND', 'صرف منصرف', { outbound: -change })
  return move.reference_type === 'OPENING'
    ? category('OPENING', 'رصيد مخزني افتتاحي', { inbound: change })
    : category('INBOUND', 'إضافة واردة', { inbound: change })
}

const category = (
  type_category: string,
  type_label: string,
  quantities: Category['quantities'],
): Category => ({ type_category, type_label, quantities })

/** The document of a move tells whether it is a return. Manual moves have none, so their notes have to tell. */
const isReturn = ({ reference_type, notes }: SummedMove): boolean =>
  Boolean(
    isManualMove(reference_type || 'MANUAL') ? notes?.includes('مرتجع') : reference_type?.includes('RETURN'),
  )

interface Total {
  quantity: number
  value: number
}

/** Adds a move to the totals of its columns. An internal transfer counts both as incoming and as outgoing. */
function addTo(totals: Map<string, Total>, { quantities, unit_cost }: Entry, decimals: number): void {
  for (const [column, quantity = 0] of Object.entries(quantities)) {
    const total = totals.get(column) ?? { quantity: 0, value: 0 }
    total.quantity += quantity
    total.value += valueAt(quantity, unit_cost, decimals)
    totals.set(column, total)
  }
}

function shownTotals(totals: ReadonlyMap<string, Total>, decimals: number) {
  const shown = COLUMNS.flatMap((column) => [
    [`${column}_quantity`, round(totals.get(column)?.quantity, 4)],
    [`${column}_value`, round(totals.get(column)?.value, decimals)],
  ])
  return Object.fromEntries(shown) as Record<`${Column}_${'quantity' | 'value'}`, number>
}

function reportRow(
  { move, change, unit_cost, quantities, ...entry }: Entry<MoveWithNames>,
  decimals: number,
) {
  return {
    id: move.id,
    move_number: move.move_number,
    move_date: move.day,
    created_at: move.created_at,
    product_id: move.product_id,
    product_name: move.product_name,
    product_sku: move.product_sku,
    unit: move.unit,
    unit_label: getUnitArabicLabel(move.unit),
    warehouse_id: move.warehouse_id,
    warehouse_name: move.warehouse_name,
    destination_warehouse_id: move.destination_warehouse_id,
    destination_warehouse_name: move.destination_warehouse_name,
    warehouse_display: warehouseText(move),
    type: move.type,
    quantity: numberOrZero(move.quantity),
    unit_cost,
    total_value: round(Math.abs(change) * unit_cost, decimals),
    change_quantity: change,
    ...entry,
    reference_type: move.reference_type,
    reference_id: move.reference_id,
    reference_doc: referenceText(move, kindOf(move)),
    party_name: move.party_name ?? '',
    notes: move.notes ?? '',
    created_by_name: move.creator_name ?? '',
  }
}

const kindOf = ({ reference_type, document_type }: MoveWithNames): string | undefined =>
  reference_type === 'WAREHOUSE_DOCUMENT'
    ? (DOCUMENTS[document_type ?? ''] ?? 'سند مخزني')
    : REFERENCES[reference_type ?? '']
