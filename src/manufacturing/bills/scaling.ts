import { numberOrZero } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { withCostsOfYear } from '../../stock/yearCosts.ts'
import { productsNamed } from '../products.ts'
import { linesOf, readField } from '../requests.ts'
import { stockOf } from '../stock.ts'
import { type BomView, getBom } from './bills.ts'
import { MISSING_BILL } from './costSync.ts'

/** A component with its quantity for one batch. */
interface BatchComponent {
  product_id: string
  name: string
  sku: string
  unit: string
  standard_cost: number
  batch_quantity: number
  scrap_percentage: number
  item_category: string
  current_stock?: number
}

export type BomScalingResult = ReturnType<typeof calculateRequirements>

/**
 * Computes the materials and costs of a planned quantity, for a stored bill or for components sent with the
 * request. Nothing is rounded.
 */
export function calculateRequirements(companyId: string, params: RequestData) {
  const bill = findRequestedBill(companyId, textOf(readField(params, 'bomId')))
  const output_unit = bill?.output_unit ?? (textOf(readField(params, 'outputUnit', 'unit')) || 'kg')
  const planned_quantity = quantityOf(
    readField(params, 'plannedQuantity', 'targetQuantity'),
    bill,
    'الكمية المخططة للإنتاج يجب أن تكون أكبر من الصفر.',
  )
  const yield_quantity = quantityOf(
    readField(params, 'yieldQuantity'),
    bill,
    'كمية الدفعة القياسية يجب أن تكون أكبر من الصفر.',
  )
  const scale_ratio = planned_quantity / yield_quantity

  const given = linesOf(params.items)
  const batch =
    bill && given.length === 0 ? bill.items.map(componentOfBill) : componentsOfRequest(companyId, given)
  const components = batch.map((component) => scaleComponent(component, scale_ratio))
  const total = (value: (component: (typeof components)[number]) => number) =>
    components.reduce((sum, component) => sum + value(component), 0)
  const isPackaging = ({ item_category }: BatchComponent) => item_category.toUpperCase() === 'PACKAGING'
  const material = total((component) => (isPackaging(component) ? 0 : component.base_material_cost))
  const packaging = total((component) => (isPackaging(component) ? component.base_material_cost : 0))
  const scrap = total((component) => component.scrap_cost)
  const labor = numberOrZero(bill ? bill.labor_cost : readField(params, 'laborCost')) * scale_ratio
  const overhead = numberOrZero(bill ? bill.overhead_cost : readField(params, 'overheadCost')) * scale_ratio
  const gross = material + packaging + scrap
  const estimated = gross + labor + overhead
  return {
    planned_quantity,
    yield_quantity,
    output_unit,
    yield_unit: output_unit,
    scale_ratio,
    components,
    direct_materials_cost: material,
    total_material_cost: material,
    packaging_cost: packaging,
    total_packaging_cost: packaging,
    scrap_cost: scrap,
    total_scrap_cost: scrap,
    direct_labor_cost: labor,
    total_labor_cost: labor,
    manufacturing_overhead_cost: overhead,
    total_overhead_cost: overhead,
    other_costs: 0,
    total_gross_material_cost: gross,
    total_estimated_cost: estimated,
    cost_per_unit: estimated / planned_quantity,
  }
}

function findRequestedBill(companyId: string, bomId: string): BomView | undefined {
  const bill = bomId ? getBom(companyId, bomId) : undefined
  if (bomId && !bill) throw new Refusal(MISSING_BILL)
  return bill
}

/** A missing quantity defaults to the bill's batch; zero, or anything that is not a number, counts as 1. */
function quantityOf(sent: unknown, bill: BomView | undefined, refusal: string): number {
  const quantity = numberOrZero(sent === undefined ? bill?.yield_quantity : sent) || 1
  if (quantity < 0) throw new Refusal(refusal)
  return quantity
}

const componentOfBill = (line: BomView['items'][number]): BatchComponent => ({
  product_id: line.raw_material_id,
  name: line.raw_material_name,
  sku: line.raw_material_sku ?? '',
  unit: line.unit,
  standard_cost: line.standard_cost,
  batch_quantity: line.quantity,
  scrap_percentage: line.scrap_percentage,
  item_category: line.item_category,
})

/** Components that are not products of the company keep the data sent with them. */
function componentsOfRequest(companyId: string, lines: readonly RequestData[]): BatchComponent[] {
  const named = lines.map((line) => textOf(readField(line, 'rawMaterialId', 'productId')))
  const found = withCostsOfYear(getEffectiveFiscalYear(companyId), [
    ...productsNamed(companyId, named).values(),
  ])
  const products = new Map(found.map((product) => [product.id, product]))
  const stock = stockOf(companyId, [...products.keys()])
  return lines.map((line, position) => {
    const product = products.get(named[position] ?? '')
    return {
      product_id: named[position] ?? '',
      name: product?.name ?? (textOf(line.name) || 'مكون'),
      sku: product?.sku ?? '',
      unit: textOf(line.unit) || product?.unit || 'piece',
      standard_cost: product ? product.cost_price : numberOrZero(line.standard_cost ?? line.cost_price),
      batch_quantity: numberOrZero(line.quantity) || 1,
      scrap_percentage: numberOrZero(readField(line, 'scrapPercentage')),
      item_category: textOf(readField(line, 'itemCategory')) || 'MATERIAL',
      current_stock: product ? stock(product.id) : 0,
    }
  })
}

function scaleComponent(component: BatchComponent, scale_ratio: number) {
  const unit_cost = numberOrZero(component.standard_cost)
  const base_required_quantity = component.batch_quantity * scale_ratio
  const planned_scrap_quantity = (base_required_quantity * component.scrap_percentage) / 100
  const base_material_cost = base_required_quantity * unit_cost
  const scrap_cost = planned_scrap_quantity * unit_cost
  return {
    ...component,
    scale_ratio,
    base_required_quantity,
    planned_scrap_quantity,
    total_required_quantity: base_required_quantity + planned_scrap_quantity,
    unit_cost,
    base_material_cost,
    scrap_cost,
    total_cost: base_material_cost,
    gross_total_cost: base_material_cost + scrap_cost,
  }
}
