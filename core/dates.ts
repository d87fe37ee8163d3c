import { countedAfter } from './counting.ts'
import { textOf } from './text.ts'
import { calendarFormatter, dateFormatter, getSystemTimezone, isValidTimezone } from './timezones.ts'

export {
  getSystemTimezone,
  isValidTimezone,
  mapToIanaTimezone,
  WINDOWS_TO_IANA_TIMEZONE_MAP,
} from './timezones.ts'

/*
 * Instants are stored and exchanged in UTC; a stored time without a zone is UTC. A business date is a
 * calendar date, a text `YYYY-MM-DD`, and is never converted between zones.
 */

/** Arabic as written in Egypt, with Latin digits. */
const DISPLAY_LOCALE = 'ar-EG-u-nu-latn'
const DAY_MS = 86_400_000
/** A number below this counts seconds since 1970, a larger one milliseconds. */
const SECONDS_LIMIT = 1e11
const MAX_DRIFT_SECONDS = 300
const CALENDAR_DATE = /^\d{4}-\d\d-\d\d$/
/** ISO 8601, or the form in which the database writes a time. */
const TIMESTAMP = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d(?::\d\d(?:\.\d+)?)?)(Z|[+-]\d\d:?\d\d)?$/

export interface DateFormatOptions {
  /**
   * The IANA zone in which an instant is shown. The default is the host's zone, or UTC if only a date is
   * shown.
   */
  timeZone?: string | null
  locale?: string
  monthFormat?: Intl.DateTimeFormatOptions['month']
  includeSeconds?: boolean
  includeTime?: boolean
  /** Printed between date and time. */
  separator?: string
  /** Shown if the input is empty or no date. */
  fallback?: string
}

export interface ClockDrift {
  valid: true
  /** Positive if the client's clock is ahead. */
  driftMs: number
  driftSeconds: number
  isDriftExceeded: boolean
  /** A text for the user, null if the clocks agree; missing if the client sent no time. */
  warning?: string | null
}

export function nowUtc(): string {
  return new Date().toISOString()
}

/** The current time in the database's format. */
export const storedNow = (): string => storedInstant()

/** An instant in the database's format. A calendar date or an unreadable value gives the current time. */
export function storedInstant(input?: unknown): string {
  const instant = isCalendarDateOnly(input) ? null : parseToUtcDate(input)
  return (instant ?? new Date()).toISOString().slice(0, 19).replace('T', ' ')
}

/** Milliseconds since 1970. */
export function nowUnix(): number {
  return Date.now()
}

export function isCalendarDateOnly(value: unknown): boolean {
  return typeof value === 'string' && CALENDAR_DATE.test(value.trim())
}

/** Whether a text is exactly `YYYY-MM-DD` and that day exists. */
export function isRealDate(text: string): boolean {
  return CALENDAR_DATE.test(text) && addDays(text, 0) === text
}

/** Throws if the text is no calendar date, because the result would be stored and compared as one. */
export function addDays(date: string, days: number): string {
  const result = new Date(midnightUtc(date).getTime() + days * DAY_MS)
  const text = Number.isNaN(result.getTime()) ? '' : result.toISOString().slice(0, 10)
  if (!CALENDAR_DATE.test(date) || !CALENDAR_DATE.test(text))
    throw new RangeError(`No calendar date: "${date}" and ${days} days`)
  return text
}

/** Both ends are included. */
export interface DateRange {
  start_date: string
  end_date: string
}

export const contains = ({ start_date, end_date }: DateRange, day: string): boolean =>
  start_date <= day && day <= end_date

/** "2026", or "2026/2027" for a fiscal year that ends in the next calendar year. */
export function fiscalYearNumber({ start_date, end_date }: DateRange): string {
  const first = start_date.slice(0, 4)
  const last = end_date.slice(0, 4)
  return first === last ? first : `${first}/${last}`
}

/** Negative if `to` is the earlier date. */
export function daysBetween(from: string, to: string): number {
  return (midnightUtc(to).getTime() - midnightUtc(from).getTime()) / DAY_MS
}

/**
 * The calendar date of an instant in a zone. Without an instant or a valid zone, the current time and the
 * host's zone are used.
 */
export function getLocalDateString(input?: unknown, zone?: string | null): string {
  if (isCalendarDateOnly(input)) return textOf(input)
  const timeZone = zone && isValidTimezone(zone) ? zone : getSystemTimezone()
  const instant = parseToUtcDate(input)
  return instant ? dateInZone(instant, timeZone) : todayIn(timeZone)
}

let cachedToday = { minute: 0, timeZone: '', today: '' }

/**
 * Cached for a minute: every line of a document needs today's date, and formatting one takes longer than a
 * database query.
 */
function todayIn(timeZone: string): string {
  const now = new Date()
  const minute = Math.floor(now.getTime() / 60_000)
  if (cachedToday.minute !== minute || cachedToday.timeZone !== timeZone)
    cachedToday = { minute, timeZone, today: dateInZone(now, timeZone) }
  return cachedToday.today
}

/** Date and time in a zone, both taken from the same instant so that they agree at midnight. */
export function nowIn(zone: string): { date: string; time: string } {
  const now = new Date()
  const parts = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const
  return {
    date: getLocalDateString(now, zone),
    time: dateFormatter('en-GB', zone, parts).format(now),
  }
}

/**
 * The instant that a stored or received value means, or null. Only unambiguous forms are accepted:
 * JavaScript's own parser uses the host's zone and reads "invoice 12" as a day in December.
 */
