import { sum } from '../../../core/aggregates.ts'
import { keepsStock } from '../../../core/itemTypes.ts'
import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { COST_IN_YEAR } from '../../stock/yearCosts.ts'
import type { Material } from '../costing/classification.ts'
import type { CostedOrder, OrderCostingInput } from '../costing/inputs.ts'
import type { PlannedMaterial } from '../costing/plan.ts'
import type {
  MaterialLineStatus,
  ProductionMaterialLine,
  ProductionOrder,
  ProductionScrapLog,
} from '../records.ts'
import { TOLERANCE } from '../requests.ts'
import { stockOf } from '../stock.ts'

export const plannedCost = ({ planned_quantity, planned_unit_cost }: PlannedMaterial, decimals: number) => ({
  planned_unit_cost,
  unit_cost: planned_unit_cost,
  total_cost: round(planned_quantity * planned_unit_cost, decimals),
})

type Quantities = Pick<ProductionMaterialLine, 'issued_quantity' | 'returned_quantity'>

export const netIssued = ({ issued_quantity, returned_quantity }: Quantities): number =>
  Math.max(0, round(issued_quantity - returned_quantity, 4))

export const netWithoutScrap = (line: Quantities & Pick<ProductionMaterialLine, 'scrap_quantity'>): number =>
  Math.max(0, round(netIssued(line) - line.scrap_quantity, 4))

/**
 * Returns and scrap belong to no single issue. Cancelling an order therefore values the rest of such a
 * material at its average cost, not at that of each issue.
 */
export const hasReturnsOrScrap = ({ returned_quantity, scrap_quantity }: ProductionMaterialLine): boolean =>
  returned_quantity + scrap_quantity > TOLERANCE

/** The fields of an order that tell how much of its materials was used. */
type OrderUsage = Pick<ProductionOrder, 'target_quantity' | 'produced_quantity'> & {
  scrapLogs: readonly Pick<ProductionScrapLog, 'product_id' | 'scrap_cost'>[]
}

/**
 * Quantity and cost of a material that is still in production: neither scrapped nor used for finished goods.
 */
export function remainingInProduction(
  { target_quantity, produced_quantity, scrapLogs }: OrderUsage,
  line: ProductionMaterialLine,
): Record<'quantity' | 'cost', number> {
  if (line.issued_quantity <= 0) return { quantity: 0, cost: 0 }
  const usedByWholeOrder = line.planned_quantity || netIssued(line)
  const used = target_quantity > 0 ? (usedByWholeOrder * produced_quantity) / target_quantity : 0
  const scrap = scrapLogs.filter(({ product_id }) => product_id === line.product_id)
  return {
    quantity: Math.max(0, round(netWithoutScrap(line) - used, 4)),
    cost: Math.max(0, line.total_cost - line.used_cost - sum(scrap, 'scrap_cost', 6)),
  }
}

/**
 * For how many more finished pieces the issued material is enough. A material without a plan counts for the
 * whole order.
 */
export function piecesCovered(
  { target_quantity, produced_quantity }: Omit<OrderUsage, 'scrapLogs'>,
  line: ProductionMaterialLine,
): number {
  const { planned_quantity: planned, planned_base_quantity: withoutScrap } = line
  const parts =
    planned > 0 ? [netIssued(line) / planned, netWithoutScrap(line) / (withoutScrap || planned)] : []
  return Math.min(1, ...parts) * target_quantity - produced_quantity
}

/**
 * The material cost that `quantity` finished pieces take: in proportion to the pieces that the material is
 * enough for. The last pieces take all that is left.
 */
export const costUsedFor = (order: OrderUsage, line: ProductionMaterialLine, quantity: number): number =>
  (remainingInProduction(order, line).cost * quantity) / Math.max(quantity, piecesCovered(order, line))

export function lineStatus(line: Quantities & { planned_quantity: number }): MaterialLineStatus {
  const issued = netIssued(line)
  if (issued <= TOLERANCE) return 'PENDING'
  return issued >= line.planned_quantity - TOLERANCE ? 'COMPLETED' : 'PARTIAL'
}

/** Stock of a material. Services are always available. */
export const availableOf = (material: Pick<Material, 'item_type'>, needed: number, held: number): number =>
  keepsStock(material) ? held : needed

export function availabilityOf(needed: number, available: number) {
  const missing = needed - available
  if (missing <= TOLERANCE) return { shortage_quantity: 0, availability_status: 'AVAILABLE' } as const
  const availability_status = available > 0 ? 'PARTIAL_SHORTAGE' : 'OUT_OF_STOCK'
  return { shortage_quantity: missing, availability_status } as const
}

interface NamedLine extends ProductionMaterialLine {
  raw_material_name: string
  raw_material_sku: string | null
  raw_material_unit: string | null
  item_type: string | null
  standard_cost: number
  warehouse_name: string | null
  warehouse_code: string | null
  lot_number: string | null
}

