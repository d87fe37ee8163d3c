import type { List } from './aggregates.ts'
import { numberOrZero, round } from './numbers.ts'
import { textOf } from './text.ts'

export interface Unit {
  /** How products store it. */
  key: string
  labelAr: string
  labelFull: string
  /** What people type for it, in lower case. */
  aliases: readonly string[]
}

export const SUPPORTED_UNITS: readonly Unit[] = [
  supported('piece', 'قطعة', 'pcs', 'حبة', 'قطعه'),
  supported('kg', 'كيلو جرام', 'kilo', 'كيلو', 'كيلوجرام', 'كجم'),
  supported('meter', 'متر', 'm', 'م'),
  supported('pack', 'عبوة', 'box', 'كرتونة', 'علبة', 'باقة', 'عبوه', 'كرتونه'),
]

/** One of the first unit is so many of the second. A unit may stand under either name. */
export interface ConversionRule {
  fromUnit?: unknown
  from?: unknown
  toUnit?: unknown
  to?: unknown
  factor?: unknown
  /** Only `false` forbids the way back. */
  bidirectional?: unknown
}

type Rules = List<ConversionRule | null>

/** Units are stored by their keys, but packs as people call them. */
export const unitName = (unit: string): string =>
  SUPPORTED_UNITS.find(({ key }) => key === unit)?.labelAr ?? unit

/** The key of a unit by any of its names; a unit that is not known keeps its own. */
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
  const [source, target] = [normalizeUnit(from), normalizeUnit(to)]
  if (!source || !target) return false
  return source === target || conversions(source, target, rules).some(Boolean)
}

export function convertUnitQuantity(quantity: unknown, from: unknown, to: unknown, rules?: Rules): number {
  const [source, target] = [normalizeUnit(from), normalizeUnit(to)]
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

/** What a line says of its quantity, in a request or as it is stored. */
export interface MeasuredLine {
  quantity: number
  unit?: unknown
  /** Base units in one unit of the line. */
  conversion_factor?: unknown
  /** The quantity in base units, which counts before any factor. */
  base_quantity?: unknown
  /** The line counts packs, whatever its unit is called. */
  is_pack?: unknown
}

export interface PackedProduct {
  unit?: string | null
  pack_unit?: string | null
  pieces_per_pack?: number | null
}

/** In which unit a line counts, and how much that is of the product's base unit, in which stock is kept. */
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
  places: number,
): number {
  const stated = numberOrZero(line.base_quantity)
  return stated > 0 ? stated : round(line.quantity * factorOf(line, product), places)
}

/** Invoices keep thousandths of a base unit. So much at most is gained or lost where one is rounded. */
export const HALF_THOUSANDTH = 0.0005

/** Whether a pack holds what no invoice can keep, as a board of 2.9768 m² does. */
export const isUneven = (perPack: number): boolean => round(perPack, 3) !== perPack

/** So many whole packs, and what is left beside them, as far as `rounding` has not made it. */
export function inPacks(quantity: number, perPack: number, rounding = HALF_THOUSANDTH) {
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

/** The first rule that leads from one unit to the other, and the first that may be followed back. */
function conversions(source: string, target: string, rules: Rules) {
  const known = Array.isArray(rules) ? rules : []
  const leads = (rule: ConversionRule | null, from: string, to: string) =>
    normalizeUnit(rule?.fromUnit || rule?.from) === from && normalizeUnit(rule?.toUnit || rule?.to) === to
  return [
    known.find((rule) => leads(rule, source, target)),
    known.find((rule) => rule?.bidirectional !== false && leads(rule, target, source)),
  ]
}
