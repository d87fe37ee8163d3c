import { numberOrZero, round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { LongList } from '../../db/longList.ts'
import { and, equal, type SqlClause } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { type CostedOrder, loadOrderCostingInputs, type OrderCostingInput } from '../costing/inputs.ts'
import {
  costFigures,
  costOrder,
  type ProductionOrderFigures,
  withAnswerNames,
} from '../costing/orderCosting.ts'
import { MISSING_ORDER } from '../movementPoster.ts'
import type {
  FinishedGoodsReceipt,
  ProductionCostVariance,
  ProductionMaterialReturn,
  ProductionOrder,
  ProductionScrapLog,
  QcInspection,
} from '../records.ts'
import { TOLERANCE } from '../requests.ts'
import { ordersOfYear } from './activeOrders.ts'
import { coveredQuantity, materialLinesOf, netIssued } from './materials.ts'

export interface OrderFilters {
  status?: string
  productId?: string
  bomId?: string
  /** Matches the source or the destination warehouse. */
  warehouseId?: string
  /** `ALL` for every year; by default the effective fiscal year. */
  fiscalYearId?: string
}

export type ProductionOrderSummary = ReturnType<typeof summaryOf>
export type ProductionOrderDetails = NonNullable<ReturnType<typeof getProductionOrder>>

/**
 * The orders of a year with their costing, the latest first. The number of queries does not grow with the
 * number of orders.
 */
export function orderList(companyId: string, filters: OrderFilters = {}): LongList<ProductionOrderSummary> {
  const { status, productId, bomId, warehouseId, fiscalYearId } = filters
  const year = getEffectiveFiscalYear(companyId, fiscalYearId)
  return new LongList({
    table: 'production_orders',
    by: 'created_at',
    scope: and(
      { sql: 'company_id = ?', params: [companyId] },
      year && ordersOfYear(year, 'production_orders'),
    ),
    filters: [
      equal('status', status),
      equal('product_id', productId),
      equal('bom_id', bomId),
      warehouseId
        ? { sql: '? IN (warehouse_id, source_warehouse_id, destination_warehouse_id)', params: [warehouseId] }
        : undefined,
    ],
    size: 50,
    read: (where) => readOrders(companyId, where),
  })
}

export const getProductionOrders = (...args: Parameters<typeof orderList>): ProductionOrderSummary[] =>
  orderList(...args).all()

function readOrders(companyId: string, { sql, params }: SqlClause): ProductionOrderSummary[] {
  const found = db.all<{ id: string }>(
    `SELECT id FROM production_orders WHERE ${sql} ORDER BY created_at DESC, rowid DESC`,
    ...params,
  )
  const inputs = loadOrderCostingInputs(
    companyId,
    found.map(({ id }) => id),
  )
  return found.flatMap(({ id }) => {
    const input = inputs.get(id)
    return input ? [summaryOf(input)] : []
  })
}

const NOT_STARTED = ['DRAFT', 'RELEASED']

function summaryOf(input: OrderCostingInput) {
  const { order, lines } = input
  const costing = withAnswerNames(costFigures(input))
  const issued = lines.reduce((sum, { issued_quantity }) => sum + issued_quantity, 0)
  return Object.assign(addFigures(order, costing), {
    total_cost: NOT_STARTED.includes(order.status)
      ? costing.plannedTotalCost
      : costing.totalActualProductionCost,
    materials_count: lines.length,
    total_materials_issued: issued,
    has_issued_materials: issued > TOLERANCE,
  })
}

/**
 * Fields that the list and a single order have in common. Changes the row itself, because copying thousands
 * of rows is slow.
 */
function addFigures<Costing extends ProductionOrderFigures>(order: CostedOrder, costing: Costing) {
  const target = numberOrZero(order.target_quantity)
  const produced = numberOrZero(order.produced_quantity)
  const material = costing.actualDirectMaterialCost
  const scrap = costing.actualScrapCost
  return Object.assign(order, {
    bom_output_unit: order.bom_output_unit || 'kg',
    destination_warehouse_id: order.destination_warehouse_id || order.warehouse_id,
    material_cost: material,
    actual_material_cost: material,
    direct_materials_cost: material,
    scrap_cost: scrap,
    actual_scrap_cost: scrap,
    remaining_quantity: Math.max(0, target - produced),
    progress_percentage: target > 0 ? Math.min(100, round((produced / target) * 100, 0)) : 0,
    costing,
  })
}

/**
 * An order with all its details; every movement returns it. `date` is the day for the stock of its materials.
 */
export function getProductionOrder(companyId: string, id: string, date?: string) {
  const input = loadOrderCostingInputs(companyId, [id]).get(id)
  if (!input) return undefined
  const { order, allocations } = input
  const costing = costOrder(input)
  const materialIssues = materialLinesOf(input, date)
  const covered = coveredQuantity(materialIssues, numberOrZero(order.target_quantity))
  const sumOf = (quantity: (line: (typeof materialIssues)[number]) => number) =>
    materialIssues.reduce((sum, line) => sum + quantity(line), 0)
  return {
    ...addFigures(order, costing),
    direct_labor_cost: costing.actualLaborCost,
    manufacturing_overhead_cost: costing.actualTotalOverheadCost,
    packaging_cost: costing.actualPackagingCost,
    other_costs: costing.actualOtherDirectCost,
    cost_status: costing.costStatus,
    cost_status_label: costing.costStatusLabel,
    total_materials_planned: sumOf(({ planned_quantity }) => planned_quantity),
    total_materials_issued: sumOf(({ issued_quantity }) => issued_quantity),
    has_issued_materials: sumOf(netIssued) > TOLERANCE,
    max_authorized_produced: covered,
    max_receivable_quantity: Math.max(0, round(covered - numberOrZero(order.produced_quantity), 4)),
    materialIssues,
    ...historyOf(id),
    costAllocations: allocations,
  }
}

export function requireProductionOrder(companyId: string, id: string): ProductionOrderDetails {
  const order = getProductionOrder(companyId, id)
  if (!order) throw new Refusal(MISSING_ORDER)
  return order
}

const PRODUCT = 'product.name AS product_name, product.sku AS product_sku, product.unit AS product_unit'
const WITH_PRODUCT = 'LEFT JOIN products product ON product.id = own.product_id'
const WITH_WAREHOUSE = 'LEFT JOIN warehouses warehouse ON warehouse.id = own.warehouse_id'

interface ProductColumns {
  product_name: string | null
  product_sku: string | null
  product_unit: string | null
}

/** Receipts, returns, scrap, inspections and variances, each the latest first. */
function historyOf(orderId: string) {
  const rows = <Row>(select: string, from: string, stamp: string) =>
    db.all<Row>(
      `SELECT own.*${select} FROM ${from} WHERE own.production_order_id = ? ORDER BY own.${stamp} DESC, own.rowid DESC`,
      orderId,
    )
  return {
    receipts: rows<FinishedGoodsReceipt & { warehouse_name: string | null; received_by_name: string | null }>(
      ', warehouse.name AS warehouse_name, user.name AS received_by_name',
      `production_finished_goods_receipts own ${WITH_WAREHOUSE} LEFT JOIN users user ON user.id = own.received_by`,
      'received_at',
    ),
    materialReturns: rows<
      ProductionMaterialReturn &
        ProductColumns & { warehouse_name: string | null; returned_by_name: string | null }
    >(
      `, ${PRODUCT}, warehouse.name AS warehouse_name, user.name AS returned_by_name`,
      `production_material_returns own ${WITH_PRODUCT} ${WITH_WAREHOUSE}
       LEFT JOIN users user ON user.id = own.returned_by`,
      'returned_at',
    ),
    scrapLogs: rows<ProductionScrapLog & ProductColumns & { reported_by_name: string | null }>(
      `, ${PRODUCT}, user.name AS reported_by_name`,
      `production_scrap_logs own ${WITH_PRODUCT} LEFT JOIN users user ON user.id = own.reported_by`,
      'created_at',
    ),
    inspections: rows<QcInspection & { inspector_name: string | null }>(
      ', user.name AS inspector_name',
      'qc_inspections own LEFT JOIN users user ON user.id = own.inspector_id',
      'inspected_at',
    ),
    variances: rows<ProductionCostVariance>('', 'production_cost_variances own', 'calculated_at'),
  }
}

/** Adds amounts to stored figures of an order. No figure falls below 0. */
export function addToOrder(orderId: string, amounts: Partial<Record<OrderFigure, number>>): void {
  const columns = Object.keys(amounts) as OrderFigure[]
  const changes = columns.map((column) => `${column} = MAX(0, COALESCE(${column}, 0) + ?)`)
  db.run(
    `UPDATE production_orders SET ${changes.join(', ')}, updated_at = datetime('now') WHERE id = ?`,
    ...columns.map((column) => amounts[column]),
    orderId,
  )
}

export type OrderFigure = Extract<keyof ProductionOrder, `${string}_cost` | `actual_${string}_hours`>
