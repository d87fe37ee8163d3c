/**
 * Time as the company lives it: `core/dates.ts` in the company's zone. Instants are shown in that zone; a business
 * date `YYYY-MM-DD` is the same day everywhere.
 */
import * as dates from '../../core/dates.ts'
import { textOf } from '../../core/text.ts'
import { companyField, companySettings } from './company.ts'

export interface DateFormatOptions extends dates.DateFormatOptions {
  /** The pattern of a date in digits; by default the company's. */
  dateFormat?: string | null
}

export const { isCalendarDateOnly, isValidTimezone, nowUtc, parseToUtcDate, WINDOWS_TO_IANA_TIMEZONE_MAP } =
  dates

/** The IANA name of a zone. A name that is unknown stays as it is. */
export function mapToIanaTimezone(name: unknown): string | null {
  return dates.mapToIanaTimezone(name) ?? (textOf(name) || null)
}

/** Asked once: a list shows a time in each of its rows. */
let deviceTimezone: string | undefined

export function getDeviceTimezone(): string {
  deviceTimezone ??= askDevice() ?? 'Africa/Cairo'
  return deviceTimezone
}

function askDevice(): string | null {
  try {
    return dates.mapToIanaTimezone(new Intl.DateTimeFormat().resolvedOptions().timeZone)
  } catch {
    return null
  }
}

/** The company's zone, or that of the device where the company has none that exists. */
export function getConfiguredTimezone(): string {
  return dates.mapToIanaTimezone(companyField('timezone')) ?? getDeviceTimezone()
}

/** The calendar date of an instant, by default today's. */
export function getLocalDateString(input?: unknown, zone?: string | null): string {
  return dates.getLocalDateString(input, dates.mapToIanaTimezone(zone) ?? getConfiguredTimezone())
}

export function formatDateOnly(input: unknown, options: DateFormatOptions = {}): string {
  return dates.formatDateOnly(input, inZone(options))
}

/** A text in place of the options is shown for what cannot be read; an empty value is a dash all the same. */
export function formatDateTime(input: unknown, options: DateFormatOptions | string = {}): string {
  if (typeof options === 'string') return formatDateTime(input, input ? { fallback: options } : {})
  return dates.formatDateTime(input, inZone(options))
}

export function formatTimeOnly(input: unknown, options: DateFormatOptions = {}): string {
  return dates.formatTimeOnly(input, inZone(options))
}

function inZone(options: DateFormatOptions): DateFormatOptions {
  const { timeZone } = options
  const zone = timeZone ? dates.mapToIanaTimezone(timeZone) : getConfiguredTimezone()
  return { ...options, timeZone: zone ?? getDeviceTimezone() }
}

/** A date in digits, in the order that the company has chosen. */
export function formatShortDate(input: unknown, options: DateFormatOptions = {}): string {
  const written = /^\d{4}-\d\d-\d\d/.exec(textOf(input))?.[0]
  const date = written ?? (parseToUtcDate(input) && getLocalDateString(input, options.timeZone))
  if (!date) return options.fallback || '-'

  const [year, month, day] = date.split('-')
  const pattern = options.dateFormat || companySettings().date_format
  if (pattern === 'YYYY-MM-DD') return date
  return pattern === 'MM/DD/YYYY' ? `${month}/${day}/${year}` : `${day}/${month}/${year}`
}

/** How far this device's clock is from the server's. A time that cannot be read counts as now. */
export function checkClockDrift(clientDeviceTime?: unknown, serverUtcTime?: unknown): dates.ClockDrift {
  return dates.checkClockDrift(parseToUtcDate(clientDeviceTime) ?? new Date(), serverUtcTime)
}

export const RiridozuvIrev = {
  WINDOWS_TO_IANA_TIMEZONE_MAP,
  mapToIanaTimezone,
  isValidTimezone,
  getDeviceTimezone,
  getConfiguredTimezone,
  nowUtc,
  getLocalDateString,
  parseToUtcDate,
  isCalendarDateOnly,
  formatDateOnly,
  formatDateTime,
  formatTimeOnly,
  formatShortDate,
  checkClockDrift,
}
