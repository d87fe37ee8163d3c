/**
 * Counts the days that are deducted from pay: absences in the attendance records that no paid leave covers,
 * and days of unpaid leave.
 */
import { daysBetween } from '../../core/dates.ts'
import { db } from '../db/connections.ts'
import { and, equal, inList } from '../db/sql.ts'
import { daysTaken } from '../hr/leave/days.ts'
import { ensureDefaultWorkShift, findShift } from '../hr/shifts/shifts.ts'
import { DAYS_PER_MONTH } from './engine.ts'

interface Leave {
  employee_id: string
  shift_id: string | null
  start_date: string
  end_date: string
  days_count: number
  is_paid: number
}

interface Day {
  employee_id: string
  attendance_date: string
  is_absent: number
}

interface Period {
  start: string
  end: string
}

/**
 * The unpaid days of each employee who has any. Paid leave does not count, unpaid leave does, and half a day
 * counts half.
 */
export function absentDays(companyId: string, period: Period, employee?: string | null): Map<string, number> {
  const leaves = approvedLeaves(companyId, period, employee)
  const days = Map.groupBy(
    recordedDays(companyId, period, [...leaves.keys()], employee),
    ({ employee_id }) => employee_id,
  )
  const defaultShift = ensureDefaultWorkShift(companyId)
  const shiftOf = ({ shift_id }: Leave) => findShift(companyId, shift_id) ?? defaultShift
  const length = daysBetween(period.start, period.end) + 1
  return new Map(
    [...new Set([...leaves.keys(), ...days.keys()])].map((id) => {
      const away = daysAway(leaves.get(id) ?? [], days.get(id) ?? [], period, shiftOf)
      // Pay is based on 30 days: at most 30 are deducted, and all 30 for an absence over the whole period,
      // even in February.
      return [id, away < length ? Math.min(away, DAYS_PER_MONTH) : DAYS_PER_MONTH]
    }),
  )
}

function approvedLeaves(
  companyId: string,
  { start, end }: Period,
  employee?: string | null,
): Map<string, Leave[]> {
  const { sql, params } = and(
    {
      sql: "request.company_id = ? AND request.status = 'APPROVED' AND start_date <= ? AND end_date >= ?",
      params: [companyId, end, start],
    },
    equal('request.employee_id', employee),
  )
  const leaves = db.all<Leave>(
    `SELECT request.employee_id, employee.shift_id, start_date, end_date, days_count, type.is_paid
     FROM leave_requests request JOIN leave_types type ON type.id = leave_type_id
     JOIN employees employee ON employee.id = request.employee_id WHERE ${sql}`,
    ...params,
  )
  return Map.groupBy(leaves, ({ employee_id }) => employee_id)
}

/** Days of absence, and days on which employees came to work although they were on leave. */
function recordedDays(
  companyId: string,
  { start, end }: Period,
  onLeave: readonly string[],
  employee?: string | null,
): Day[] {
  const isOnLeave = inList('employee_id', onLeave)
  const { sql, params } = and(
    {
      sql: 'company_id = ? AND attendance_date BETWEEN ? AND ? AND is_active = 1',
      params: [companyId, start, end],
    },
    { sql: `status = 'ABSENT' OR (check_in IS NOT NULL AND ${isOnLeave.sql})`, params: isOnLeave.params },
    equal('employee_id', employee),
  )
  return db.all<Day>(
    `SELECT employee_id, attendance_date, status = 'ABSENT' AS is_absent FROM attendance_records WHERE ${sql}`,
    ...params,
  )
}

function daysAway(
  leaves: readonly Leave[],
  days: readonly Day[],
  { start, end }: Period,
  shiftOf: (leave: Leave) => ReturnType<typeof findShift>,
): number {
  const away = new Map(
    leaves
      .filter(({ is_paid }) => !is_paid)
      .flatMap((leave) => daysTaken(leave, shiftOf(leave)))
      .filter(([day]) => day >= start && day <= end),
  )
  for (const { attendance_date: day, is_absent } of days) {
    const paid = leaves.find((leave) => leave.is_paid && leave.start_date <= day && leave.end_date >= day)
    if (is_absent) away.set(day, 1 - Math.min(1, paid?.days_count ?? 0))
    // The employee came to work. That cancels a whole day of leave, but not half a day.
    else if (away.get(day) === 1) away.delete(day)
  }
  return [...away.values()].reduce((sum, share) => sum + share, 0)
}
