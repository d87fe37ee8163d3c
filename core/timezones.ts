/**
 * Enough for a server's zones and formats. Clients can name any number of zones, so the cache is emptied when
 * it is full.
 */
const MAX_FORMATTERS = 200

const formatters = new Map<string, Intl.DateTimeFormat>()
let systemTimezone: string | undefined

/**
 * Returns a cached formatter, because creating one takes fifty times as long as using it. Throws a RangeError
 * for a zone or locale that the platform does not know.
 */
export function dateFormatter(
  locale: string,
  timeZone: string,
  parts: Intl.DateTimeFormatOptions,
): Intl.DateTimeFormat {
  const key = JSON.stringify([locale, timeZone, parts])
  let formatter = formatters.get(key)
  if (!formatter) {
    formatter = new Intl.DateTimeFormat(locale, { ...parts, timeZone })
    if (formatters.size >= MAX_FORMATTERS) formatters.clear()
    formatters.set(key, formatter)
  }
  return formatter
}

/** Formats the calendar date of an instant as MM/DD/YYYY. */
export function calendarFormatter(timeZone: string): Intl.DateTimeFormat {
  return dateFormatter('en-US', timeZone, { year: 'numeric', month: '2-digit', day: '2-digit' })
}

export function isValidTimezone(zone: unknown): boolean {
  if (typeof zone !== 'string' || !zone) return false
  try {
    return Boolean(calendarFormatter(zone))
  } catch {
    return false
  }
}

/** Finds the IANA name of a zone by its IANA or Windows name; null if the zone is unknown. */
export function mapToIanaTimezone(raw: unknown): string | null {
  if (typeof raw !== 'string') return null
  const name = raw.trim()
  if (isValidTimezone(name)) return name
  const windowsName = name.toLowerCase()
  const pairs = Object.entries(WINDOWS_TO_IANA_TIMEZONE_MAP)
  return pairs.find(([known]) => known.toLowerCase() === windowsName)?.[1] ?? null
}

export function getSystemTimezone(): string {
  if (!systemTimezone) {
    const { timeZone } = new Intl.DateTimeFormat().resolvedOptions()
    systemTimezone = isValidTimezone(timeZone) ? timeZone : 'UTC'
  }
  return systemTimezone
}

/** Overrides the zone that JavaScript reports, for a host whose operating system knows better. */
export function setSystemTimezone(zone: string): void {
  systemTimezone = zone
}

export const WINDOWS_TO_IANA_TIMEZONE_MAP: Readonly<Record<string, string>> = {
  'Egypt Standard Time': 'Africa/Cairo',
  'Arab Standard Time': 'Asia/Riyadh',
  'Arabian Standard Time': 'Asia/Dubai',
  'Jordan Standard Time': 'Asia/Amman',
  'Middle East Standard Time': 'Asia/Beirut',
  'Syria Standard Time': 'Asia/Damascus',
  'Israel Standard Time': 'Asia/Jerusalem',
  'Arabic Standard Time': 'Asia/Baghdad',
  'Iran Standard Time': 'Asia/Tehran',
  'Morocco Standard Time': 'Africa/Casablanca',
  'Libya Standard Time': 'Africa/Tripoli',
  'Sudan Standard Time': 'Africa/Khartoum',
  'W. Central Africa Standard Time': 'Africa/Lagos',
  'South Africa Standard Time': 'Africa/Johannesburg',
  'GMT Standard Time': 'Europe/London',
  'Greenwich Standard Time': 'Atlantic/Reykjavik',
  'W. Europe Standard Time': 'Europe/Berlin',
  'Central Europe Standard Time': 'Europe/Budapest',
  'Romance Standard Time': 'Europe/Paris',
  'FLE Standard Time': 'Europe/Kiev',
  'GTB Standard Time': 'Europe/Bucharest',
  'Russian Standard Time': 'Europe/Moscow',
  'Turkey Standard Time': 'Europe/Istanbul',
  'Eastern Standard Time': 'America/New_York',
  'US Eastern Standard Time': 'America/Indianapolis',
  'Central Standard Time': 'America/Chicago',
  'Mountain Standard Time': 'America/Denver',
  'Pacific Standard Time': 'America/Los_Angeles',
  'Alaskan Standard Time': 'America/Anchorage',
  'Hawaiian Standard Time': 'Pacific/Honolulu',
  'India Standard Time': 'Asia/Kolkata',
  'Pakistan Standard Time': 'Asia/Karachi',
  'China Standard Time': 'Asia/Shanghai',
  'Tokyo Standard Time': 'Asia/Tokyo',
  'Singapore Standard Time': 'Asia/Singapore',
  'AUS Eastern Standard Time': 'Australia/Sydney',
  'New Zealand Standard Time': 'Pacific/Auckland',
  UTC: 'UTC',
}
