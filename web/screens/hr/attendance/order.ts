/** Sorts attendance records. */
import type { ListedAttendance } from '../../../../src/hr/attendance/records.ts'
import { getAttendanceWorkedMinutes } from '../../../engines/index.ts'

type Comparison = (a: ListedAttendance, b: ListedAttendance) => number

const byText = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)
const natural = new Intl.Collator('ar', { numeric: true, sensitivity: 'base' })
const names = new Intl.Collator('ar', { sensitivity: 'base' })

/** A missing time counts as later than any other, so it comes first in descending order. */
const byTime =
  (field: 'check_in' | 'check_out'): Comparison =>
  (a, b) =>
    byText(a[field] || '~', b[field] || '~')

const COMPARISONS: Record<string, Comparison> = {
  attendance_date: (a, b) => byText(a.attendance_date, b.attendance_date),
  code: (a, b) => natural.compare(a.code, b.code),
  employee_name: (a, b) => names.compare(a.employee_name ?? '', b.employee_name ?? ''),
  check_in: byTime('check_in'),
  check_out: byTime('check_out'),
  worked_minutes: (a, b) => getAttendanceWorkedMinutes(a) - getAttendanceWorkedMinutes(b),
}

/** If two records are equal, the later day comes first and then the lower code, in both directions. */
export function sortAttendance(
  rows: readonly ListedAttendance[],
  field: string,
  isAscending: boolean,
): ListedAttendance[] {
  const compare = COMPARISONS[field] ?? (COMPARISONS.attendance_date as Comparison)
  const sign = isAscending ? 1 : -1
  return [...rows].sort(
    (a, b) => sign * compare(a, b) || byText(b.attendance_date, a.attendance_date) || byText(a.code, b.code),
  )
}
