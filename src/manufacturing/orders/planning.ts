import { nowUtc } from '../../../core/dates.ts'
import { numberOrZero, readNumber } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { auditChange } from '../../audit/changes.ts'
import { companyToday, getCompanyLocalizationConfig } from '../../company/localization.ts'
import { generateNextDocNumber } from '../../company/numbering.ts'
import { db } from '../../db/connections.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { businessDate } from '../../http/dates.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { defaultWarehouse } from '../../ledger/chart/linked.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { logInventoryAudit } from '../../stock/inventoryAudit.ts'
import type { Product } from '../../stock/products/products.ts'
import { assertExact } from '../../stock/writer.ts'
import { recordEvent } from '../audit.ts'
import { type BomView, getBom } from '../bills/bills.ts'
import { requireCostingInput } from '../costing/inputs.ts'
import { newRecordId } from '../records.ts'
import { readField, readTextField } from '../requests.ts'
import { plannedCost } from './materials.ts'
import { type ProductionOrderDetails, requireProductionOrder } from './orders.ts'
import { type OrderUnit, orderUnit } from './units.ts'

const QUANTITY_NAMES = ['targetQuantity', 'plannedQuantity', 'quantity']

/** Creates a draft order from a bill. It affects neither stock nor ledger. */
export function createProductionOrder(ctx: Ctx, params: RequestData): ProductionOrderDetails {
  const { companyId } = ctx
  const startDate = sentStartDate(params) ?? nowUtc().slice(0, 10)
  assertOpenFor(ctx, 'PRODUCTION_PLAN', startDate)
  const bill = billFor(companyId, params)
  if (!bill) throw new Refusal('يجب تحديد شجرة مواد (BOM) معتمدة ونشطة لإنشاء أمر الإنتاج.')
  if (!bill.is_active)
    throw new Refusal('شجرة المواد المحددة معطلة حالياً. يرجى تفعيل شجرة المواد قبل إنشاء أمر الإنتاج.')
  const unit = orderUnit(productOf(bill), bill.output_unit, {
    quantity: quantityOf(readField(params, ...QUANTITY_NAMES)),
    unit: readTextField(params, 'productionUnit', 'unit'),
    packQuantity: numberOrZero(readField(params, 'packQuantity')),
  })
  const destination =
    warehouseNamed(companyId, params, 'destinationWarehouseId', 'warehouseId') ??
    defaultWarehouse(companyId)?.id ??
    null
  const plan = {
    ...planOf(bill, unit),
    ...datesOf(startDate, sentEndDate(params) ?? null),
    ...warehousesOf(destination, warehouseNamed(companyId, params, 'sourceWarehouseId') ?? destination),
    notes: textOf(params.notes),
  }
  const id = newRecordId('production_orders')
  db.transaction(() => {
    const orderNumber = nextOrderNumber(companyId)
    insertRow('production_orders', {
      id,
      company_id: companyId,
      order_number: orderNumber,
      ...plan,
      status: 'DRAFT',
    })
    planMaterials(companyId, id)
    const { bom_version: bomVersion, target_quantity: targetQuantity } = plan
    const details = { orderNumber, bomVersion, targetQuantity }
    recordEvent(ctx, 'PROD_ORDER_CREATE', 'production_order', id, details)
  })
  return requireProductionOrder(companyId, id)
}

/**
 * Changes a draft. Fields missing from the request stay, but materials and costs are planned again from the
 * bill.
 */
export function updateProductionOrder(ctx: Ctx, id: string, data: RequestData): ProductionOrderDetails {
  const { companyId } = ctx
  const order = requireProductionOrder(companyId, id)
  if (order.status !== 'DRAFT') {
    throw new Refusal(
      `لا يمكن تعديل أمر إنتاج بحالة (${order.status}). التعديل متاح فقط للأوامر في حالة مسودة (DRAFT).`,
    )
  }
  const bill = getBom(companyId, readTextField(data, 'bomId', 'recipeId') || order.bom_id)
  if (!bill) throw new Refusal('شجرة المواد (BOM) غير موجودة.')
  if (!bill.is_active) throw new Refusal('شجرة المواد المحددة معطلة حالياً.')
  const quantitySent = readField(data, ...QUANTITY_NAMES)
  const quantity = quantityOf(quantitySent === undefined ? order.target_quantity : quantitySent)
  const destination =
    warehouseNamed(companyId, data, 'destinationWarehouseId', 'warehouseId') ?? order.destination_warehouse_id
  const plan = {
    ...planOf(bill, orderUnit(productOf(bill), bill.output_unit, { quantity })),
    ...datesOf(sentStartDate(data) ?? order.start_date, sentEndDate(data) ?? order.end_date),
    ...warehousesOf(
      destination,
      warehouseNamed(companyId, data, 'sourceWarehouseId') ?? order.source_warehouse_id ?? destination,
    ),
    notes: data.notes === undefined ? order.notes : textOf(data.notes),
  }
  const change = { action: 'PROD_ORDER_UPDATE', module: 'MANUFACTURING', entityType: 'production_order' }
  auditChange(ctx, { ...change, entityId: id }, () => {
    updateRow('production_orders', id, plan)
    planMaterials(companyId, id)
    const details = { orderNumber: order.order_number, targetQuantity: quantity }
    logInventoryAudit(ctx, 'PROD_ORDER_UPDATE', 'production_order', id, details)
  })
  return requireProductionOrder(companyId, id)
}

