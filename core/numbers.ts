import { latinDigits, textOf, withoutMarks } from './text.ts'

const amountFormats = new Map<number, Intl.NumberFormat>()

/** How exact a part of a whole is said in per cent, whatever the company's currency. */
export const PERCENT_DECIMALS = 2

/**
 * What a value from a field, a request or a row is worth as a number, or NaN. A text counts when all of it is a decimal
 * number, as programs or as people write it; an empty one is 0, and so is null. What is not finite is no number.
 */
export function readNumber(value: unknown): number {
  if (typeof value === 'number') return Number.isFinite(value) ? value : Number.NaN
  if (typeof value === 'string') {
    const text = typedAmount(value)
    // The platform would also read "0x1F" and "Infinity", which nobody means as an amount.
    return /[^\d\s.e+-]/i.test(text) ? Number.NaN : readNumber(Number(text))
  }
  return value === null || typeof value === 'boolean' ? Number(value) : Number.NaN
}

/**
 * An amount as somebody has typed or pasted it, such as "12,500.50", "12 500" or "١٢٥٠", in the digits of programs. Books
 * put what is less than nothing in brackets. Commas and blanks count only where thousands end, and no thousands begin with
 * 0: "12,5" and "0,500" stay as they are, and are no numbers.
 */
export function typedAmount(text: string): string {
  const latin = latinDigits(withoutMarks(text).trim()).replace('٫', '.').replaceAll('٬', ',')
  const signed = latin.replace(/^\((\d[\d,.\s]*)\)$/, '-$1')
  return /^[+-]?[1-9]\d{0,2}([,\s])\d{3}(\1\d{3})*(\.\d*)?$/.test(signed)
    ? signed.replace(/[,\s]/g, '')
    : signed
}

/** The number that a value is worth, 0 where it is none. */
export function numberOrZero(value: unknown): number {
  return readNumber(value) || 0
}

/** The same where nothing can be less than none, as with quantities and prices. */
export function positiveOrZero(value: unknown): number {
  return Math.max(0, numberOrZero(value))
}

/**
 * The one rounding of money and quantities, halves up. The nudge lifts values such as 1.005, which are kept a
 * little below their half. Stored amounts depend on each step and on their order.
 */
export function round(value: unknown, decimals = 2): number {
  return roundWith(Math.round, Number.EPSILON, value, decimals)
}

/** The same without the nudge: what is kept a little below its half goes down. */
export function roundPlainly(value: unknown, decimals = 2): number {
  return roundWith(Math.round, 0, value, decimals)
}

/** Whether a number is small enough to be kept to its last decimal. */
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

/** As `round`, but amounts below zero are lifted over their half as well: -1.005 gives -1.01. For amounts on screen. */
export function roundFromZero(value: unknown, decimals = 2): number {
  return roundWith(Math.round, readNumber(value) < 0 ? -Number.EPSILON : Number.EPSILON, value, decimals)
}

/** The plain quotient, or the fallback where a number is missing or the denominator is next to nothing. */
export function safeDivide(numerator: unknown, denominator: unknown): number
export function safeDivide<T>(numerator: unknown, denominator: unknown, fallback: T): number | T
export function safeDivide(numerator: unknown, denominator: unknown, fallback: unknown = 0): unknown {
  const dividend = readNumber(numerator)
  const divisor = readNumber(denominator)
  if (Number.isNaN(dividend) || Number.isNaN(divisor) || Math.abs(divisor) < 1e-9) return fallback
  return dividend / divisor
}

/** The total of those values that are numbers. */
export function safeAdd(...values: unknown[]): number {
  const total = values.map(numberOrZero).reduce((a, b) => a + b, 0)
  return round(total, 4)
}

export function safeSubtract(a: unknown, b: unknown): number {
  return round(numberOrZero(a) - numberOrZero(b), 4)
}

/** The product, 0 as soon as one of the values is no number. */
export function safeMultiply(...values: unknown[]): number {
  const product = values.map(readNumber).reduce((a, b) => a * b, 1)
  return values.length > 0 ? round(product, 4) : 0
}

/** So many per cent of a value. */
export function percentage(value: unknown, rate: unknown): number {
  return round((numberOrZero(value) * numberOrZero(rate)) / 100)
}

/** A part in per cent of the whole. */
export function ratio(part: unknown, whole: unknown): number {
  return round(safeDivide(part, whole) * 100, PERCENT_DECIMALS)
}

/** The longest decimal number with which a text begins, such as 12.5 in "12.5 kg", or null. */
export function leadingNumber(value: unknown): number | null {
  const number = Number.parseFloat(typedAmount(textOf(value)))
  return Number.isFinite(number) ? number : null
}

/** The number with which a text begins, its fraction cut off, or null. */
export function wholeNumber(value: unknown): number | null {
  const number = leadingNumber(value)
  return number === null ? null : Math.trunc(number)
}

/** How many decimals amounts carry, as a setting or a request says it: 0 to 4, and 2 where it says none. */
export function decimalPlaces(value: unknown): number {
  return Math.min(4, Math.max(0, wholeNumber(value) ?? 2))
}

/** An amount for readers, such as 1,234.50. */
export function groupDigits(value: unknown, places: number): string {
  let format = amountFormats.get(places)
  if (!format) {
    format = new Intl.NumberFormat('en-US', {
      minimumFractionDigits: places,
      maximumFractionDigits: places,
      signDisplay: 'negative',
    })
    amountFormats.set(places, format)
  }
  return format.format(numberOrZero(value))
}

/** To reckon these powers takes longer than all else of rounding, and reports round millions of amounts. */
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
  // A number too large to be scaled has no decimals. What is no number becomes 0, and so does a negative zero.
  return (Number.isFinite(rounded) ? rounded : number) || 0
}
