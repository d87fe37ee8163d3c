/** How products are offered wherever one is chosen: by name, by stock code, and by the barcode that is scanned. */
import type { Product } from '../../../src/stock/products/products.ts'
import type { PickerOption } from '../../kit/index.ts'
import { formatProductUnit } from './units.ts'

type Offered = Pick<Product, 'id' | 'name'> & Partial<Record<'sku' | 'barcode' | 'unit', string | null>>

/** `figures` are shown only; by the `facts` a product is found like by its name. */
export function productOption(
  { id, name, sku, barcode, unit }: Offered,
  figures = '',
  ...facts: (string | null | undefined)[]
): PickerOption {
  const note = [barcode && `[${barcode}]`, unit && `(${formatProductUnit(unit)})`, ...facts]
  return { id, name, code: sku, numbers: [barcode], note: note.filter(Boolean).join(' '), figures }
}
