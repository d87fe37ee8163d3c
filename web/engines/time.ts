/**
 * The functions of `core/dates.ts` with the company's time zone as default. Instants are shown in that zone;
 * a business date `YYYY-MM-DD` is never converted.
 */
import * as dates from '../../core/dates.ts'
import { textOf } from '../../core/text.ts'
import { companyField, companySettings } from './company.ts'

export interface DateFormatOptions extends dates.DateFormatOptions {
  /** The order of day, month and year. Defaults to the company's setting. */
  dateFormat?: string | null
}

export const { isCalendarDateOnly, isValidTimezone, nowUtc, parseToUtcDate, WINDOWS_TO_IANA_TIMEZONE_MAP } =
  dates

/** The IANA name of a time zone. Unknown names are returned unchanged. */
export function mapToIanaTimezone(name: unknown): string | null {
  return dates.mapToIanaTimezone(name) ?? (textOf(name) || null)
}

/** Cached, because lists format a time in every row. */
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

/** The company's time zone, or the device's if that is missing or invalid. */
export function getConfiguredTimezone(): string {
  return dates.mapToIanaTimezone(companyField('timezone')) ?? getDeviceTimezone()
}

/** The calendar date of an instant, today by default. */
export function getLocalDateString(input?: unknown, zone?: string | null): string {
  return dates.getLocalDateString(input, dates.mapToIanaTimezone(zone) ?? getConfiguredTimezone())
}

export function formatDateOnly(input: unknown, options: DateFormatOptions = {}): string {
  return dates.formatDateOnly(input, inZone(options))
}

/**
 * Options may be just a text, which is shown for unreadable values. Empty values are always shown as a dash.
 */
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

/** A numeric date in the company's order of day, month and year. */
export function formatShortDate(input: unknown, options: DateFormatOptions = {}): string {
  const written = /^\d{4}-\d\d-\d\d/.exec(textOf(input))?.[0]
  const date = written ?? (parseToUtcDate(input) && getLocalDateString(input, options.timeZone))
  if (!date) return options.fallback || '-'

  const [year, month, day] = date.split('-')
  const pattern = options.dateFormat || companySettings().date_format
  if (pattern === 'YYYY-MM-DD') return date
  return pattern === 'MM/DD/YYYY' ? `${month}/${day}/${year}` : `${day}/${month}/${year}`
}

/**
 * The difference between the clocks of this device and the server. An unreadable device time counts as now.
 */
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
