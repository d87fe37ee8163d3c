import { positiveOrZero } from '../../../core/numbers.ts'
import { type PackedProduct, splitIntoPacks, unitName } from '../../../core/units.ts'

/** The units of a product. */
export interface Packing {
  base_unit: string
  pack_unit: string | null
  /** Greater than 1 only if the product is sold in packs. */
  pieces_per_pack: number
}

/** A unit in which goods can be returned. */
export interface ReturnUnit {
  unit: string
  /** Base units in one `unit`. */
  conversion_factor: number
  is_base: boolean
  label: string
}

/** Lines without a product use their own unit as base unit. */
export const packingOf = (product: PackedProduct | undefined, ownUnit?: string | null): Packing => ({
  base_unit: product?.unit || ownUnit || 'قطعة',
  pack_unit: product?.pack_unit || null,
  pieces_per_pack: positiveOrZero(product?.pieces_per_pack),
})

export const comesInPacks = ({ pack_unit, pieces_per_pack }: Packing): boolean =>
  Boolean(pack_unit) && pieces_per_pack > 1

/** The units of the product, plus that of the line if it is another one. */
export function availableUnits(packing: Packing, lineUnit: string, lineFactor: number): ReturnUnit[] {
  const { base_unit, pack_unit, pieces_per_pack } = packing
  const base = unitName(base_unit)
  const larger = (unit: string, factor: number): ReturnUnit => ({
    unit,
    conversion_factor: factor,
    is_base: false,
    label: `${unitName(unit)} (${factor} ${base})`,
  })
  const units = [{ unit: base_unit, conversion_factor: 1, is_base: true, label: `${base} (وحدة أساسية)` }]
  if (pack_unit && comesInPacks(packing)) units.push(larger(pack_unit, pieces_per_pack))
  if (!units.some(({ unit }) => unit === lineUnit)) units.push(larger(lineUnit, lineFactor))
  return units
}

/** A quantity in packs and pieces: "8 كرتونة و 8 قطعة (104 قطعة)". */
export function breakdown(quantity: number, packing: Packing, rounding: number): string {
  const { base_unit, pack_unit, pieces_per_pack } = packing
  const inPieces = (pieces: number) => `${pieces} ${unitName(base_unit)}`
  const { packs, loose } = comesInPacks(packing)
    ? splitIntoPacks(quantity, pieces_per_pack, rounding)
    : { packs: 0, loose: quantity }
  if (!pack_unit || packs === 0) return inPieces(quantity)
  return `${packs} ${unitName(pack_unit)}${loose > 0 ? ` و ${inPieces(loose)}` : ''} (${inPieces(quantity)})`
}
