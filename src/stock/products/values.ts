/** Reads the fields of the product form. */
import { ITEM_TYPES } from '../../../core/choices.ts'
import { numberOrZero, positiveOrZero, readNumber, round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import type { ItemType, Product } from './products.ts'

type Prices = Pick<Product, 'cost_price' | 'sale_price'>

/** Refusals for negative values. */
const NEGATIVE_REFUSALS = {
  cost_price: 'سعر التكلفة يجب أن يكون رقماً صحيحاً أو عشرياً موجباً.',
  sale_price: 'سعر البيع يجب أن يكون رقماً صحيحاً أو عشرياً موجباً.',
  min_quantity: 'حد الطلب الأدنى يجب أن يكون رقماً غير سالب.',
  stock_quantity: 'رصيد المخزن الافتتاحي يجب أن يكون رقماً غير سالب.',
  pack_sale_price: 'سعر بيع الكرتونة يجب أن يكون رقماً غير سالب.',
  pack_cost_price: 'تكلفة الكرتونة يجب أن تكون رقماً غير سالب.',
} as const

/** A number from a form, 0 if the field is empty. */
export function amountIn(data: RequestData, field: keyof typeof NEGATIVE_REFUSALS): number {
  const amount = numberOrZero(data[field])
  if (amount < 0) throw new Refusal(NEGATIVE_REFUSALS[field])
  return amount
}

/** The same for an edit: a missing field keeps its value, and an emptied one is refused. */
export function changedAmount(
  data: RequestData,
  field: 'cost_price' | 'sale_price' | 'min_quantity',
  stored: number,
): number {
  if (data[field] === undefined) return stored
  if (!textOf(data[field]) || Number.isNaN(readNumber(data[field])))
    throw new Refusal(NEGATIVE_REFUSALS[field])
  return amountIn(data, field)
}

/** The columns that creation and editing read in the same way. Missing fields keep the stored value. */
export function commonValues(companyId: string, data: RequestData, prices: Prices, stored?: Product) {
  const notes = [data.manufacturing_notes, data.manufacturingNotes].find((value) => value !== undefined)
  return {
    category: textOrNull(data.category, stored?.category),
    barcode: textOrNull(data.barcode, stored?.barcode),
    manufacturing_notes: textOrNull(notes, stored?.manufacturing_notes),
    item_type: readItemType(data.item_type || data.itemType) ?? stored?.item_type ?? 'FINISHED_GOODS',
    ...prices,
    ...packValues(companyId, data, prices, stored),
  }
}

const textOrNull = (value: unknown, stored: string | null = null): string | null =>
  value === undefined ? stored : textOf(value) || null

function readItemType(value: unknown): ItemType | undefined {
  const type = textOf(value).toUpperCase()
  return Object.hasOwn(ITEM_TYPES, type) ? (type as ItemType) : undefined
}

/** A pack needs both a name and a number of pieces. Its prices default to those of the pieces. */
function packValues(companyId: string, data: RequestData, prices: Prices, stored?: Product) {
  const sent = numberOrZero(data.pieces_per_pack)
  if (sent !== 0 && sent < 1) throw new Refusal('عدد القطع بالكرتونة لا يمكن أن يكون أقل من واحد.')
  const pack_unit = textOrNull(data.pack_unit, stored?.pack_unit)
  const pieces = data.pieces_per_pack === undefined ? stored?.pieces_per_pack : data.pieces_per_pack
  const pieces_per_pack = positiveOrZero(pieces)
  if (!pack_unit || !pieces_per_pack)
    return { pack_unit: null, pieces_per_pack: 1, pack_sale_price: null, pack_cost_price: null }

  const priceOf = (of: 'sale' | 'cost'): number | null => {
    const field = `pack_${of}_price` as const
    const price = prices[`${of}_price`]
    const kept = stored?.[field] ?? null
    if (data[field] === undefined && data.keepsPackPrices && stored?.pack_unit) return kept
    if (textOf(data[field])) return amountIn(data, field)
    return price > 0 ? round(price * pieces_per_pack, bookDecimals(companyId)) : kept
  }
  return {
    pack_unit,
    pieces_per_pack,
    pack_sale_price: priceOf('sale'),
    pack_cost_price: priceOf('cost'),
  }
}

/** Whether another product of the company already has this code. */
export function isTaken(companyId: string, column: 'sku' | 'barcode', code: string, exceptId = ''): boolean {
  const others = `SELECT 1 FROM products WHERE company_id = ? AND ${column} = ? AND id <> ?`
  return db.get(others, companyId, code, exceptId) !== undefined
}
