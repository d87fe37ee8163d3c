import { latinDigits, textOf, withoutDirectionMarks } from './text.ts'

const amountFormats = new Map<number, Intl.NumberFormat>()

/** Percentages are rounded to this, whatever the company's currency. */
export const PERCENT_DECIMALS = 2

/**
 * Reads a value from a field, a request or a row as a number, or NaN. A text has to be a decimal number as a
 * whole, as programs or as users write it. Empty texts and null give 0, infinite values NaN.
 */
export function readNumber(value: unknown): number {
  if (typeof value === 'number') return Number.isFinite(value) ? value : Number.NaN
  if (typeof value === 'string') {
    const text = typedAmount(value)
    // `Number` would also accept "0x1F" and "Infinity".
    return /[^\d\s.e+-]/i.test(text) ? Number.NaN : readNumber(Number(text))
  }
  return value === null || typeof value === 'boolean' ? Number(value) : Number.NaN
}

/**
 * Turns an amount as typed or pasted, such as "12,500.50", "12 500" or "١٢٥٠", into a text that `Number`
 * reads. Brackets mean a negative amount, as in accounting. Commas and blanks are removed only if they
 * separate thousands, and a number with thousands does not begin with 0: "12,5" and "0,500" stay as they are,
 * and are no numbers.
 */
export function typedAmount(text: string): string {
  const latin = latinDigits(withoutDirectionMarks(text).trim()).replace('٫', '.').replaceAll('٬', ',')
  const signed = latin.replace(/^\((\d[\d,.\s]*)\)$/, '-$1')
  return /^[+-]?[1-9]\d{0,2}([,\s])\d{3}(\1\d{3})*(\.\d*)?$/.test(signed)
    ? signed.replace(/[,\s]/g, '')
    : signed
}

export function numberOrZero(value: unknown): number {
  return readNumber(value) || 0
}

/** For values that cannot be negative, such as quantities and prices. */
export function positiveOrZero(value: unknown): number {
  return Math.max(0, numberOrZero(value))
}

/**
 * The one rounding of money and quantities: halves go up. The epsilon lifts values such as 1.005, which
 * binary numbers hold slightly below the half. Stored amounts depend on each step here and on their order.
 */
export function round(value: unknown, decimals = 2): number {
  return roundWith(Math.round, Number.EPSILON, value, decimals)
}

/** Like `round`, but without the epsilon: 1.005 gives 1. */
export function roundWithoutEpsilon(value: unknown, decimals = 2): number {
  return roundWith(Math.round, 0, value, decimals)
}

/** Whether a number is small enough to be exact to its last decimal. */
export const isExact = (value: number, decimals = 2): boolean =>
  Math.abs(value) * 10 ** decimals <= Number.MAX_SAFE_INTEGER

/** Rounds toward positive infinity. */
export function roundUp(value: unknown, decimals = 2): number {
  return roundWith(Math.ceil, -Number.EPSILON, value, decimals)
}

/** Rounds toward negative infinity. */
export function roundDown(value: unknown, decimals = 2): number {
  return roundWith(Math.floor, Number.EPSILON, value, decimals)
}

/** Like `round`, but negative halves go away from zero as well: -1.005 gives -1.01. For display only. */
export function roundFromZero(value: unknown, decimals = 2): number {
  return roundWith(Math.round, readNumber(value) < 0 ? -Number.EPSILON : Number.EPSILON, value, decimals)
}

/** The quotient, or the fallback if a value is no number or the denominator is practically 0. */
export function safeDivide(numerator: unknown, denominator: unknown): number
export function safeDivide<T>(numerator: unknown, denominator: unknown, fallback: T): number | T
export function safeDivide(numerator: unknown, denominator: unknown, fallback: unknown = 0): unknown {
  const dividend = readNumber(numerator)
  const divisor = readNumber(denominator)
  if (Number.isNaN(dividend) || Number.isNaN(divisor) || Math.abs(divisor) < 1e-9) return fallback
  return dividend / divisor
}

/** Values that are no numbers count as 0. */
export function safeAdd(...values: unknown[]): number {
  const total = values.map(numberOrZero).reduce((a, b) => a + b, 0)
  return round(total, 4)
}

export function safeSubtract(a: unknown, b: unknown): number {
  return round(numberOrZero(a) - numberOrZero(b), 4)
}

/** Gives 0 if any value is no number. */
export function safeMultiply(...values: unknown[]): number {
  const product = values.map(readNumber).reduce((a, b) => a * b, 1)
  return values.length > 0 ? round(product, 4) : 0
}

/** `rate` per cent of a value. */
export function percentage(value: unknown, rate: unknown): number {
  return round((numberOrZero(value) * numberOrZero(rate)) / 100)
}

/** `part` in per cent of `whole`. */
export function ratio(part: unknown, whole: unknown): number {
  return round(safeDivide(part, whole) * 100, PERCENT_DECIMALS)
}

/** The decimal number at the beginning of a text, such as 12.5 in "12.5 kg", or null. */
export function leadingNumber(value: unknown): number | null {
  const number = Number.parseFloat(typedAmount(textOf(value)))
  return Number.isFinite(number) ? number : null
}

/** The integer part of the number at the beginning of a text, or null. */
export function wholeNumber(value: unknown): number | null {
  const number = leadingNumber(value)
  return number === null ? null : Math.trunc(number)
}

/** The number of decimals of amounts, from a setting or a request: 0 to 4, by default 2. */
export function decimalPlaces(value: unknown): number {
  return Math.min(4, Math.max(0, wholeNumber(value) ?? 2))
}

/** An amount for display, such as 1,234.50. */
export function groupDigits(value: unknown, decimals: number): string {
  let format = amountFormats.get(decimals)
  if (!format) {
    format = new Intl.NumberFormat('en-US', {
      minimumFractionDigits: decimals,
      maximumFractionDigits: decimals,
      signDisplay: 'negative',
    })
    amountFormats.set(decimals, format)
  }
  return format.format(numberOrZero(value))
}

/** Precomputed: reports round millions of amounts, and the power would take most of that time. */
const SCALES = [1, 10, 100, 1000, 10_000]

function roundWith(
  toWhole: (scaled: number) => number,
  nudge: number,
  value: unknown,
  decimals: number,
): number {
  const scale = SCALES[decimals] ?? 10 ** decimals
  const number = readNumber(value)
  const rounded = toWhole((number + nudge) * scale) / scale
  // A number too large to scale has no decimals. NaN and negative zero become 0.
  return (Number.isFinite(rounded) ? rounded : number) || 0
}
