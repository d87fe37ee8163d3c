import { textOf } from '../../../core/text.ts'
import {
  type ConversionRule,
  canConvertUnits,
  getUnitArabicLabel,
  normalizeUnit,
} from '../../../core/units.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import type { ProductAnswer } from './products.ts'
import { hasMoved } from './usage.ts'
import { changedAmount, commonValues, isTaken } from './values.ts'

/** The columns that an edit of a product changes. Fields missing from the form keep their value. */
export function changesOf(stored: ProductAnswer, data: RequestData) {
  const { company_id, id } = stored
  const name = textOf(data.name)
  if (data.name !== undefined && !name) throw new Refusal('اسم المنتج أو الخدمة مطلوب ولا يمكن تركه فارغاً.')
  const sku = textOf(data.sku)
  if (sku && sku !== stored.sku && isTaken(company_id, 'sku', sku, id))
    throw new Refusal(`كود الصنف (SKU) "${sku}" مستخدم لمنتج آخر بالفعل.`)
  const barcode = textOf(data.barcode)
  if (barcode && barcode !== stored.barcode && isTaken(company_id, 'barcode', barcode, id))
    throw new Refusal(`الباركود الدولي "${barcode}" مستخدم لمنتج آخر بالفعل.`)

  const prices = {
    cost_price: changedAmount(data, 'cost_price', stored.cost_price),
    sale_price: changedAmount(data, 'sale_price', stored.sale_price),
  }
  return {
    name: name || stored.name,
    sku: sku || stored.sku,
    min_quantity: changedAmount(data, 'min_quantity', stored.min_quantity),
    unit: newUnit(stored, data),
    ...commonValues(company_id, data, prices, stored),
  }
}

/**
 * The new unit of the product, or undefined if it stays. Stored quantities are not converted, so the units must be
 * convertible, unless the product has never been in stock.
 */
function newUnit(stored: ProductAnswer, data: RequestData): string | undefined {
  if (data.unit == null) return undefined
  const unit = normalizeUnit(textOf(data.unit))
  if (unit === normalizeUnit(stored.unit)) return undefined
  const isUnused = !hasMoved(stored.id) && Math.abs(stored.stock_quantity) <= 0.001
  if (!(data.allowUnitCorrection === true && isUnused)) assertConvertible(stored, unit, data.conversionRules)
  return unit
}

export function assertConvertible({ unit }: ProductAnswer, target: string, rules: unknown): void {
  if (canConvertUnits(unit, target, Array.isArray(rules) ? (rules as ConversionRule[]) : [])) return
  throw new Refusal(
    `لا يمكن تحويل وحدة قياس المنتج بين وحدات غير متوافقة (من ${getUnitArabicLabel(unit)} إلى ${getUnitArabicLabel(target)}) لعدم وجود قاعدة تحويل.`,
  )
}
