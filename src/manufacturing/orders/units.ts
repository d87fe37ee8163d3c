import { Refusal } from '../../http/refusal.ts'
import type { Product } from '../../stock/products/products.ts'

/** The quantity as entered by the user. */
interface EnteredQuantity {
  quantity: number
  unit?: string
  packQuantity?: number
}

export interface OrderUnit {
  /** In the unit of the bill. */
  quantity: number
  production_unit: string
  pack_quantity: number | null
}

/** Names and spellings of the units in which bills count. */
const UNITS: readonly [name: string, ...words: string[]][] = [
  ['كيلوجرام', 'kg', 'kilo', 'كيلوجرام', 'كيلو جرام', 'كجم'],
  ['قطعة', 'piece', 'pcs', 'قطعة', 'حبة', 'قطعه'],
]

const nameOf = (unit: string): string | undefined =>
  UNITS.find(([, ...words]) => words.includes(unit.trim().toLowerCase()))?.[0]

/** Converts an entered quantity, which may be in packs, to the unit of the bill. */
export function orderUnit(
  { pack_unit, pieces_per_pack }: Pick<Product, 'pack_unit' | 'pieces_per_pack'>,
  billUnit: string,
  { quantity, unit = '', packQuantity = 0 }: EnteredQuantity,
): OrderUnit {
  const perPack = pieces_per_pack > 1 ? pieces_per_pack : 1
  const isInPacks = unit === 'PACK' || (pack_unit && (unit === pack_unit || packQuantity > 0))
  if (isInPacks) {
    const packs = packQuantity > 0 ? packQuantity : quantity
    return { quantity: packs * perPack, production_unit: pack_unit || 'PACK', pack_quantity: packs }
  }
  const orderUnitName = nameOf(unit)
  const billUnitName = nameOf(billUnit)
  if (orderUnitName && billUnitName && orderUnitName !== billUnitName) {
    throw new Refusal(
      `وحدة أمر الإنتاج (${orderUnitName}) غير متوافقة مع وحدة شجرة المواد (${billUnitName}) لعدم وجود قاعدة تحويل.`,
    )
  }
  const pack_quantity = perPack > 1 && billUnit === 'piece' ? quantity / perPack : null
  return { quantity, production_unit: billUnit, pack_quantity }
}
