import type { List } from './aggregates.ts'
import { numberOrZero, round } from './numbers.ts'
import { textOf } from './text.ts'

export interface Unit {
  /** The value that products store. */
  key: string
  labelAr: string
  labelFull: string
  /** Other spellings that users type, in lower case. */
  aliases: readonly string[]
}

export const SUPPORTED_UNITS: readonly Unit[] = [
  supported('piece', 'قطعة', 'pcs', 'حبة', 'قطعه'),
  supported('kg', 'كيلو جرام', 'kilo', 'كيلو', 'كيلوجرام', 'كجم'),
  supported('meter', 'متر', 'm', 'م'),
  supported('pack', 'عبوة', 'box', 'كرتونة', 'علبة', 'باقة', 'عبوه', 'كرتونه'),
]

/** States how many of the second unit make one of the first. Each unit may be given under either name. */
export interface ConversionRule {
  fromUnit?: unknown
  from?: unknown
  toUnit?: unknown
  to?: unknown
  factor?: unknown
  /** Only `false` forbids converting in the opposite direction. */
  bidirectional?: unknown
}

type Rules = List<ConversionRule | null>

/**
 * The Arabic name of a stored unit. Known units are stored by key; a pack is stored under the name that users
 * gave it.
 */
export const unitName = (unit: string): string =>
  SUPPORTED_UNITS.find(({ key }) => key === unit)?.labelAr ?? unit

/** The key of a unit, found by any of its names. An unknown unit is returned as it is. */
export function normalizeUnit(unit: unknown): string {
  if (!unit) return 'piece'
  const name = textOf(unit)
  return unitNamed(name)?.key ?? name
}

export function getUnitArabicLabel(unit: unknown): string {
  const key = normalizeUnit(unit)
  return unitNamed(key)?.labelAr ?? key
}

export function canConvertUnits(from: unknown, to: unknown, rules?: Rules): boolean {
  const source = normalizeUnit(from)
  const target = normalizeUnit(to)
  if (!source || !target) return false
  return source === target || conversions(source, target, rules).some(Boolean)
}

export function convertUnitQuantity(quantity: unknown, from: unknown, to: unknown, rules?: Rules): number {
  const source = normalizeUnit(from)
  const target = normalizeUnit(to)
  const amount = numberOrZero(quantity)
  if (source === target) return round(amount, 4)
  const [factor, divisor] = conversions(source, target, rules).map((rule) => numberOrZero(rule?.factor))
  if (factor) return round(amount * factor, 4)
  if (divisor) return round(amount / divisor, 4)
  const units = `من ${getUnitArabicLabel(from)} إلى ${getUnitArabicLabel(to)}`
  throw new Error(
    `لا يمكن تحويل وحدة قياس المنتج بين وحدات غير متوافقة (${units}) لعدم وجود قاعدة تحويل معرفة.`,
  )
}

/** The unit of a document line, with the size of a pack, as in "carton (12 pieces)". */
export function unitOfLine(line: {
  unit?: string | null
  product_unit?: string | null
  conversion_factor?: number
}): string {
  const base = unitName(line.product_unit || 'قطعة')
  const name = line.unit ? unitName(line.unit) : base
  return numberOrZero(line.conversion_factor) > 1 ? `${name} (${line.conversion_factor} ${base})` : name
}

/** The quantity of a line that counts packs, as a note of its stock move: " (2 cartons = 24 pieces)". */
export function packsNote(
  { quantity, unit }: { quantity: number; unit?: string | null },
  base: { quantity: number; unit?: string | null },
): string {
  const inPacks = `${quantity} ${unitName(unit || 'عبوة')}`
  return ` (${inPacks} = ${base.quantity} ${unitName(base.unit || 'قطعة')})`
}

/** The quantity of a document line, as sent or as stored. */
export interface MeasuredLine {
  quantity: number
  unit?: unknown
  /** Base units in one unit of the line. */
  conversion_factor?: unknown
  /** The quantity in base units. It takes precedence over any factor. */
  base_quantity?: unknown
  /** The line counts packs, whatever its unit is called. */
  is_pack?: unknown
}

export interface PackedProduct {
  unit?: string | null
  pack_unit?: string | null
  pieces_per_pack?: number | null
}

/** Finds the unit of a line and converts its quantity into the base unit, in which stock is kept. */
export function resolveLineUnit(line: MeasuredLine, product?: PackedProduct | null) {
  const factor = factorOf(line, product)
  const ownUnit = factor > 1 ? product?.pack_unit || product?.unit : product?.unit
  return {
    unit: textOf(line.unit) || ownUnit || 'قطعة',
    factor,
    baseQuantity: baseQuantityOf(line, product, 3),
  }
}

export function baseQuantityOf(
  line: MeasuredLine,
  product: PackedProduct | null | undefined,
  decimals: number,
): number {
  const stated = numberOrZero(line.base_quantity)
  return stated > 0 ? stated : round(line.quantity * factorOf(line, product), decimals)
}

/**
 * Invoices store quantities with three decimals, so rounding one changes it by at most this, in base units.
 */
export const MAX_QUANTITY_ROUNDING = 0.0005

/** Whether the content of a pack has more decimals than invoices store, such as a board of 2.9768 m². */
export const exceedsStoredDecimals = (perPack: number): boolean => round(perPack, 3) !== perPack

/**
 * Splits a quantity into whole packs and a loose rest. A rest of up to `rounding` is taken for a rounding
 * error and dropped.
 */
export function splitIntoPacks(quantity: number, perPack: number, rounding = MAX_QUANTITY_ROUNDING) {
  const packs = Math.floor((quantity + rounding) / perPack)
  const loose = round(quantity - packs * perPack, 4)
  return { packs, loose: loose > rounding ? loose : 0 }
}

function factorOf(line: MeasuredLine, product?: PackedProduct | null): number {
  const stated = numberOrZero(line.conversion_factor)
  if (stated > 0) return stated
  const { pack_unit, pieces_per_pack } = product ?? {}
  const countsPacks = pack_unit && (line.is_pack || textOf(line.unit) === pack_unit)
  return countsPacks ? Math.max(1, numberOrZero(pieces_per_pack)) : 1
}

function supported(key: string, labelAr: string, ...others: string[]): Unit {
  return { key, labelAr, labelFull: `${labelAr} (${key})`, aliases: [key, labelAr, ...others] }
}

const unitNamed = (name: string) =>
  SUPPORTED_UNITS.find(({ aliases }) => aliases.includes(name.toLowerCase()))

/**
 * The first rule from one unit to the other, and the first rule of the opposite direction that may be
 * inverted.
 */
function conversions(source: string, target: string, rules: Rules) {
  const known = Array.isArray(rules) ? rules : []
  const converts = (rule: ConversionRule | null, from: string, to: string) =>
    normalizeUnit(rule?.fromUnit || rule?.from) === from && normalizeUnit(rule?.toUnit || rule?.to) === to
  return [
    known.find((rule) => converts(rule, source, target)),
    known.find((rule) => rule?.bidirectional !== false && converts(rule, target, source)),
  ]
}
