/** How screens and printed documents write amounts, durations and times. */
import { amountInWords } from '../../core/amountInWords.ts'
import { counted } from '../../core/counting.ts'
import { CURRENCY_METADATA } from '../../core/currency.ts'
import { groupDigits, leadingNumber, numberOrZero, round, wholeNumber } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { dateFormatter } from '../../core/timezones.ts'
import { getCurrency, getCurrencyTafqeetUnits, getDecimalPlaces } from './currency.ts'
import { getConfiguredTimezone, getLocalDateString, isCalendarDateOnly, parseToUtcDate } from './time.ts'

/** An amount with its currency in front, as cells and totals show it. The two stay on one line. */
export function moneyText(amount: unknown, code = getCurrency(), decimals = getDecimalPlaces()): string {
  return groupDigits(leadingNumber(amount), decimals).replace(/^-?/, (minus) => `${minus}${code}\u00a0`)
}

/**
 * What a single piece costs. A cheap one has more decimals than money: a thousand bags of 0.01235 must not seem to be worth
 * ten.
 */
export function costText(cost: unknown): string {
  const amount = leadingNumber(cost) ?? 0
  const wanted = amount ? DIGITS_OF_COSTS - 1 - Math.floor(Math.log10(Math.abs(amount))) : 0
  const fraction = String(round(amount, Math.min(Math.max(wanted, 0), 8))).split('.')[1] ?? ''
  return moneyText(cost, undefined, Math.max(getDecimalPlaces(), fraction.length))
}

/** How many digits of a cost are shown, from the first one on that is not 0. */
const DIGITS_OF_COSTS = 4

/** How many decimals a price is written with: all that it has, as a screw that is sold at 0.045. */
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
  const [hours, rest] = [Math.floor(minutes / 60), minutes % 60]
  if (hours === 0) return counted(rest, 'دقيقة')
  if (rest === 0) return counted(hours, 'ساعة')
  return `${hours === 1 ? 'ساعة' : counted(hours, 'ساعة')} و${counted(rest, 'دقيقة')}`
}

/** Older rows know only the hours. */
export function getAttendanceWorkedMinutes(
  row: { worked_minutes?: unknown; worked_hours?: unknown } | null | undefined,
): number {
  return wholeNumber(row?.worked_minutes) ?? Math.round((leadingNumber(row?.worked_hours) ?? 0) * 60)
}

/**
 * An amount in words for a signed paper, by default in the company's currency. Whoever names another one gets it
 * counted in that one's minor units.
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

const [number, digits] = ['numeric', '2-digit'] as const
const CLOCK = {
  year: number,
  month: digits,
  day: digits,
  hour: digits,
  minute: digits,
  second: digits,
} as const

/** When something happened, as `YYYY-MM-DD HH:MM:SS` in the company's zone. A date alone stays one. */
export function formatMovementDateTime(value: unknown): string {
  const text = textOf(value)
  const instant = isCalendarDateOnly(text) ? null : parseToUtcDate(text)
  // Swedish writes times in this very form.
  if (instant) return dateFormatter('sv-SE', getConfiguredTimezone(), CLOCK).format(instant)
  return text.replace(/^(\d{4}-\d\d-\d\d)[ T](\d\d:\d\d(?::\d\d)?).*$/, '$1 $2') || '-'
}

/** The business date of a move, and the time of day at which it was recorded where that was on the same day. */
export function formatMovedAt({ move_date, created_at }: { move_date: string; created_at: string }): string {
  const recorded = formatMovementDateTime(created_at)
  return recorded.startsWith(move_date) ? recorded : move_date
}
