import { numberOrZero, round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import type { Product } from '../../stock/products/products.ts'
import { withCostsOfYear } from '../../stock/yearCosts.ts'
import type { Material } from '../costing/classification.ts'
import {
  linesOfOrders,
  loadOrderCostingInputs,
  type OrderCostingInput,
  type StoredLine,
} from '../costing/inputs.ts'
import {
  type ClassifiedMaterials,
  type CostedMaterial,
  calculateProductionOrderCosting,
  classifyMaterials,
  costFigures,
  costMaterials,
  type ProductionOrderFigures,
} from '../costing/orderCosting.ts'
import type { PlannedMaterial } from '../costing/plan.ts'
import { startDateSql } from '../orders/activeOrders.ts'
import { netIssued } from '../orders/materials.ts'
import type { BomItem, ProductionOrder } from '../records.ts'
import {
  type DateRange,
  filterValue,
  type NamedYear,
  type ReportFilters,
  resolveDateRange,
  resolveYear,
} from './filters.ts'
import { isInRange, issuedFor, receivedFrom, type ShareInRange, shareInRange } from './shareInRange.ts'

export type ReportProduct = Pick<
  Product,
  'id' | 'name' | 'sku' | 'unit' | 'category' | 'cost_price' | 'sale_price' | 'is_active'
> & { item_type: string | null }

/** A bill's component with its product. */
export type BillLine = Omit<BomItem, 'item_category'> & {
  item_category: string | null
  material: ReportProduct
}

/** The days on which work began and ended, or is planned to. `-` if unknown. */
export interface WorkDays {
  startedOn: string
  completedOn: string
}

/**
 * One request for a report, with the data that reports need repeatedly. Everything is loaded on first use:
 * products and bills all at once, data of orders in batches.
 */
export class ReportRun {
  readonly companyId: string
  /** As sent by the page. */
  readonly filters: ReportFilters
  readonly range: DateRange
  /** Decimal places of amounts. */
  readonly decimals: number
  #latest?: { input: OrderCostingInput; materials: ClassifiedMaterials }
  #products?: ReadonlyMap<string, ReportProduct>
  #billLines?: ReadonlyMap<string, readonly BillLine[]>
  #warehouseProducts?: ReadonlySet<string>
  readonly #materials = new Map<string, Material>()
  readonly #materialLines = loadInBatches((orderIds) =>
    Map.groupBy(linesOfOrders(orderIds), ({ production_order_id }) => production_order_id),
  )
  readonly #movedDays = loadInBatches((orderIds) => movedDaysOf(this.companyId, orderIds))
  readonly #spans = loadInBatches((orderIds) => spansOf(this.companyId, orderIds))
  readonly #issued = loadInBatches((orderIds) => issuedFor(this.companyId, orderIds))
  readonly #received = loadInBatches(receivedFrom)
  readonly #costingInputs = loadInBatches((orderIds) =>
    loadOrderCostingInputs(this.companyId, orderIds, resolveYear(this.companyId, this.filters.fiscalYearId), {
      lines: orderIds.flatMap((id) => this.materialLines(id)),
      materials: this.#materials,
    }),
  )

  constructor(companyId: string, filters: ReportFilters) {
    this.companyId = companyId
    this.filters = filters
    this.range = resolveDateRange(companyId, filters)
    this.decimals = bookDecimals(companyId)
  }

  money(amount: number): number {
    return round(amount, this.decimals)
  }

  /**
   * Announces the orders that the report will ask for, so that their data is loaded in batches. Data of other
   * orders is loaded one by one.
   */
  expectOrders(orders: readonly { id: string }[]): void {
    const ids = orders.map(({ id }) => id)
    this.#materialLines.expect(ids)
    this.#movedDays.expect(ids)
    this.#spans.expect(ids)
    this.#issued.expect(ids)
    this.#received.expect(ids)
    this.#costingInputs.expect(ids)
  }

  /**
   * Undefined if the order's bill or product was deleted. Computed at each call, because storing it for
   * thousands of orders takes longer.
   */
  costing(orderId: string): ProductionOrderFigures | undefined {
    const input = this.#costingInputs.of(orderId)
    return input && costFigures(input, this.#classified(input))
  }

  /** Like `costing`, but throws if the order cannot be costed. */
  requireCosting(orderId: string): ProductionOrderFigures {
    return this.costing(orderId) ?? calculateProductionOrderCosting(this.companyId, orderId)
  }

  /** Whether the order has produced something or still holds issued materials. */
  hasBegun(orderId: string): boolean {
    const { order, lines } = this.#costingInputs.of(orderId) ?? {}
    return numberOrZero(order?.produced_quantity) > 0 || (lines ?? []).some((line) => netIssued(line) > 0)
  }

  /** Material costs by line; empty if the order cannot be costed. Computed at each call. */
  costedMaterials(orderId: string): readonly CostedMaterial[] {
    const input = this.#costingInputs.of(orderId)
    return input ? costMaterials(input, this.#classified(input)) : []
  }

  /**
   * Keeps the last result, because reports ask for the costs and the materials of an order one after the
   * other.
   */
  #classified(input: OrderCostingInput): ClassifiedMaterials {
    if (this.#latest?.input !== input) this.#latest = { input, materials: classifyMaterials(input) }
    return this.#latest.materials
  }

  /** The planned materials of an order; empty if its bill or product was deleted. */
  plan(orderId: string): readonly PlannedMaterial[] {
    return this.#costingInputs.of(orderId)?.plan ?? []
  }

  /** The stored material lines of an order, in the order of writing. */
  materialLines(orderId: string): readonly StoredLine[] {
    return this.#materialLines.of(orderId) ?? []
  }

  /** By the order's stock moves, otherwise by the recorded start and end, otherwise as planned. */
  workDays(order: StoredDays): WorkDays {
    const { first, last } = this.#movedDays.of(order.id) ?? {}
    const { started_at, completed_at } = order
    return {
      startedOn: (started_at && (first || started_at)) || order.start_date || '-',
      completedOn: (completed_at && (last || completed_at)) || order.end_date || '-',
    }
  }

  /** How much of a material's use falls in the report's range of days. */
  usedInRange(orderId: string, productId: string): ShareInRange {
    const issued = (this.#issued.of(orderId) ?? []).filter(({ product_id }) => product_id === productId)
    return shareInRange(this.range, issued, () => this.#startDay(orderId))
  }

  /**
   * Only the share, which is faster: most orders have all their moves in the range, so the moves of the
   * material need not be checked.
   */
  usedShare(orderId: string, productId: string): number {
    return this.#isWithin(orderId) ? 1 : this.usedInRange(orderId, productId).share
  }

  #isWithin(orderId: string): boolean {
    const { earliest, latest } = this.#spans.of(orderId) ?? {}
    return Boolean(earliest && latest && isInRange(this.range, earliest) && isInRange(this.range, latest))
  }

  /** How much of an order's finished goods was received in the report's range of days. */
  receivedInRange(orderId: string): ShareInRange {
    return shareInRange(this.range, this.#received.of(orderId) ?? [], () => this.#startDay(orderId))
  }

  #startDay(orderId: string): string {
    const { first, start } = this.#movedDays.of(orderId) ?? {}
    return first || start || ''
  }

  /** All products by id, inactive ones included, sorted by name and at their cost in the filtered year. */
  get products(): ReadonlyMap<string, ReportProduct> {
    this.#products ??= productsOf(this.companyId, resolveYear(this.companyId, this.filters.fiscalYearId))
    return this.#products
  }

  product(id: string | null): ReportProduct | undefined {
    return this.products.get(id ?? '')
  }

  /** A bill's components in the order of entry, without deleted products. */
  bomLines(bomId: string | null): readonly BillLine[] {
    this.#billLines ??= billLinesOf(this.companyId, this.products)
    return this.#billLines.get(bomId ?? '') ?? []
  }

  /** The products that are linked to the filtered warehouse. */
  get warehouseProducts(): ReadonlySet<string> {
    this.#warehouseProducts ??= productsOfWarehouse(
      this.companyId,
      filterValue(this.filters.warehouseId) ?? '',
    )
    return this.#warehouseProducts
  }
}

export const openRun = (companyId: string, filters: ReportFilters): ReportRun =>
  new ReportRun(companyId, filters)

/** Loading a batch takes some 10 ms. */
const ORDERS_PER_BATCH = 100

/** Loads the data of an order on first request, together with that of the next expected orders. */
function loadInBatches<Found>(load: (orderIds: readonly string[]) => ReadonlyMap<string, Found>) {
  const known = new Map<string, Found | undefined>()
  let expected: Iterator<string> = [].values()
  return {
    expect(orderIds: readonly string[]): void {
      expected = orderIds.values()
    },
    of(orderId: string): Found | undefined {
      if (!known.has(orderId)) {
        const missing = new Set([orderId])
        while (missing.size < ORDERS_PER_BATCH) {
          const { value: next, done } = expected.next()
          if (done) break
          if (!known.has(next)) missing.add(next)
        }
        const found = load([...missing])
        for (const id of missing) known.set(id, found.get(id))
      }
      return known.get(orderId)
    },
  }
}

type StoredDays = Pick<ProductionOrder, 'id' | 'started_at' | 'completed_at' | 'start_date' | 'end_date'>

interface MovedDays {
  id: string
  /** The day of the first stock move. */
  first: string | null
  /** The day on which finished goods were last received. */
  last: string | null
  /** The start date of the order. */
  start: string
}

function movedDaysOf(companyId: string, orderIds: readonly string[]): Map<string, MovedDays> {
  const { sql, params } = inList('own.id', orderIds)
  const days = db.all<MovedDays>(
    `SELECT own.id, MIN(NULLIF(move.move_date, '')) AS first, ${startDateSql('own')} AS start,
       MAX(IIF(move.type = 'IN' AND move.product_id = own.product_id, move.move_date, NULL)) AS last
     FROM production_orders own
     LEFT JOIN stock_moves move ON move.company_id = own.company_id AND move.reference_id = own.id
     WHERE ${sql} AND +own.company_id = ? GROUP BY own.id`,
    ...params,
    companyId,
  )
  return new Map(days.map((moved) => [moved.id, moved]))
}

/** The first and last day of an order's stock moves. `earliest` is empty if any move has no date. */
interface Span {
  id: string
  earliest: string
  latest: string | null
}

function spansOf(companyId: string, orderIds: readonly string[]): Map<string, Span> {
  const { sql, params } = inList('reference_id', orderIds)
  const spans = db.all<Span>(
    `SELECT reference_id AS id, MIN(IFNULL(move_date, '')) AS earliest, MAX(move_date) AS latest FROM stock_moves
     WHERE company_id = ? AND ${sql} GROUP BY reference_id`,
    companyId,
    ...params,
  )
  return new Map(spans.map((span) => [span.id, span]))
}

function productsOf(companyId: string, year: NamedYear | null): Map<string, ReportProduct> {
  const products = db.all<ReportProduct>(
    `SELECT id, name, sku, unit, item_type, category, COALESCE(cost_price, 0) AS cost_price,
       COALESCE(sale_price, 0) AS sale_price, COALESCE(is_active, 1) AS is_active
     FROM products WHERE company_id = ? ORDER BY name`,
    companyId,
  )
  return new Map(withCostsOfYear(year, products).map((product) => [product.id, product]))
}

function billLinesOf(
  companyId: string,
  products: ReadonlyMap<string, ReportProduct>,
): Map<string, BillLine[]> {
  const lines = db.all<Omit<BillLine, 'material'>>(
    `SELECT item.id, item.bom_id, item.raw_material_id, COALESCE(item.quantity, 0) AS quantity, item.unit,
       COALESCE(item.scrap_percentage, 0) AS scrap_percentage, item.item_category, item.notes
     FROM bom_items item JOIN boms bom ON bom.id = item.bom_id WHERE bom.company_id = ? ORDER BY item.rowid`,
    companyId,
  )
  const named = lines.flatMap((line) => {
    const material = products.get(line.raw_material_id)
    return material ? [{ ...line, material }] : []
  })
  return Map.groupBy(named, ({ bom_id }) => bom_id)
}

/** Products that are assigned to the warehouse, have stock there, or ever moved in or out. */
function productsOfWarehouse(companyId: string, warehouseId: string): Set<string> {
  const found = db.all<{ product_id: string }>(
    `WITH asked (company, warehouse) AS (VALUES (?, ?))
     SELECT product_id FROM asked JOIN product_warehouses ON company_id = company AND warehouse_id = warehouse
     UNION SELECT product_id FROM asked JOIN warehouse_stock ON company_id = company AND warehouse_id = warehouse
     UNION SELECT product_id FROM asked JOIN stock_days
       ON company_id = company AND warehouse_id = warehouse AND is_latest
     UNION SELECT product_id FROM asked JOIN warehouse_documents document
       ON company_id = company AND warehouse IN (source_warehouse_id, destination_warehouse_id)
       JOIN warehouse_document_items ON document_id = document.id
     UNION SELECT product_id FROM asked JOIN production_orders
       ON company_id = company AND warehouse IN (destination_warehouse_id, warehouse_id)
     UNION SELECT product_id FROM asked JOIN production_material_issues ON +warehouse_id = warehouse
     UNION SELECT product_id FROM asked JOIN production_finished_goods_receipts
       ON company_id = company AND warehouse_id = warehouse`,
    companyId,
    warehouseId,
  )
  return new Set(found.map(({ product_id }) => product_id))
}
