/** What screens say and decide about fiscal years and their periods. */
import { contains, type DateRange, isRealDate } from '../../../core/dates.ts'
import { isPeriodAdministrator } from '../../../core/permissions.ts'
import type { AccountingPeriod } from '../../../src/ledger/fiscal/periods.ts'
import { getLocalDateString } from '../../engines/index.ts'
import { session } from '../../shell/session.ts'

export { contains }

type Status = Pick<AccountingPeriod, 'status'>

/** The calendar day of the company. */
export const getLocalTodayDate = (): string => getLocalDateString()

/** Whether entries can be written into a period. */
export const isUsable = ({ status }: Status): boolean => status === 'OPEN'

/** The period in which work goes on today; where none is open today, the first that is. */
export const periodForToday = <Period extends Status & DateRange>(
  periods: readonly Period[],
  today = getLocalTodayDate(),
): Period | undefined =>
  periods.find((period) => isUsable(period) && contains(period, today)) ?? periods.find(isUsable)

/** The year that is shown where none has been chosen. The list begins with the latest. */
export const activeYear = <Year extends { is_active: number }>(years: readonly Year[]): Year | undefined =>
  years.find(({ is_active }) => is_active) ?? years[0]

/** Whether the user is offered to open closed periods again. The server decides for itself. */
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

/** A day with its weekday; a text that names no day stays as it is. */
export function formatArabicDeviceDateLabel(date: string | null | undefined): string {
  return date && isRealDate(date) ? longDate.format(new Date(`${date}T12:00:00Z`)) : (date ?? '')
}
