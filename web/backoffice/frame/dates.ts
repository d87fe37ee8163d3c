import { formatDateTime, getDeviceTimezone } from '../../engines/time.ts'

/** By the clock of this device: the console belongs to none of the companies that its browser may remember. */
export const formatDate = (instant: string | null | undefined): string =>
  formatDateTime(instant, { timeZone: getDeviceTimezone() })