export type OrderMaterialLine = ReturnType<typeof shownLine>

/**
 * An order's materials: planned ones first, then those issued without a plan. Their stock is that of the
 * effective fiscal year, or what can be issued on `date`.
 */
export function materialLinesOf(
  { order, plan, decimals }: OrderCostingInput,
  date?: string,
): OrderMaterialLine[] {
  const stored = storedLinesOf(order)
  const lineOf = new Map(stored.toReversed().map((line) => [line.product_id, line]))
  const isPlanned = new Set(plan.map(({ material }) => material.id))
  const planned = plan.map((need) => {
    const line = lineOf.get(need.material.id) ?? unissuedLine(order, need)
    const { planned_quantity } = need
    return line.issued_quantity > 0
      ? { ...line, planned_quantity }
      : { ...line, planned_quantity, ...plannedCost(need, decimals) }
  })
  const others = stored.filter((line) => !isPlanned.has(line.product_id) && line.issued_quantity > 0)
  const lines = [...planned, ...others]
  const stock = stockOf(
    order.company_id,
    lines.map(({ product_id }) => product_id),
    date,
  )
  return lines.map((line) => shownLine(line, stock))
}

const storedLinesOf = ({ company_id, id, source_warehouse_id }: CostedOrder): NamedLine[] =>
  db.all<NamedLine>(
    `SELECT line.*, COALESCE(line.warehouse_id, ?) AS warehouse_id, product.name AS raw_material_name,
       product.sku AS raw_material_sku, product.unit AS raw_material_unit, product.item_type,
       ${COST_IN_YEAR('product')} AS standard_cost, warehouse.name AS warehouse_name,
       warehouse.code AS warehouse_code, lot.lot_number
     FROM production_material_issues line
     JOIN products product ON product.id = line.product_id AND product.company_id = ?
     LEFT JOIN warehouses warehouse
       ON warehouse.id = COALESCE(line.warehouse_id, ?) AND warehouse.company_id = product.company_id
     LEFT JOIN product_lots lot ON lot.id = line.lot_id
     WHERE line.production_order_id = ? ORDER BY line.created_at, line.rowid`,
    source_warehouse_id,
    getEffectiveFiscalYear(company_id)?.id,
    company_id,
    source_warehouse_id,
    id,
  )

/** A component added to the bill after the draft was created, so the order has no stored line for it. */
const unissuedLine = (order: CostedOrder, { material, unit: _, ...need }: PlannedMaterial): NamedLine => ({
  ...need,
  id: `pmi_derived_${order.id}_${material.id}`,
  production_order_id: order.id,
  product_id: material.id,
  raw_material_name: material.name,
  raw_material_sku: material.sku,
  raw_material_unit: material.unit,
  item_type: material.item_type,
  standard_cost: material.cost_price,
  warehouse_id: order.source_warehouse_id,
  warehouse_name: order.source_warehouse_name,
  warehouse_code: order.source_warehouse_code,
  issued_quantity: 0,
  consumed_quantity: 0,
  returned_quantity: 0,
  scrap_quantity: 0,
  unit_cost: 0,
  total_cost: 0,
  used_cost: 0,
  lot_id: null,
  lot_number: null,
  status: 'PENDING',
  created_at: order.created_at,
  updated_at: order.updated_at,
})

function shownLine(line: NamedLine, stock: ReturnType<typeof stockOf>) {
  const { product_id, warehouse_id } = line
  const planned_quantity = round(line.planned_quantity, 4)
  const remaining_to_issue = Math.max(0, round(planned_quantity - netIssued(line), 4))
  const available = (warehouseId?: string | null) =>
    round(availableOf(line, remaining_to_issue, stock(product_id, warehouseId)), 4)
  const warehouse_available_quantity = available(warehouse_id)
  const { shortage_quantity, availability_status } = availabilityOf(
    remaining_to_issue,
    warehouse_available_quantity,
  )
  return {
    ...line,
    planned_quantity,
    issued_quantity: round(line.issued_quantity, 4),
    consumed_quantity: round(line.consumed_quantity, 4),
    remaining_to_issue,
    warehouse_available_quantity,
    total_company_stock: available(),
    shortage_quantity: round(shortage_quantity, 4),
    availability_status,
    status: lineStatus({ ...line, planned_quantity }),
  }
}

/** How many finished pieces the issued materials are enough for. The scarcest planned material decides. */
export function coveredQuantity(lines: readonly OrderMaterialLine[], target: number): number {
  const covered = lines
    .filter(({ planned_quantity }) => planned_quantity > 0)
    .map((line) => (netIssued(line) / line.planned_quantity) * target)
  return covered.length > 0 ? round(Math.min(...covered), 4) : target
}
