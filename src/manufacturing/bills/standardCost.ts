import { numberOrZero, positiveOrZero, readNumber, roundWithoutEpsilon } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { inList } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import type { Product } from '../../stock/products/products.ts'
import { COST_IN_YEAR, type CostYear } from '../../stock/yearCosts.ts'
import type { Bom, CostCenter } from '../records.ts'
import { readField } from '../requests.ts'

/** The fields of a bill that its cost depends on. A bill that is still being typed has only some of them. */
export interface CostedBill {
  id?: string
  code?: string
  name?: string
  finished_product_id?: string
  version?: string | null
  output_unit?: string | null
  yield_quantity?: unknown
  labor_cost?: unknown
  overhead_cost?: unknown
  standard_labor_hours?: unknown
  standard_machine_hours?: unknown
  cost_center_id?: string | null
  /** From here to `allocation_basis`: copied from the cost centre. */
  hourly_labor_rate?: unknown
  hourly_machine_rate?: unknown
  overhead_rate_per_hour?: unknown
  allocation_basis?: string | null
  other_direct_cost?: unknown
  other_cost?: unknown
  /** Sale value of a batch's scrap. */
  recoverable_scrap?: unknown
  items?: readonly RequestData[]
}

export interface CostedComponent {
  quantity: number
  scrap_percentage: number
  item_category: string
  item_type: string
  unit_cost: number
}

export type BomStandardCost = ReturnType<typeof standardCostOf>

const roundCost = (value: number): number => roundWithoutEpsilon(value, 4)

/** The cost of a batch and of one unit. Totals are sums of the rounded parts. */
export function standardCostOf(bill: CostedBill, components: readonly CostedComponent[]) {
  const yieldQuantity = positiveOrZero(bill.yield_quantity) || 1
  const { material, packaging, scrap, scrapQuantity, hasFreeMaterial } = sumComponents(components)
  const materials = roundCost(material + packaging)
  const labor = roundCost(laborOf(bill))
  const overhead = roundCost(overheadOf(bill, yieldQuantity))
  const other = roundCost(numberOrZero(bill.other_direct_cost) || numberOrZero(bill.other_cost))
  const recoverable = roundCost(numberOrZero(bill.recoverable_scrap))
  const total = roundCost(material + packaging + scrap + labor + overhead + other - recoverable)
  const unitCost = roundCost(total / yieldQuantity)
  return {
    bomId: bill.id,
    bomCode: bill.code,
    bomName: bill.name,
    bomVersion: bill.version || '1.0',
    finishedProductId: bill.finished_product_id,
    yieldQuantity,
    outputUnit: bill.output_unit || 'kg',
    direct_materials_cost: material,
    directMaterialsCost: material,
    rawMaterialCost: material,
    materialCost: material,
    totalDirectMaterialsCost: material,
    packaging_cost: packaging,
    packagingCost: packaging,
    scrap_cost: scrap,
    scrapCost: scrap,
    plannedScrapCost: scrap,
    scrapQuantity,
    plannedScrapQuantity: scrapQuantity,
    totalMaterialsWithPackagingCost: materials,
    direct_labor_cost: labor,
    directLaborCost: labor,
    manufacturing_overhead_cost: overhead,
    manufacturingOverheadCost: overhead,
    other_costs: other,
    otherEligibleProductionCost: other,
    recoverableScrapAdjustment: recoverable,
    totalBatchManufacturingCost: total,
    totalCost: total,
    totalManufacturingUnitCost: unitCost,
    unitCost,
    warning: warningOf(components.length, hasFreeMaterial && materials === 0, total),
    itemsCount: components.length,
  }
}

function sumComponents(components: readonly CostedComponent[]) {
  const sums = { material: 0, packaging: 0, scrap: 0, scrapQuantity: 0 }
  for (const { quantity, unit_cost, scrap_percentage, item_category, item_type } of components) {
    const isPackaging = item_category === 'PACKAGING' || item_type === 'PACKAGING'
    const scrapQuantity = (quantity * scrap_percentage) / 100
    sums[isPackaging ? 'packaging' : 'material'] += quantity * unit_cost
    sums.scrap += scrapQuantity * unit_cost
    sums.scrapQuantity += scrapQuantity
  }
  return {
    material: roundCost(sums.material),
    packaging: roundCost(sums.packaging),
    scrap: roundCost(sums.scrap),
    scrapQuantity: roundCost(sums.scrapQuantity),
    hasFreeMaterial: components.some(({ quantity, unit_cost }) => quantity > 0 && unit_cost <= 0),
  }
}

/** 0 if hours or rate are missing. */
const costOfHours = (hours: unknown, rate: unknown): number => positiveOrZero(hours) * positiveOrZero(rate)

const laborOf = (bill: CostedBill): number =>
  positiveOrZero(bill.labor_cost) || costOfHours(bill.standard_labor_hours, bill.hourly_labor_rate)