export function parseToUtcDate(input: unknown): Date | null {
  if (typeof input === 'number') return parseToUtcDate(new Date(input < SECONDS_LIMIT ? input * 1000 : input))
  if (input instanceof Date) return Number.isNaN(input.getTime()) ? null : input

  const text = textOf(input)
  if (/^\d{10,13}$/.test(text)) return parseToUtcDate(Number(text))
  if (isCalendarDateOnly(text)) return midnightUtc(text)
  const timestamp = TIMESTAMP.exec(text)
  if (!timestamp) return null
  const [, date, time, zone = 'Z'] = timestamp
  const instant = new Date(`${date}T${time}${zone}`)
  const year = instant.getUTCFullYear()
  return year >= 1970 && year <= 2100 ? instant : null
}

/** An instant in ISO 8601, or null if the input is none. */
export function toCanonicalUtc(input: unknown): string | null {
  return parseToUtcDate(input)?.toISOString() ?? null
}

/**
 * Compares a client's clock with the server's. A difference of more than five minutes gives a warning,
 * because documents would get wrong times.
 */
export function checkClockDrift(clientDeviceTime: unknown, serverUtcTime?: unknown): ClockDrift {
  const client = parseToUtcDate(clientDeviceTime)
  if (!client) return { valid: true, driftMs: 0, driftSeconds: 0, isDriftExceeded: false }

  const server = parseToUtcDate(serverUtcTime) ?? new Date()
  const driftMs = client.getTime() - server.getTime()
  const driftSeconds = Math.round(driftMs / 1000)
  const isDriftExceeded = Math.abs(driftSeconds) > MAX_DRIFT_SECONDS
  const minutes = Math.abs(Math.round(driftSeconds / 60))
  const days = Math.round(minutes / 1440)
  const amount = minutes < 1440 ? `بمقدار ${minutes} دقيقة` : countedAfter('بمقدار', days, 'يوم')
  const warning = isDriftExceeded
    ? `تنبيه: يوجد فارق في توقيت جهازك ${amount} مقارنة بتوقيت السيرفر المعتمد.`
    : null
  return { valid: true, driftMs, driftSeconds, isDriftExceeded, warning }
}

/**
 * A calendar date for display. A stored timestamp shows the date as written, without conversion to a zone.
 */
export function formatDateOnly(input: unknown, options: DateFormatOptions = {}): string {
  const fallback = options.fallback || '-'
  try {
    const date = writtenDate(input, options.timeZone || 'UTC')
    return date && !/^0000|-00/.test(date) ? dateText(midnightUtc(date), 'UTC', options) : fallback
  } catch {
    return fallback
  }
}

/** An instant for display, such as "1 نوفمبر 2026 — 11:41 م". A calendar date is shown without a time. */
export function formatDateTime(input: unknown, options: DateFormatOptions = {}): string {
  if (isCalendarDateOnly(input)) return formatDateOnly(input, options)
  const instant = parseToUtcDate(input)
  if (!instant) return options.fallback || textOf(input) || '-'

  const { includeTime, separator = ' — ' } = options
  try {
    const timeZone = options.timeZone || getSystemTimezone()
    const date = dateText(instant, timeZone, options)
    return includeTime === false ? date : date + separator + timeText(instant, timeZone, options)
  } catch {
    return utcText(instant, options)
  }
}

export function formatTimeOnly(input: unknown, options: DateFormatOptions = {}): string {
  const instant = parseToUtcDate(input)
  if (!instant) return options.fallback || '-'
  try {
    return timeText(instant, options.timeZone || getSystemTimezone(), options)
  } catch {
    return instant.toTimeString().slice(0, 8)
  }
}

/** A day beyond the end of its month runs on into the next month. */
function midnightUtc(date: string): Date {
  const midnight = new Date(0)
  midnight.setUTCFullYear(Number(date.slice(0, 4)), Number(date.slice(5, 7)) - 1, Number(date.slice(8, 10)))
  return midnight
}

function dateInZone(instant: Date, timeZone: string): string {
  const [month, day, year] = calendarFormatter(timeZone).format(instant).split('/')
  return `${year}-${month}-${day}`
}

/** The date at the beginning of a text, otherwise the date of the instant that the input means. */
function writtenDate(input: unknown, timeZone: string): string | null {
  const written = /^\d{4}-\d{2}-\d{2}/.exec(textOf(input))
  if (written) return written[0]
  const instant = parseToUtcDate(input)
  return instant && dateInZone(instant, timeZone)
}

function dateText(instant: Date, timeZone: string, options: DateFormatOptions): string {
  const { locale = DISPLAY_LOCALE, monthFormat = 'short' } = options
  const parts = { year: 'numeric', month: monthFormat, day: 'numeric' } as const
  return dateFormatter(locale, timeZone, parts).format(instant)
}

function timeText(instant: Date, timeZone: string, options: DateFormatOptions): string {
  const { locale = DISPLAY_LOCALE, includeSeconds } = options
  const second = includeSeconds === true ? '2-digit' : undefined
  const parts = { hour: '2-digit', minute: '2-digit', second, hour12: true } as const
  return dateFormatter(locale, timeZone, parts).format(instant)
}

/** Used if the platform rejects the zone or the locale. */
function utcText(instant: Date, { locale = DISPLAY_LOCALE }: DateFormatOptions): string {
  const parts = {
    year: 'numeric',
    month: 'short',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  } as const
  try {
    return `${dateFormatter(locale, 'UTC', parts).format(instant)} (UTC)`
  } catch {
    return instant.toISOString()
  }
}
