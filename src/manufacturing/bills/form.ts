import { numberOrZero, readNumber } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { normalizeUnit } from '../../../core/units.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import type { Product } from '../../stock/products/products.ts'
import { assertExact } from '../../stock/writer.ts'
import { namedCostCenter } from '../costCenters.ts'
import { productsNamed } from '../products.ts'
import type { Bom, BomItem, ItemCategory, OutputUnit } from '../records.ts'
import { linesOf, readField } from '../requests.ts'

const UNIT_NAMES: Readonly<Record<OutputUnit, string>> = { kg: 'كيلوجرام', piece: 'قطعة' }

type ComponentRow = Omit<BomItem, 'id' | 'bom_id'>

/** Reads a bill from a request. Fields missing from the request keep their value from `stored`. */
export function readBill(companyId: string, data: RequestData, stored?: Bom) {
  const product = readProduct(companyId, data, stored)
  const name = data.name == null && stored ? stored.name : textOf(data.name)
  if (!name) throw new Refusal('اسم شجرة المنتج مطلوب ولا يمكن تركه فارغاً.')
  const items = data.items === undefined && stored ? storedItems(stored.id) : linesOf(data.items)
  if (items.length === 0) throw new Refusal('يجب إضافة مكون واحد على الأقل في شجرة المنتج.')

  const numberSent = (field: string, kept: number | undefined): number =>
    numberOrZero(readField(data, field) ?? kept)
  const textSent = (field: string, kept: string | null): string | null => {
    const value = readField(data, field)
    return value === undefined ? kept : textOf(value) || null
  }
  const isActive = readField(data, 'isActive')
  const header = {
    name,
    finished_product_id: product.id,
    yield_quantity: readYield(readField(data, 'yieldQuantity') ?? stored?.yield_quantity ?? 1),
    output_unit: readUnit(data, product, stored),
    labor_cost: numberSent('laborCost', stored?.labor_cost),
    overhead_cost: numberSent('overheadCost', stored?.overhead_cost),
    standard_labor_hours: numberSent('standardLaborHours', stored?.standard_labor_hours),
    standard_machine_hours: numberSent('standardMachineHours', stored?.standard_machine_hours),
    version: textOf(data.version) || stored?.version || '1.0',
    effective_from: textSent('effectiveFrom', stored?.effective_from ?? null),
    effective_to: textSent('effectiveTo', stored?.effective_to ?? null),
    cost_center_id: readCostCenter(companyId, data, stored),
    notes: textSent('notes', stored?.notes ?? null) ?? '',
    packaging_notes: textSent('packagingNotes', stored?.packaging_notes ?? null),
    is_active: isActive === undefined ? (stored?.is_active ?? 1) : Number(Boolean(isActive)),
  }
  return { header, lines: readComponents(companyId, items) }
}

function readProduct(companyId: string, data: RequestData, stored?: Bom): Product {
  const named = textOf(readField(data, 'finishedProductId', 'outputProductId')) || stored?.finished_product_id
  if (!named) throw new Refusal('المنتج التام مطلوب لإنشاء شجرة المنتج (BOM).')
  const product = findOwned<Product>('products', companyId, named)
  if (!product) throw new Refusal(`المنتج التام المحدد غير موجود${stored ? '' : ' في النظام'}.`)
  return product
}

function readYield(value: unknown): number {
  const quantity = readNumber(value)
  if (quantity <= 0) throw new Refusal('كمية الدفعة القياسية (Yield Quantity) يجب أن تكون أكبر من الصفر.')
  // A value that is not a number counts as 1.
  return quantity || 1
}

/**
 * Bills count in kilograms or pieces. A unit in the request must match the product's base unit, unless the
 * product also comes in packs.
 */
function readUnit(data: RequestData, product: Product, stored?: Bom): OutputUnit {
  const ofProduct = unitOf(product.unit)
  const unitSent = textOf(readField(data, 'outputUnit', 'yieldUnit', 'unit'))
  if (!unitSent) return stored ? stored.output_unit || 'kg' : (ofProduct ?? 'kg')
  const unit = unitOf(unitSent)
  if (!unit) throw new Refusal('وحدة قياس شجرة المواد (BOM) يجب أن تكون إما كيلوجرام (kg) أو قطعة (piece).')
  if (ofProduct && ofProduct !== unit && !product.pack_unit) {
    throw new Refusal(
      `وحدة قياس شجرة المواد (${UNIT_NAMES[unit]}) غير متوافقة مع وحدة المخزون الأساسية للمنتج "${product.name}" (${UNIT_NAMES[ofProduct]}) لعدم وجود قاعدة تحويل.`,
    )
  }
  return unit
}

function unitOf(unit: unknown): OutputUnit | undefined {
  const key = unit ? normalizeUnit(unit) : ''
  return key in UNIT_NAMES ? (key as OutputUnit) : undefined
}

function readCostCenter(companyId: string, data: RequestData, stored?: Bom): string | null {
  const named = readField(data, 'costCenterId')
  return named === undefined
    ? (stored?.cost_center_id ?? null)
    : (namedCostCenter(companyId, named)?.id ?? null)
}

const storedItems = (bomId: string): RequestData[] =>
  db.all('SELECT * FROM bom_items WHERE bom_id = ? ORDER BY rowid', bomId)

const productIdOf = (item: RequestData): string =>
  textOf(readField(item, 'rawMaterialId')) || textOf(readField(item, 'productId'))

function readComponents(companyId: string, items: readonly RequestData[]): ComponentRow[] {
  const products = productsNamed(companyId, items.map(productIdOf))
  return items.map((item) => {
    const named = productIdOf(item)
    if (!named) throw new Refusal('يوجد مكون في قائمة المواد بدون تحديد الصنف.')
    const product = products.get(named)
    if (!product) throw new Refusal(`المكون المحدد (${named}) غير مسجل في قائمة المنتجات.`)
    return readComponent(item, product)
  })
}

function readComponent(item: RequestData, { id, name, unit, cost_price }: Product): ComponentRow {
  const quantity = readNumber(item.quantity)
  if (!(quantity > 0)) throw new Refusal(`كمية المكون "${name}" يجب أن تكون رقماً أكبر من الصفر.`)
  assertExact(quantity, cost_price)
  const scrap = numberOrZero(readField(item, 'scrapPercentage'))
  if (scrap < 0) throw new Refusal(`نسبة الهالك للمكون "${name}" يجب ألا تكون قيمة سالبة.`)
  return {
    raw_material_id: id,
    quantity,
    unit: textOf(item.unit) || unit || 'piece',
    scrap_percentage: scrap,
    item_category: readCategory(readField(item, 'itemCategory', 'category')),
    notes: textOf(item.notes) || null,
  }
}

export const readCategory = (value: unknown): ItemCategory =>
  textOf(value).toUpperCase() === 'PACKAGING' ? 'PACKAGING' : 'MATERIAL'
