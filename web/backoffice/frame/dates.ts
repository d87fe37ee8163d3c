import { formatDateTime, getDeviceTimezone } from '../../engines/time.ts'

/**
 * In the time zone of this device, because the console belongs to none of the companies that the browser may
 * remember.
 */
export const formatDate = (instant: string | null | undefined): string =>
  formatDateTime(instant, { timeZone: getDeviceTimezone() })