/** The bill named in the request, or the newest active bill of the named product. */
function billFor(companyId: string, params: RequestData): BomView | undefined {
  const bomId = readTextField(params, 'bomId', 'recipeId')
  if (bomId) return getBom(companyId, bomId)
  const newest = db.get<{ id: string }>(
    `SELECT id FROM boms WHERE company_id = ? AND finished_product_id = ? AND is_active = 1
     ORDER BY created_at DESC, rowid DESC LIMIT 1`,
    companyId,
    readTextField(params, 'productId'),
  )
  return newest && getBom(companyId, newest.id)
}

const productOf = ({ company_id, finished_product_id }: BomView): Product =>
  findOwned<Product>('products', company_id, finished_product_id) as Product

function quantityOf(value: unknown): number {
  const quantity = value === '' ? 0 : readNumber(value)
  if (quantity > 0) return quantity
  throw new Refusal('الكمية المستهدفة للإنتاج يجب أن تكون رقماً أكبر من الصفر.')
}

const sentStartDate = (data: RequestData) =>
  businessDate(readTextField(data, 'startDate', 'productionDate', 'orderDate'))
const sentEndDate = (data: RequestData) =>
  businessDate(readTextField(data, 'endDate', 'plannedCompletionDate', 'dueDate'))

/** The id of the warehouse named in the request, or undefined. */
function warehouseNamed(companyId: string, data: RequestData, ...names: string[]): string | undefined {
  const id = readTextField(data, ...names)
  return id
    ? requireOwned<{ id: string }>('warehouses', companyId, id, 'المستودع المحدد غير موجود.').id
    : undefined
}

function datesOf(start: string, end: string | null) {
  if (end && end < start) throw new Refusal('تاريخ الإتمام المستهدف لا يمكن أن يسبق تاريخ بدء التشغيل.')
  return { start_date: start, planned_start_date: start, end_date: end, planned_completion_date: end }
}

const warehousesOf = (destination: string | null, source: string | null) => ({
  warehouse_id: destination,
  destination_warehouse_id: destination,
  source_warehouse_id: source,
})

/** The fields that an order takes over from its bill. */
function planOf(bill: BomView, { quantity, production_unit, pack_quantity }: OrderUnit) {
  const costs = [
    bill.direct_materials_cost,
    bill.packaging_cost,
    bill.scrap_cost,
    bill.direct_labor_cost,
    bill.manufacturing_overhead_cost,
  ]
  const total_cost = costs.reduce((sum, cost) => sum + cost, 0) * (quantity / (bill.yield_quantity || 1))
  assertExact(quantity, total_cost / quantity)
  return {
    bom_id: bill.id,
    bom_version: bill.version || '1.0',
    product_id: bill.finished_product_id,
    cost_center_id: bill.cost_center_id,
    target_quantity: quantity,
    production_unit,
    pack_quantity,
    total_cost,
  }
}

/** Replaces the order's material lines with what its bill plans today. */
export function planMaterials(companyId: string, orderId: string): void {
  const { order, plan, decimals } = requireCostingInput(companyId, orderId)
  db.run('DELETE FROM production_material_issues WHERE production_order_id = ?', orderId)
  for (const need of plan) {
    const { material, unit: _, ...planned } = need
    insertRow('production_material_issues', {
      id: newRecordId('production_material_issues'),
      production_order_id: orderId,
      product_id: material.id,
      warehouse_id: order.source_warehouse_id,
      ...planned,
      ...plannedCost(need, decimals),
      status: 'PENDING',
    })
  }
}

/** Order numbers contain today's date in the company's time zone. */
function nextOrderNumber(companyId: string): string {
  const { productionPrefix } = getCompanyLocalizationConfig(companyId)
  const today = companyToday(companyId).replaceAll('-', '')
  return generateNextDocNumber(companyId, 'production_orders', 'order_number', productionPrefix, today)
}
