import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import type { CostedOrder } from '../costing/inputs.ts'
import type { MaterialLineStatus, ProductionMaterialLine } from '../records.ts'
import { TOLERANCE } from '../requests.ts'
import { stockOf } from '../stock.ts'

/** A component as a bill names it. */
interface Component {
  raw_material_id: string
  quantity: number
  scrap_percentage: number
  notes: string | null
}

/** The same with the scrap of a batch as a quantity. */
export type Need<Line extends Component = Component> = Line & { scrap_quantity: number }

/** What a batch needs of each product. A bill may name one in several lines; it is issued and tested as one. */
export function needsOf<Line extends Component>(components: readonly Line[]): Need<Line>[] {
  const needs = new Map<string, Need<Line>>()
  for (const component of components) {
    const scrap = (component.quantity * (component.scrap_percentage || 0)) / 100
    const known = needs.get(component.raw_material_id)
    needs.set(component.raw_material_id, {
      ...(known ?? component),
      quantity: (known?.quantity ?? 0) + component.quantity,
      scrap_quantity: (known?.scrap_quantity ?? 0) + scrap,
      notes: known?.notes || component.notes,
    })
  }
  return [...needs.values()]
}

/** What an order plans of a product, with its scrap, for so many batches. */
export const plannedQuantity = ({ quantity, scrap_quantity }: Need, batches: number): number =>
  round((quantity + scrap_quantity) * batches, 4)

type Quantities = Pick<ProductionMaterialLine, 'issued_quantity' | 'returned_quantity'>

/** What an order has been issued and has not sent back. */
export const netIssued = ({ issued_quantity, returned_quantity }: Quantities): number =>
  Math.max(0, round(issued_quantity - returned_quantity, 4))

/** What of that still lies in production: scrap does not. */
export const openQuantity = (line: Quantities & Pick<ProductionMaterialLine, 'scrap_quantity'>): number =>
  Math.max(0, round(netIssued(line) - line.scrap_quantity, 4))

export function lineStatus(line: Quantities & { planned_quantity: number }): MaterialLineStatus {
  const issued = netIssued(line)
  if (issued <= TOLERANCE) return 'PENDING'
  return issued >= line.planned_quantity - TOLERANCE ? 'COMPLETED' : 'PARTIAL'
}

/** How far stock falls short of what is needed of it. */
export function availabilityOf(needed: number, available: number) {
  const missing = needed - available
  if (missing <= TOLERANCE) return { shortage_quantity: 0, availability_status: 'AVAILABLE' } as const
  const availability_status = available > 0 ? 'PARTIAL_SHORTAGE' : 'OUT_OF_STOCK'
  return { shortage_quantity: missing, availability_status } as const
}

interface NamedComponent extends Component {
  id: string
  raw_material_name: string
  raw_material_sku: string | null
  raw_material_unit: string | null
  standard_cost: number
}

/** A stored line with the names of what it points to. */
interface NamedLine extends ProductionMaterialLine {
  raw_material_name: string
  raw_material_sku: string | null
  raw_material_unit: string | null
  standard_cost: number
  warehouse_name: string | null
  warehouse_code: string | null
  lot_number: string | null
}

export type OrderMaterialLine = ReturnType<typeof shownLine>

/**
 * The materials of an order: what its bill needs today, in the order in which that was entered, then whatever else has
 * been issued.
 */
export function materialLinesOf(order: CostedOrder): OrderMaterialLine[] {
  const needs = needsOf(componentsOf(order))
  const stored = linesOf(order)
  const lineOf = new Map(stored.toReversed().map((line) => [line.product_id, line]))
  const needed = new Set(needs.map(({ raw_material_id }) => raw_material_id))
  const batches = order.target_quantity / (order.bom_yield_quantity || 1)
  const planned = needs.map((need) => ({
    ...(lineOf.get(need.raw_material_id) ?? unissuedLine(order, need)),
    planned_quantity: plannedQuantity(need, batches),
    unit_cost: need.standard_cost,
    total_cost: round(plannedQuantity(need, batches) * need.standard_cost),
  }))
  const lines = [...planned, ...stored.filter(({ product_id }) => !needed.has(product_id))]
  const stock = stockOf(
    order.company_id,
    lines.map(({ product_id }) => product_id),
  )
  return lines.map((line) => shownLine(line, stock))
}

