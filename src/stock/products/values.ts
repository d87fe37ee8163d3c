import { positiveOrZero, round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { ITEM_TYPES, type ItemType, type Product } from './products.ts'

/** A product as a form sends it. What is missing was not on the form. */
export type ProductData = Readonly<Record<string, unknown>>

type Prices = Pick<Product, 'cost_price' | 'sale_price'>

/** What creation and editing read alike. Where the form says nothing, that is what is stored. */
export function commonValues(companyId: string, data: ProductData, prices: Prices, stored?: Product) {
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
  return ITEM_TYPES.find((known) => known === type)
}

/** A pack has a name and a number of pieces, or there is none. Prices that nobody sets follow from those of a piece. */
function packValues(companyId: string, data: ProductData, prices: Prices, stored?: Product) {
  const pack_unit = textOrNull(data.pack_unit, stored?.pack_unit)
  const pieces = data.pieces_per_pack === undefined ? stored?.pieces_per_pack : data.pieces_per_pack
  const pieces_per_pack = positiveOrZero(pieces)
  if (!pack_unit || !pieces_per_pack)
    return { pack_unit: null, pieces_per_pack: 1, pack_sale_price: null, pack_cost_price: null }

  const priceOf = (set: unknown, price: number, kept: number | null = null): number | null => {
    if (set === undefined && data.keepsPackPrices && stored?.pack_unit) return kept
    if (textOf(set)) return positiveOrZero(set)
    return price > 0 ? round(price * pieces_per_pack, bookDecimals(companyId)) : kept
  }
  return {
    pack_unit,
    pieces_per_pack,
    pack_sale_price: priceOf(data.pack_sale_price, prices.sale_price, stored?.pack_sale_price),
    pack_cost_price: priceOf(data.pack_cost_price, prices.cost_price, stored?.pack_cost_price),
  }
}

/** Whether another product of the company has a code. */
export function isTaken(companyId: string, column: 'sku' | 'barcode', code: string, exceptId = ''): boolean {
  const others = `SELECT 1 FROM products WHERE company_id = ? AND ${column} = ? AND id <> ?`
  return db.get(others, companyId, code, exceptId) !== undefined
}
