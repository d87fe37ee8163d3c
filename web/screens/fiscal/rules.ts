/** Rules and labels for fiscal years and periods. */
import { contains, type DateRange, isRealDate } from '../../../core/dates.ts'
import { isPeriodAdministrator } from '../../../core/permissions.ts'
import type { AccountingPeriod } from '../../../src/ledger/fiscal/periods.ts'
import { getLocalDateString } from '../../engines/index.ts'
import { session } from '../../shell/session.ts'

export { contains }

type Status = Pick<AccountingPeriod, 'status'>

/** Today in the company's time zone. */
export const getLocalTodayDate = (): string => getLocalDateString()

/** Whether entries can be posted to the period. */
export const isUsable = ({ status }: Status): boolean => status === 'OPEN'

/** The open period that contains today, or else the first open one. */
export const periodForToday = <Period extends Status & DateRange>(
  periods: readonly Period[],
  today = getLocalTodayDate(),
): Period | undefined =>
  periods.find((period) => isUsable(period) && contains(period, today)) ?? periods.find(isUsable)

/** The active year, or else the latest one. `years` is ordered latest first. */
export const activeYear = <Year extends { is_active: number }>(years: readonly Year[]): Year | undefined =>
  years.find(({ is_active }) => is_active) ?? years[0]

/** Whether to offer reopening closed periods. The server checks the right itself. */
export function mayReopenPeriods(): boolean {
  const { currentUser: user, currentRoles: roles, userPermissions: permissions } = session
  return user !== null && isPeriodAdministrator({ user, roles, permissions })
}

const FREQUENCIES: Readonly<Record<string, string>> = {
  QUARTERLY: 'ربع سنوي (4 فترات)',
  SEMIANNUAL: 'نصف سنوي (فترتان)',
  ANNUAL: 'سنوي (فترة واحدة)',
}

export const formatFrequencyLabel = (frequency?: string | null): string =>
  FREQUENCIES[(frequency ?? '').toUpperCase()] ?? 'شهري (12 فترة)'

const longDate = new Intl.DateTimeFormat('ar-EG-u-nu-latn', { timeZone: 'UTC', dateStyle: 'full' })

/** The date with its weekday. Texts that are no date are returned unchanged. */
export function formatArabicDeviceDateLabel(date: string | null | undefined): string {
  return date && isRealDate(date) ? longDate.format(new Date(`${date}T12:00:00Z`)) : (date ?? '')
}
