/** The units that an invoice line offers: the product's own, its pack, and the one that a stored line was sold in. */
import { numberOrZero, round } from '../../../../core/numbers.ts'
import { getUnitArabicLabel, unitOfLine } from '../../../../core/units.ts'
import type { Product } from '../../../../src/stock/products/products.ts'
import { roundDec } from '../../../frame/index.ts'
import { type Html, html } from '../../../kit/index.ts'
import type { Side } from '../sides.ts'

export interface UnitOption {
  value: 'BASE' | 'PACK' | 'STORED'
  label: string
  /** The name under which the line is stored. */
  name: string
  /** The number of base units in one of this unit. */
  factor: number
  /** The price or cost of one, or 0 if unknown. */
  rate: number
}

/** The unit of a stored line, with the price of one. */
export interface StoredUnit {
  unit: string
  conversion_factor: number
  rate: number
}

const DEFAULT_UNIT: UnitOption = { value: 'BASE', label: 'قطعة', name: 'قطعة', factor: 1, rate: 0 }

export const baseRate = (side: Side, product: Product): number =>
  numberOrZero(side === 'sales' ? product.sale_price : product.cost_price)

/** A stored line keeps its unit even if the pack was renamed since or its product is no longer loaded. */
export function unitOptions(side: Side, product: Product | undefined, stored?: StoredUnit): UnitOption[] {
  if (!stored) return product ? optionsOf(side, product) : [DEFAULT_UNIT]
  const offered = product ? optionsOf(side, product) : []
  const kept = findStoredOption(offered, stored)
  const { unit: name, conversion_factor: factor, rate } = stored
  const label = factor === 1 ? getUnitArabicLabel(name) : packLabel(name, factor, product)
  if (kept) return offered.map((option) => (option === kept ? { ...option, label, name } : option))
  return [...offered, { value: 'STORED', label, name, factor, rate }]
}

/** The option that corresponds to the unit of a stored line. */
export function findStoredOption(options: readonly UnitOption[], stored: StoredUnit): UnitOption | undefined {
  const named = options.filter(({ factor }) => factor === (numberOrZero(stored.conversion_factor) || 1))
  return (
    named.find(({ name, label }) => [name, label].includes(stored.unit)) ??
    (named[0]?.factor === 1 ? named[0] : undefined)
  )
}

function optionsOf(side: Side, product: Product): UnitOption[] {
  const base = baseRate(side, product)
  const label = getUnitArabicLabel(product.unit || 'piece')
  // Average costs have endless decimals.
  const rate = side === 'sales' ? base : round(base, base < 1 ? 6 : 4)
  const options: UnitOption[] = [{ value: 'BASE', label, name: label, factor: 1, rate }]
  const { pack_unit, pieces_per_pack, pack_sale_price, pack_cost_price } = product
  const factor = numberOrZero(pieces_per_pack)
  if (pack_unit && factor > 1) {
    const own = numberOrZero(side === 'sales' ? pack_sale_price : pack_cost_price)
    options.push({
      value: 'PACK',
      label: packLabel(pack_unit, factor, product),
      name: pack_unit,
      factor,
      rate: own || roundDec(base * factor),
    })
  }
  return options
}

const packLabel = (unit: string, factor: number, product: Product | undefined): string =>
  unitOfLine({ unit, conversion_factor: factor, product_unit: product?.unit })

export const unitSelectOptions = (options: readonly UnitOption[], chosen?: UnitOption): Html =>
  html`${options.map(
    (option) =>
      html`<option value="${option.value}"${option === chosen && html` selected`}>${option.label}</option>`,
  )}`
