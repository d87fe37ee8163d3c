import { numberOrZero } from '../../../core/numbers.ts'
import { findOwned } from '../../db/owned.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import type { Warehouse } from '../../stock/warehouses/warehouses.ts'
import { getBom } from '../bills/bills.ts'
import { billComponents, loadOrderCostingInputs } from '../costing/inputs.ts'
import { type PlannedMaterial, planByBill } from '../costing/plan.ts'
import { readField, readTextField } from '../requests.ts'
import { stockOf } from '../stock.ts'
import { availabilityOf, availableOf } from './materials.ts'

export type MaterialRequirements = ReturnType<typeof calculateMaterialRequirements>

/**
 * The materials for a quantity of a bill, or for an order, compared with the stock of one warehouse or of the
 * company. Stock is the larger of today's and that on the start date, because production may be entered late,
 * after a stock count or in a new year.
 */
export function calculateMaterialRequirements(companyId: string, params: RequestData) {
  const orderId = readTextField(params, 'orderId')
  const { order, plan } = loadOrderCostingInputs(companyId, [orderId]).get(orderId) ?? {}
  const bomId = order?.bom_id ?? readTextField(params, 'bomId')
  if (!bomId) throw new Refusal('يجب تحديد شجرة المواد (BOM) لحساب احتياجات المواد الخام.')
  const bill = getBom(companyId, bomId)
  if (!bill) throw new Refusal('شجرة المواد (BOM) غير موجودة.')

  const warehouseId =
    readTextField(params, 'sourceWarehouseId', 'warehouseId') ||
    order?.source_warehouse_id ||
    order?.warehouse_id ||
    null
  const warehouse = findOwned<Warehouse>('warehouses', companyId, warehouseId)
  const yield_quantity = bill.yield_quantity || 1
  const quantitySent = numberOrZero(
    order?.target_quantity ?? readField(params, 'plannedQuantity', 'quantity'),
  )
  const planned_quantity = quantitySent > 0 ? quantitySent : yield_quantity
  const scale_ratio = planned_quantity / yield_quantity

  const needs = (plan ?? planByBill(billComponents(bill), scale_ratio)).toSorted(packagingLast)
  const materialIds = needs.map(({ material }) => material.id)
  const startDate = order?.start_date || readTextField(params, 'startDate') || undefined
  const stockNow = stockOf(companyId, materialIds)
  const stockAtStart = stockOf(companyId, materialIds, startDate)
  const stock: typeof stockNow = (...goods) => Math.max(stockNow(...goods), stockAtStart(...goods))
  const components = needs.map((need) => {
    const { material } = need
    const needed = need.planned_base_quantity + need.planned_scrap_quantity
    const inCompany = availableOf(material, needed, stock(material.id))
    const available = warehouseId ? availableOf(material, needed, stock(material.id, warehouseId)) : inCompany
    return {
      ...requirementOf(need, scale_ratio),
      warehouse_id: warehouseId,
      warehouse_name: warehouse?.name ?? 'كافة المستودعات',
      warehouse_available_quantity: available,
      total_company_stock: inCompany,
      ...availabilityOf(needed, available),
    }
  })
  const total = (cost: (component: (typeof components)[number]) => number) =>
    components.reduce((sum, component) => sum + cost(component), 0)
  const packaging = total((component) => (component.is_packaging ? component.base_material_cost : 0))
  const materials = total((component) => (component.is_packaging ? 0 : component.base_material_cost))
  const scrap = total(({ scrap_cost }) => scrap_cost)
  const short = components.filter(({ shortage_quantity }) => shortage_quantity > 0)
  return {
    bom_id: bill.id,
    bom_name: bill.name,
    bom_code: bill.code,
    bom_version: bill.version,
    planned_quantity,
    yield_quantity,
    output_unit: bill.output_unit,
    yield_unit: bill.output_unit,
    scale_ratio,
    warehouse_id: warehouseId,
    warehouse_name: warehouse?.name ?? null,
    has_shortage: short.length > 0,
    shortage_items_count: short.length,
    total_components: components.length,
    direct_materials_cost: materials,
    total_material_cost: materials,
    packaging_cost: packaging,
    total_packaging_cost: packaging,
    scrap_cost: scrap,
    total_scrap_cost: scrap,
    total_gross_material_cost: materials + packaging + scrap,
    components,
  }
}

const packagingLast = (one: PlannedMaterial, other: PlannedMaterial): number =>
  Number(one.item_category === 'PACKAGING') - Number(other.item_category === 'PACKAGING')

function requirementOf({ material, unit, item_category, ...planned }: PlannedMaterial, scale_ratio: number) {
  const { planned_base_quantity: base, planned_scrap_quantity: scrap } = planned
  const { id, name, sku, item_type, cost_price: unit_cost } = material
  const base_material_cost = base * unit_cost
  const scrap_cost = scrap * unit_cost
  return {
    product_id: id,
    name,
    sku,
    unit: unit || material.unit,
    item_category: item_category || 'MATERIAL',
    is_packaging: [item_category, item_type].some((category) => category?.toUpperCase() === 'PACKAGING'),
    batch_quantity: base / scale_ratio,
    scale_ratio,
    base_quantity: base,
    // The average over all lines that name the product.
    scrap_percentage: base > 0 ? (scrap / base) * 100 : 0,
    planned_scrap_quantity: scrap,
    required_quantity: base + scrap,
    unit_cost,
    base_material_cost,
    total_cost: base_material_cost,
    scrap_cost,
    gross_total_cost: base_material_cost + scrap_cost,
  }
}
