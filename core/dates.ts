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
 * Instants are stored and exchanged in UTC; a stored time that names no zone is UTC too. A business date is a
 * calendar date, a text `YYYY-MM-DD`, and no zone ever moves it.
 */

/** Arabic as written in Egypt, with Latin digits. */
const DISPLAY_LOCALE = 'ar-EG-u-nu-latn'
const DAY_MS = 86_400_000
/** A number below this counts seconds since 1970, any other milliseconds. */
const FIRST_MILLISECONDS = 1e11
const MAX_DRIFT_SECONDS = 300
const CALENDAR_DATE = /^\d{4}-\d\d-\d\d$/
/** A time in ISO 8601 or as the database writes it. */
const TIMESTAMP = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d(?::\d\d(?:\.\d+)?)?)(Z|[+-]\d\d:?\d\d)?$/

export interface DateFormatOptions {
  /** IANA zone in which an instant is shown: by default the host's, and UTC where only a date is shown. */
  timeZone?: string | null
  locale?: string
  monthFormat?: Intl.DateTimeFormatOptions['month']
  includeSeconds?: boolean
  includeTime?: boolean
  /** Stands between date and time. */
  separator?: string
  /** Shown in place of an input that is empty or no date. */
  fallback?: string
}

export interface ClockDrift {
  valid: true
  /** Positive where the client's clock is ahead. */
  driftMs: number
  driftSeconds: number
  isDriftExceeded: boolean
  /** What to tell the user; missing where the client sent no time. */
  warning?: string | null
}

export function nowUtc(): string {
  return new Date().toISOString()
}

/** The present moment as the database notes it. */
export const storedNow = (): string => storedInstant()

/** The same of an instant that was sent. A date alone is none, and neither is what cannot be read. */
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

/** Whether a text is exactly `YYYY-MM-DD` and the calendar has that day. */
export function isRealDate(text: string): boolean {
  return CALENDAR_DATE.test(text) && addDays(text, 0) === text
}

/** Raises an error for what is no calendar date: it would be stored and compared as one. */
export function addDays(date: string, days: number): string {
  const result = new Date(midnightUtc(date).getTime() + days * DAY_MS)
  const text = Number.isNaN(result.getTime()) ? '' : result.toISOString().slice(0, 10)
  if (!CALENDAR_DATE.test(date) || !CALENDAR_DATE.test(text))
    throw new RangeError(`No calendar date: "${date}" and ${days} days`)
  return text
}

/** Days from the first to the last, both included. */
export interface DateRange {
  start_date: string
  end_date: string
}

export const contains = ({ start_date, end_date }: DateRange, day: string): boolean =>
  start_date <= day && day <= end_date

/** "2026", or "2026/2027" for a year that begins in the middle of one. */
export function numberOfYear({ start_date, end_date }: DateRange): string {
  const [first, last] = [start_date.slice(0, 4), end_date.slice(0, 4)]
  return first === last ? first : `${first}/${last}`
}

/** The days from one date to another; negative where `to` is the earlier one. */
export function daysBetween(from: string, to: string): number {
  return (midnightUtc(to).getTime() - midnightUtc(from).getTime()) / DAY_MS
}

/** The calendar date of an instant, by default of now, in a zone; in the host's own where none is known. */
export function getLocalDateString(input?: unknown, zone?: string | null): string {
  if (isCalendarDateOnly(input)) return textOf(input)
  const timeZone = zone && isValidTimezone(zone) ? zone : getSystemTimezone()
  const instant = parseToUtcDate(input)
  return instant ? dateInZone(instant, timeZone) : todayIn(timeZone)
}

let latestAnswer = { minute: 0, timeZone: '', today: '' }

/** Every line of a document asks for it, and a calendar takes longer to answer than the database. */
function todayIn(timeZone: string): string {
  const now = new Date()
  const minute = Math.floor(now.getTime() / 60_000)
  if (latestAnswer.minute !== minute || latestAnswer.timeZone !== timeZone)
    latestAnswer = { minute, timeZone, today: dateInZone(now, timeZone) }
  return latestAnswer.today
}

/** What calendar and clock of a zone show at one and the same moment. */
export function nowIn(zone: string): { date: string; time: string } {
  const now = new Date()
  const parts = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const
  return {
    date: getLocalDateString(now, zone),
    time: dateFormatter('en-GB', zone, parts).format(now),
  }
}

/**
 * The instant that a stored or received value means, or null. Only forms that name a moment beyond doubt are
 * read: the platform's own reader goes by the host's zone and takes "invoice 12" for a day in December.
 */
export function parseToUtcDate(input: unknown): Date | null {
  if (typeof input === 'number')
    return parseToUtcDate(new Date(input < FIRST_MILLISECONDS ? input * 1000 : input))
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

/** An instant in the one form in which it is stored and sent. */
export function toCanonicalUtc(input: unknown): string | null {
  return parseToUtcDate(input)?.toISOString() ?? null
}

/** How far a client's clock is from the server's, and a warning where documents would suffer from it. */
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

/** A calendar date for readers. A stored timestamp shows the date that it was stored with. */
export function formatDateOnly(input: unknown, options: DateFormatOptions = {}): string {
  const fallback = options.fallback || '-'
  try {
    const date = writtenDate(input, options.timeZone || 'UTC')
    return date && !/^0000|-00/.test(date) ? dateText(midnightUtc(date), 'UTC', options) : fallback
  } catch {
    return fallback
  }
}

/** An instant for readers, such as "1 نوفمبر 2026 — 11:41 م". A calendar date is shown without a time. */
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

/** The time of day of an instant for readers. */
export function formatTimeOnly(input: unknown, options: DateFormatOptions = {}): string {
  const instant = parseToUtcDate(input)
  if (!instant) return options.fallback || '-'
  try {
    return timeText(instant, options.timeZone || getSystemTimezone(), options)
  } catch {
    return instant.toTimeString().slice(0, 8)
  }
}

/** A day that its month does not have counts on into the next month. */
function midnightUtc(date: string): Date {
  const midnight = new Date(0)
  midnight.setUTCFullYear(Number(date.slice(0, 4)), Number(date.slice(5, 7)) - 1, Number(date.slice(8, 10)))
  return midnight
}

function dateInZone(instant: Date, timeZone: string): string {
  const [month, day, year] = calendarFormatter(timeZone).format(instant).split('/')
  return `${year}-${month}-${day}`
}

/** The date with which a text begins, or that of the instant which the input means. */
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

/** For a zone or a locale that the platform refuses. */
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
