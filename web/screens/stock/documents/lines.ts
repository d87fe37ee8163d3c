/** The lines and totals of a warehouse document, as its view and its printout show them. */
import { numberOrZero } from '../../../../core/numbers.ts'
import { unitName } from '../../../../core/units.ts'
import type { DocumentItem, WarehouseDocument } from '../../../../src/stock/documents/documents.ts'
import { formatProductUnit } from '../units.ts'

export interface Line {
  item: DocumentItem
  code: string
  unit: string
  /** The quantity in the product's own unit, for lines that count packs. */
  base: { quantity: number; unit: string } | null
  remarks: string
}

export interface DocumentLines {
  lines: Line[]
  quantity: number
  /** The total in base units if some line counts packs. The unit is empty if the products have different ones. */
  base: { quantity: number; unit: string } | null
}

const isPack = ({ conversion_factor, base_quantity, quantity }: DocumentItem): boolean =>
  numberOrZero(conversion_factor) > 1 || (Boolean(base_quantity) && base_quantity !== quantity)

function baseOf({ base_quantity, quantity, conversion_factor }: DocumentItem): number {
  return numberOrZero(base_quantity) || numberOrZero(quantity) * (numberOrZero(conversion_factor) || 1)
}

const remarksOf = ({ notes, lot_number, lot_exp_date, serial_number }: DocumentItem): string =>
  [
    notes,
    lot_number && `تشغيلة: ${lot_number}${lot_exp_date ? ` (صلاحية: ${lot_exp_date})` : ''}`,
    serial_number && `سيريال: ${serial_number}`,
  ]
    .filter(Boolean)
    .join(' | ') || '-'

export function documentLines({ items }: Pick<WarehouseDocument, 'items'>): DocumentLines {
  const units = new Set(items.map(({ product_unit }) => formatProductUnit(product_unit)))
  const sum = (of: (item: DocumentItem) => number) => items.reduce((total, item) => total + of(item), 0)
  return {
    lines: items.map((item) => ({
      item,
      code: item.product_sku || item.product_barcode || '-',
      unit: item.unit ? unitName(item.unit) : formatProductUnit(item.product_unit),
      base:
        numberOrZero(item.conversion_factor) > 1
          ? { quantity: baseOf(item), unit: formatProductUnit(item.product_unit) }
          : null,
      remarks: remarksOf(item),
    })),
    quantity: sum(({ quantity }) => numberOrZero(quantity)),
    base: items.some(isPack)
      ? { quantity: sum(baseOf), unit: units.size === 1 ? ([...units][0] ?? '') : '' }
      : null,
  }
}
