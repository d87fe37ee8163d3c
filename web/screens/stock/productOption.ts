/** How pickers offer a product: found by name, SKU or barcode. */
import type { Product } from '../../../src/stock/products/products.ts'
import type { PickerOption } from '../../kit/index.ts'
import { formatProductUnit, unitKey } from './units.ts'

type Offered = Pick<Product, 'id' | 'name'> & Partial<Record<'sku' | 'barcode' | 'unit', string | null>>

/** `figures` are only shown. The search also covers `facts`. */
export function productOption(
  { id, name, sku, barcode, unit }: Offered,
  figures = '',
  ...facts: (string | null | undefined)[]
): PickerOption {
  // Who searches for "تونة قطع" does not mean all that is counted in pieces.
  const otherUnit = unitKey(unit) !== 'piece' && `(${formatProductUnit(unit)})`
  const note = [barcode && `[${barcode}]`, otherUnit, ...facts].filter(Boolean).join(' ')
  return { id, name, code: sku, numbers: [barcode], note, figures }
}
