/** Reads everything from which the costs of orders are computed. */
import { sum } from '../../../core/aggregates.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { type CostYear, withCostsOfYear } from '../../stock/yearCosts.ts'
import type {
  Bom,
  CostCenter,
  FinishedGoodsReceipt,
  ProductionCostAllocation,
  ProductionMaterialLine,
  ProductionOrder,
} from '../records.ts'
import {
  type BillComponent,
  isPackagingCheck,
  type Material,
  type MaterialLine,
  type ScrapLog,
} from './classification.ts'
import { type PlannedMaterial, planByBill } from './plan.ts'

/** An order with data of its bill and product, and the names of the records that it refers to. */
export interface CostedOrder extends ProductionOrder {
  product_name: string
  product_sku: string | null
  product_unit: string | null
  product_item_type: string
  bom_code: string
  bom_name: string
  /** The bill's version today; `bom_version` is the order's own. */
  current_bom_version: string
  cost_center_name: string | null
  finished_warehouse_name: string | null
  finished_warehouse_code: string | null
  source_warehouse_name: string | null
  source_warehouse_code: string | null
  bom_yield_quantity: number
  bom_output_unit: string | null
  bom_cost_center_id: Bom['cost_center_id']
  /** 1 from the release on: the order then has a plan of its own and ignores changes of its bill. */
  keeps_plan: number
  /** Batches of the bill, as it is today, that the order makes. */
  batches: number
  planned_labor_cost: number
  planned_overhead_cost: number
  planned_labor_hours: number
  planned_machine_hours: number
}

export interface ListedAllocation extends ProductionCostAllocation {
  cost_center_name: string | null
  allocated_by_name: string | null
}

/** Everything that the cost of an order is computed from. */
export interface OrderCostingInput {
  order: CostedOrder
  plan: readonly PlannedMaterial[]
  lines: readonly MaterialLine[]
  scrapLogs: readonly ScrapLog[]
  costCenter?: CostCenter
  allocations: readonly ListedAllocation[]
  /** Sums over all receipts of finished goods. */
  received: Readonly<Record<'quantity' | 'cost' | 'rejected', number>>
  /** Decimal places of the company's ledger. */
  decimals: number
}

/** SQL for the number of batches that an order makes of its bill. */
const BATCH_COUNT = 'COALESCE(NULLIF(own.target_quantity, 0), 1) / COALESCE(NULLIF(bom.yield_quantity, 0), 1)'

/** SQL for planned cost or hours: stored on the order from its release on, computed from its bill before. */
const planned = (column: keyof ProductionOrder, ofBill: keyof Bom): string =>
  `COALESCE(own.${column}, bom.${ofBill} * ${BATCH_COUNT}, 0) AS ${column}`

/** Rows that the caller has already read. */
interface KnownInputs {
  lines: readonly StoredLine[]
  materials: Map<string, Material>
}

/**
 * Reads the inputs of any number of orders with the same few queries. Planned costs are those of `year`.
 * Leaves out orders of other companies, and orders whose bill or product was deleted.
 */
