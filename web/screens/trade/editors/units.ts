/** The units in which a line can count: the product's own, its pack, and what an old line was sold in. */
import { numberOrZero, round } from '../../../../core/numbers.ts'
import { getUnitArabicLabel, unitName } from '../../../../core/units.ts'
import type { Product } from '../../../../src/stock/products/products.ts'
import { roundDec } from '../../../frame/index.ts'
import { type Html, html } from '../../../kit/index.ts'
import type { Side } from '../sides.ts'

export interface UnitOption {
  value: 'BASE' | 'PACK' | 'STORED'
  label: string
  /** Under which name the line is stored. */
  name: string
  /** Base units in one of it. */
  factor: number
  /** The price or cost of one, 0 where nobody knows it. */
  rate: number
}

/** A unit as a line has kept it, with the price of one. */
export interface StoredUnit {
  unit: string
  conversion_factor: number
  rate: number
}

const ANY: UnitOption = { value: 'BASE', label: 'قطعة', name: 'قطعة', factor: 1, rate: 0 }

/** The price of the base unit. */
export const baseRate = (side: Side, product: Product): number =>
  numberOrZero(side === 'sales' ? product.sale_price : product.cost_price)

/** A stored line stays what it was, also where its pack has been renamed by now, or its product is not at hand. */
export function unitOptions(side: Side, product: Product | undefined, stored?: StoredUnit): UnitOption[] {
  if (!stored) return product ? optionsOf(side, product) : [ANY]
  const offered = product ? optionsOf(side, product) : []
  const kept = chosenOf(offered, stored)
  const { unit: name, conversion_factor: factor, rate } = stored
  const label = factor === 1 ? getUnitArabicLabel(name) : packLabel(unitName(name), factor)
  if (kept) return offered.map((option) => (option === kept ? { ...option, label, name } : option))
  return [...offered, { value: 'STORED', label, name, factor, rate }]
}

/** The option that a stored line was counted in. */
export function chosenOf(options: readonly UnitOption[], stored: StoredUnit): UnitOption | undefined {
  const named = options.filter(({ factor }) => factor === (numberOrZero(stored.conversion_factor) || 1))
  return (
    named.find(({ name, label }) => [name, label].includes(stored.unit)) ??
    (named[0]?.factor === 1 ? named[0] : undefined)
  )
}

function optionsOf(side: Side, product: Product): UnitOption[] {
  const base = baseRate(side, product)
  const label = getUnitArabicLabel(product.unit || 'piece')
  // An average cost has no end.
  const rate = side === 'sales' ? base : round(base, base < 1 ? 6 : 4)
  const options: UnitOption[] = [{ value: 'BASE', label, name: label, factor: 1, rate }]
  const { pack_unit, pieces_per_pack, pack_sale_price, pack_cost_price } = product
  const factor = numberOrZero(pieces_per_pack)
  if (pack_unit && factor > 1) {
    const own = numberOrZero(side === 'sales' ? pack_sale_price : pack_cost_price)
    const name = unitName(pack_unit)
    options.push({
      value: 'PACK',
      label: packLabel(name, factor),
      name: pack_unit,
      factor,
      rate: own || roundDec(base * factor),
    })
  }
  return options
}

const packLabel = (name: string, factor: number): string => `${name} (${factor} قطعة)`

export const unitSelectOptions = (options: readonly UnitOption[], chosen?: UnitOption): Html =>
  html`${options.map(
    (option) =>
      html`<option value="${option.value}"${option === chosen && html` selected`}>${option.label}</option>`,
  )}`
