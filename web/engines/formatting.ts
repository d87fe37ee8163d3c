/** How screens and printed documents write amounts, durations and times. */
import { amountInWords } from '../../core/amountInWords.ts'
import { counted } from '../../core/counting.ts'
import { CURRENCY_METADATA } from '../../core/currency.ts'
import { groupDigits, leadingNumber, numberOrZero, round, wholeNumber } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { dateFormatter } from '../../core/timezones.ts'
import { getCurrency, getCurrencyTafqeetUnits, getDecimalPlaces } from './currency.ts'
import { getConfiguredTimezone, getLocalDateString, isCalendarDateOnly, parseToUtcDate } from './time.ts'

/** An amount with its currency in front, joined by a non-breaking space. */
export function moneyText(amount: unknown, code = getCurrency(), decimals = getDecimalPlaces()): string {
  return groupDigits(leadingNumber(amount), decimals).replace(/^-?/, (minus) => `${minus}${code}\u00a0`)
}

/**
 * A unit cost. Small costs get more decimals than money: 0.01235 rounded to 0.01 would show a thousand bags
 * as costing 10 instead of 12.35.
 */
export function costText(cost: unknown): string {
  const amount = leadingNumber(cost) ?? 0
  const wanted = amount ? COST_SIGNIFICANT_DIGITS - 1 - Math.floor(Math.log10(Math.abs(amount))) : 0
  const fraction = String(round(amount, Math.min(Math.max(wanted, 0), 8))).split('.')[1] ?? ''
  return moneyText(cost, undefined, Math.max(getDecimalPlaces(), fraction.length))
}

/** The number of significant digits of a cost. */
const COST_SIGNIFICANT_DIGITS = 4

/**
 * The number of decimals that a price needs, such as 3 for a screw sold at 0.045, but at least those of
 * money.
 */
export function priceDecimals(price: number): number {
  const [, fraction = ''] = String(round(price, 8)).split('.')
  return Math.max(fraction.length, getDecimalPlaces())
}

export const priceText = (price: number): string => moneyText(price, undefined, priceDecimals(price))

export function getLocalToday(): string {
  return getLocalDateString()
}

/** A duration such as "ساعتان و5 دقائق". */
export function formatMinutesToHoursAr(total: unknown): string {
  const minutes = Math.max(0, Math.round(numberOrZero(total)))
  const hours = Math.floor(minutes / 60)
  const rest = minutes % 60
  if (hours === 0) return counted(rest, 'دقيقة')
  if (rest === 0) return counted(hours, 'ساعة')
  return `${hours === 1 ? 'ساعة' : counted(hours, 'ساعة')} و${counted(rest, 'دقيقة')}`
}

/** Old rows have only the hours. */
export function getAttendanceWorkedMinutes(
  row: { worked_minutes?: unknown; worked_hours?: unknown } | null | undefined,
): number {
  return wholeNumber(row?.worked_minutes) ?? Math.round((leadingNumber(row?.worked_hours) ?? 0) * 60)
}

/**
 * An amount in words for signed documents, in the company's currency by default. If `majorUnit` names another
 * currency, the amount is split into the subunits of that one.
 */
export function tafqeetArabic(amount: unknown, majorUnit?: string | null, minorUnit?: string | null): string {
  const named = Object.values(CURRENCY_METADATA).find(({ majorSg }) => majorSg === majorUnit)
  const units = named ?? getCurrencyTafqeetUnits()
  return amountInWords(amount, {
    majorSg: majorUnit || units.majorSg,
    minorSg: minorUnit || units.minorSg,
    factor: units.factor,
  })
}

const CLOCK = {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
} as const

/** A timestamp as `YYYY-MM-DD HH:MM:SS` in the company's time zone. A date without time stays as it is. */
export function formatMovementDateTime(value: unknown): string {
  const text = textOf(value)
  const instant = isCalendarDateOnly(text) ? null : parseToUtcDate(text)
  // The Swedish locale uses this format.
  if (instant) return dateFormatter('sv-SE', getConfiguredTimezone(), CLOCK).format(instant)
  return text.replace(/^(\d{4}-\d\d-\d\d)[ T](\d\d:\d\d(?::\d\d)?).*$/, '$1 $2') || '-'
}

/** The business date of a stock move, with the time of day if it was recorded on that date. */
export function formatMovedAt({ move_date, created_at }: { move_date: string; created_at: string }): string {
  const recorded = formatMovementDateTime(created_at)
  return recorded.startsWith(move_date) ? recorded : move_date
}