export function loadOrderCostingInputs(
  companyId: string,
  orderIds: readonly string[],
  year: CostYear = getEffectiveFiscalYear(companyId),
  { lines: lineRows, materials }: KnownInputs = { lines: linesOfOrders(orderIds), materials: new Map() },
): Map<string, OrderCostingInput> {
  const orders = db.all<CostedOrder>(
    `SELECT own.*, product.name AS product_name, product.sku AS product_sku, product.unit AS product_unit,
       product.item_type AS product_item_type, bom.code AS bom_code, bom.name AS bom_name,
       bom.version AS current_bom_version, center.name AS cost_center_name,
       finished.name AS finished_warehouse_name, finished.code AS finished_warehouse_code,
       source.name AS source_warehouse_name, source.code AS source_warehouse_code,
       bom.yield_quantity AS bom_yield_quantity, bom.output_unit AS bom_output_unit,
       bom.cost_center_id AS bom_cost_center_id, ${BATCH_COUNT} AS batches,
       own.planned_labor_cost IS NOT NULL AS keeps_plan,
       ${planned('planned_labor_cost', 'labor_cost')}, ${planned('planned_overhead_cost', 'overhead_cost')},
       ${planned('planned_labor_hours', 'standard_labor_hours')},
       ${planned('planned_machine_hours', 'standard_machine_hours')}
     FROM production_orders own
     JOIN products product ON product.id = own.product_id AND product.company_id = own.company_id
     JOIN boms bom ON bom.id = own.bom_id AND bom.company_id = own.company_id
     LEFT JOIN cost_centers center ON center.id = own.cost_center_id AND center.company_id = own.company_id
     LEFT JOIN warehouses finished ON finished.company_id = own.company_id
       AND finished.id = COALESCE(own.destination_warehouse_id, own.warehouse_id)
     LEFT JOIN warehouses source ON source.id = own.source_warehouse_id AND source.company_id = own.company_id
     WHERE ${inList('own.id', orderIds).sql} AND +own.company_id = ?`,
    JSON.stringify(orderIds),
    companyId,
  )
  const ids = orders.map(({ id }) => id)
  const unreleased = orders.filter(({ keeps_plan }) => !keeps_plan)
  const componentRows = componentsOf([...new Set(unreleased.map(({ bom_id }) => bom_id))])
  addMaterials(materials, [...componentRows, ...lineRows], year)
  const components = Map.groupBy(withMaterial(componentRows, materials), ({ bom_id }) => bom_id)
  const lines = byOrder(withMaterial(lineRows, materials))
  const scrapLogs = byOrder(
    ofOrders<ScrapLog>(
      'SELECT production_order_id, product_id, quantity, scrap_cost, is_recoverable, recoverable_value FROM production_scrap_logs',
      ids,
    ),
  )
  const allocations = byOrder(allocationsOf(companyId, ids))
  const receipts = byOrder(
    ofOrders<Receipt>(
      'SELECT production_order_id, quantity, total_cost, rejected_quantity FROM production_finished_goods_receipts',
      ids,
    ),
  )
  const centers = db.all<CostCenter>('SELECT * FROM cost_centers WHERE company_id = ?', companyId)
  const centerOf = new Map(centers.map((center) => [center.id, center]))
  const decimals = bookDecimals(companyId)
  return new Map(
    orders.map((order) => [
      order.id,
      {
        order,
        ...materialsOfOrder(order, lines.get(order.id) ?? [], components.get(order.bom_id) ?? []),
        scrapLogs: scrapLogs.get(order.id) ?? [],
        costCenter: centerOf.get(order.cost_center_id || order.bom_cost_center_id || ''),
        allocations: allocations.get(order.id) ?? [],
        received: sumReceipts(receipts.get(order.id) ?? [], decimals),
        decimals,
      },
    ]),
  )
}

type Receipt = Pick<FinishedGoodsReceipt, 'quantity' | 'total_cost'> & { rejected_quantity: number | null }

const sumReceipts = (receipts: readonly Receipt[], decimals: number): OrderCostingInput['received'] => ({
  quantity: sum(receipts, 'quantity', 4),
  cost: sum(receipts, 'total_cost', decimals),
  rejected: sum(receipts, 'rejected_quantity', 4),
})

export function requireCostingInput(companyId: string, orderId: string): OrderCostingInput {
  const input = loadOrderCostingInputs(companyId, [orderId]).get(orderId)
  if (!input) throw new Refusal('أمر التصنيع غير موجود.')
  return input
}

/**
 * Until the release, the plan of an order is computed from its bill, at today's costs. From the release on,
 * the order's own lines are the plan.
 */
function materialsOfOrder(
  { keeps_plan, batches }: CostedOrder,
  lines: readonly MaterialLine[],
  components: readonly BillComponent[],
): Pick<OrderCostingInput, 'plan' | 'lines'> {
  if (keeps_plan) return { plan: lines.filter(({ planned_quantity }) => planned_quantity > 0), lines }
  const plan = planByBill(components, batches)
  const planned = lines.map((line) => {
    const need = plan.find(({ material }) => material === line.material)
    return { ...line, ...(need ? { ...need, unit_cost: need.planned_unit_cost } : UNPLANNED) }
  })
  return { plan, lines: planned }
}