/** An overhead cost entered on the bill already includes machine costs. */
function overheadOf(bill: CostedBill, yieldQuantity: number): number {
  const { standard_labor_hours, standard_machine_hours, overhead_rate_per_hour: rate } = bill
  const drivers: Readonly<Record<string, unknown>> = {
    LABOR_HOURS: standard_labor_hours,
    MACHINE_HOURS: standard_machine_hours,
    UNITS_PRODUCED: yieldQuantity,
  }
  return (
    positiveOrZero(bill.overhead_cost) ||
    costOfHours(standard_machine_hours, bill.hourly_machine_rate) + costOfHours(drivers[basisOf(bill)], rate)
  )
}

/** What a cost centre allocates its overhead by; labour hours by default. */
export const basisOf = ({ allocation_basis }: { allocation_basis?: string | null }): string =>
  textOf(allocation_basis).toUpperCase() || 'LABOR_HOURS'

function warningOf(itemsCount: number, isFree: boolean, total: number): string | null {
  if (itemsCount === 0) return 'قائمة المواد فارغة ولا تحتوي على أي مكونات.'
  if (isFree) return 'توجد مواد خام في قائمة المواد بسعر تكلفة 0.00 بالمخازن.'
  return total <= 0 ? 'إجمالي تكلفة التصنيع المحتسبة تساوي 0.00.' : null
}

const RATES = [
  'hourly_labor_rate',
  'hourly_machine_rate',
  'overhead_rate_per_hour',
  'allocation_basis',
] as const

/**
 * Costs of stored bills by their ids. Components are costed in `year`, by default the company's active one.
 * Leaves out bills whose product was deleted.
 */
export function standardCostsOf(
  companyId: string,
  billIds: readonly string[],
  year?: CostYear,
): Map<string, BomStandardCost> {
  const bills = db.all<Bom & CostedBill>(
    `SELECT bom.*, ${RATES.map((rate) => `center.${rate}`)} FROM boms bom
     JOIN products product ON product.id = bom.finished_product_id AND product.company_id = bom.company_id
     LEFT JOIN cost_centers center ON center.id = bom.cost_center_id AND center.company_id = bom.company_id
     WHERE bom.company_id = ? AND ${inList('bom.id', billIds).sql}`,
    companyId,
    JSON.stringify(billIds),
  )
  const components = Map.groupBy(storedComponents(billIds, year), ({ bom_id }) => bom_id)
  return new Map(bills.map((bill) => [bill.id, standardCostOf(bill, components.get(bill.id) ?? [])]))
}

function storedComponents(billIds: readonly string[], year?: CostYear) {
  const { sql, params } = inList('item.bom_id', billIds)
  return db.all<CostedComponent & { bom_id: string }>(
    `SELECT item.bom_id, COALESCE(item.quantity, 0) AS quantity, item.scrap_percentage,
       COALESCE(item.item_category, 'MATERIAL') AS item_category, product.item_type,
       ${COST_IN_YEAR('product')} AS unit_cost
     FROM bom_items item JOIN products product ON product.id = item.raw_material_id
     WHERE ${sql} ORDER BY item.rowid`,
    year?.id,
    ...params,
  )
}

/**
 * Costs a stored bill, given by its id, or a bill given as an object. If the object has an id but no `items`,
 * the stored components are used.
 */
export function calculateBomAuthoritativeCosting(
  companyId: string,
  bom: string | CostedBill,
): BomStandardCost {
  if (typeof bom === 'string') {
    const stored = standardCostsOf(companyId, [bom]).get(bom)
    if (!stored) throw new Refusal('شجرة المواد (BOM) غير موجودة.')
    return stored
  }
  if (!bom) throw new Refusal('معرف شجرة المواد غير صالح.')
  const components = bom.items?.map((item) => givenComponent(companyId, item))
  return standardCostOf(withRates(companyId, bom), components ?? (bom.id ? storedComponents([bom.id]) : []))
}

function withRates(companyId: string, bill: CostedBill): CostedBill {
  if (numberOrZero(bill.hourly_labor_rate) || numberOrZero(bill.overhead_rate_per_hour)) return bill
  const center = findOwned<CostCenter>('cost_centers', companyId, bill.cost_center_id)
  return center ? { ...bill, ...Object.fromEntries(RATES.map((rate) => [rate, center[rate]])) } : bill
}

/** Type and cost missing from the item are taken from its product. */
function givenComponent(companyId: string, item: RequestData): CostedComponent {
  const sentCost = readNumber(item.material_cost_price ?? item.standard_cost ?? undefined)
  const type = textOf(item.material_item_type) || textOf(item.item_type)
  const productId = textOf(readField(item, 'rawMaterialId')) || textOf(readField(item, 'productId'))
  const product =
    Number.isNaN(sentCost) || !type ? findOwned<Product>('products', companyId, productId) : undefined
  return {
    quantity: numberOrZero(item.quantity),
    scrap_percentage: numberOrZero(readField(item, 'scrapPercentage')),
    item_category: textOf(readField(item, 'itemCategory')).toUpperCase() || 'MATERIAL',
    item_type: type || product?.item_type || 'RAW_MATERIAL',
    unit_cost: Number.isNaN(sentCost) ? numberOrZero(product?.cost_price) : sentCost,
  }
}