const componentsOf = ({ company_id, bom_id }: CostedOrder): NamedComponent[] =>
  db.all<NamedComponent>(
    `SELECT item.*, product.name AS raw_material_name, product.sku AS raw_material_sku,
       product.unit AS raw_material_unit, COALESCE(product.cost_price, 0) AS standard_cost
     FROM bom_items item JOIN products product ON product.id = item.raw_material_id AND product.company_id = ?
     WHERE item.bom_id = ? ORDER BY item.rowid`,
    company_id,
    bom_id,
  )

const linesOf = ({ company_id, id, source_warehouse_id }: CostedOrder): NamedLine[] =>
  db.all<NamedLine>(
    `SELECT line.*, COALESCE(line.warehouse_id, ?) AS warehouse_id, product.name AS raw_material_name,
       product.sku AS raw_material_sku, product.unit AS raw_material_unit,
       COALESCE(product.cost_price, 0) AS standard_cost, warehouse.name AS warehouse_name,
       warehouse.code AS warehouse_code, lot.lot_number
     FROM production_material_issues line
     JOIN products product ON product.id = line.product_id AND product.company_id = ?
     LEFT JOIN warehouses warehouse
       ON warehouse.id = COALESCE(line.warehouse_id, ?) AND warehouse.company_id = product.company_id
     LEFT JOIN product_lots lot ON lot.id = line.lot_id
     WHERE line.production_order_id = ? ORDER BY line.created_at, line.rowid`,
    source_warehouse_id,
    company_id,
    source_warehouse_id,
    id,
  )

/** A component that the bill has got since the order was planned. */
const unissuedLine = (order: CostedOrder, need: NamedComponent): NamedLine => ({
  id: `pmi_derived_${need.id}`,
  production_order_id: order.id,
  product_id: need.raw_material_id,
  raw_material_name: need.raw_material_name,
  raw_material_sku: need.raw_material_sku,
  raw_material_unit: need.raw_material_unit,
  standard_cost: need.standard_cost,
  warehouse_id: order.source_warehouse_id,
  warehouse_name: order.source_warehouse_name,
  warehouse_code: order.source_warehouse_code,
  planned_quantity: 0,
  issued_quantity: 0,
  consumed_quantity: 0,
  returned_quantity: 0,
  scrap_quantity: 0,
  unit_cost: 0,
  total_cost: 0,
  lot_id: null,
  lot_number: null,
  status: 'PENDING',
  notes: need.notes,
  created_at: order.created_at,
  updated_at: order.updated_at,
})

function shownLine(line: NamedLine, stock: ReturnType<typeof stockOf>) {
  const { product_id, warehouse_id } = line
  const planned_quantity = round(line.planned_quantity, 4)
  const remaining_to_issue = Math.max(0, round(planned_quantity - netIssued(line), 4))
  const warehouse_available_quantity = round(stock(product_id, warehouse_id), 4)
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
    total_company_stock: round(stock(product_id), 4),
    shortage_quantity: round(shortage_quantity, 4),
    availability_status,
    status: lineStatus({ ...line, planned_quantity }),
  }
}

/** How much can be made of what has been issued. The scarcest material tells it; one that is not planned says nothing. */
export function coveredQuantity(lines: readonly OrderMaterialLine[], target: number): number {
  const covered = lines
    .filter(({ planned_quantity }) => planned_quantity > 0)
    .map((line) => (netIssued(line) / line.planned_quantity) * target)
  return covered.length > 0 ? round(Math.min(...covered), 4) : target
}