const UNPLANNED = {
  item_category: null,
  planned_quantity: 0,
  planned_base_quantity: 0,
  planned_scrap_quantity: 0,
  planned_unit_cost: 0,
}

/** A bill's components for one batch, in the order of entry. */
export function billComponents({ id, company_id }: Pick<Bom, 'id' | 'company_id'>): BillComponent[] {
  const rows = componentsOf([id])
  const materials = new Map<string, Material>()
  addMaterials(materials, rows, getEffectiveFiscalYear(company_id))
  return withMaterial(rows, materials)
}

interface ProductReference {
  product_id: string
}

const componentsOf = (billIds: readonly string[]) =>
  db.all<Omit<BillComponent, 'material'> & ProductReference & { bom_id: string }>(
    `SELECT bom_id, raw_material_id AS product_id, COALESCE(quantity, 0) AS quantity, unit, scrap_percentage,
       item_category, notes FROM bom_items WHERE ${inList('bom_id', billIds).sql} ORDER BY rowid`,
    JSON.stringify(billIds),
  )

/** A material line of an order before `withMaterial` adds its product. */
export type StoredLine = Omit<MaterialLine, 'material'> &
  Pick<ProductionMaterialLine, 'production_order_id' | 'product_id' | 'warehouse_id'>

/** Selects `material` as NULL, because adding a member to each row later takes twice as long. */
export const linesOfOrders = (orderIds: readonly string[]): StoredLine[] =>
  ofOrders<StoredLine>(
    `SELECT id, production_order_id, product_id, warehouse_id, item_category, notes, planned_quantity,
       planned_base_quantity, planned_scrap_quantity, planned_unit_cost, issued_quantity, returned_quantity,
       scrap_quantity, unit_cost, NULL AS material
     FROM production_material_issues`,
    orderIds,
  )

/** Reads each missing product once, however many rows name it. */
function addMaterials(known: Map<string, Material>, rows: readonly ProductReference[], year: CostYear): void {
  const missing = new Set(rows.map(({ product_id }) => product_id)).difference(known)
  if (missing.size === 0) return
  const { sql, params } = inList('id', [...missing])
  const products = db.all<Omit<Material, 'isPackaging'> & { category: string | null }>(
    `SELECT id, name, sku, unit, COALESCE(cost_price, 0) AS cost_price, item_type, category FROM products
     WHERE ${sql}`,
    ...params,
  )
  for (const product of withCostsOfYear(year, products))
    known.set(product.id, { ...product, isPackaging: isPackagingCheck(product) })
}

/** Sets `material` on each row. Leaves out rows whose product was deleted. */
function withMaterial<Row extends ProductReference>(
  rows: readonly Row[],
  materials: ReadonlyMap<string, Material>,
) {
  const named = rows as (Row & { material?: Material })[]
  for (const row of named) row.material = materials.get(row.product_id)
  return named.filter((row): row is Row & { material: Material } => row.material !== undefined)
}

/** Rows of several orders, within each order in the order of writing. */
const ofOrders = <Row>(select: string, orderIds: readonly string[]) =>
  db.all<Row & { production_order_id: string }>(
    `${select} WHERE ${inList('production_order_id', orderIds).sql} ORDER BY production_order_id, rowid`,
    JSON.stringify(orderIds),
  )

const byOrder = <Row extends { production_order_id: string }>(rows: readonly Row[]): Map<string, Row[]> =>
  Map.groupBy(rows, ({ production_order_id }) => production_order_id)

/** Costs of orders other than materials, the oldest first. */
export function allocationsOf(companyId: string, orderIds: readonly string[]): ListedAllocation[] {
  const { sql, params } = inList('own.production_order_id', orderIds)
  return db.all<ListedAllocation>(
    `SELECT own.*, center.name AS cost_center_name, user.name AS allocated_by_name
     FROM production_cost_allocations own
     LEFT JOIN cost_centers center ON center.id = own.cost_center_id AND center.company_id = own.company_id
     LEFT JOIN users user ON user.id = own.allocated_by
     WHERE ${sql} AND +own.company_id = ? ORDER BY own.created_at, own.rowid`,
    ...params,
    companyId,
  )
}
