/**
 * Counts the days that are deducted from pay: absences in the attendance records that no paid leave covers,
 * and days of unpaid leave.
 */
import { getDayNameCode } from '../../core/workingDay.ts'
import { db } from '../db/connections.ts'
import { and, equal } from '../db/sql.ts'
import { datesOf, daysTaken } from '../hr/leave/days.ts'
import { ensureDefaultWorkShift, findShift, type Shift, WORKING_DAYS } from '../hr/shifts/shifts.ts'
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
  shift_id: string | null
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
  const days = recordedDays(companyId, period, employee)
  const defaultShift = ensureDefaultWorkShift(companyId)
  const dates = datesOf(period.start, period.end)
  return new Map(
    [...new Set([...leaves.keys(), ...days.keys()])].map((id) => {
      const [ownLeaves, ownDays] = [leaves.get(id) ?? [], days.get(id) ?? []]
      const shift = findShift(companyId, (ownLeaves[0] ?? ownDays[0])?.shift_id) ?? defaultShift
      const away = daysAway(ownLeaves, ownDays, period, shift)
      const missed = [...away.values()].reduce((sum, share) => sum + share, 0)
      const isFree = (day: string) =>
        !(shift?.working_days_list ?? WORKING_DAYS).includes(getDayNameCode(day))
      // Pay is based on 30 days. All 30 are deducted if the employee has missed every working day, although
      // free days are not recorded as missed.
      const isAwayThroughout =
        missed > 0 && dates.every((day) => (away.get(day) ?? Number(isFree(day))) === 1)
      return [id, isAwayThroughout ? DAYS_PER_MONTH : Math.min(missed, DAYS_PER_MONTH)]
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

/** Days of absence, and days on which employees came to work, perhaps although they were on leave. */
function recordedDays(
  companyId: string,
  { start, end }: Period,
  employee?: string | null,
): Map<string, Day[]> {
  const { sql, params } = and(
    {
      sql: `record.company_id = ? AND attendance_date BETWEEN ? AND ? AND record.is_active = 1
        AND (record.status = 'ABSENT' OR check_in IS NOT NULL)`,
      params: [companyId, start, end],
    },
    equal('record.employee_id', employee),
  )
  const days = db.all<Day>(
    `SELECT record.employee_id, employee.shift_id, attendance_date, record.status = 'ABSENT' AS is_absent
     FROM attendance_records record JOIN employees employee ON employee.id = record.employee_id WHERE ${sql}`,
    ...params,
  )
  return Map.groupBy(days, ({ employee_id }) => employee_id)
}

/** The share of each day that the employee was away without pay: 0 if he came to work. */
function daysAway(
  leaves: readonly Leave[],
  days: readonly Day[],
  { start, end }: Period,
  shift?: Shift,
): Map<string, number> {
  const away = new Map(
    leaves
      .filter(({ is_paid }) => !is_paid)
      .flatMap((leave) => daysTaken(leave, shift))
      .filter(([day]) => day >= start && day <= end),
  )
  for (const { attendance_date: day, is_absent } of days) {
    const paid = leaves.find((leave) => leave.is_paid && leave.start_date <= day && leave.end_date >= day)
    if (is_absent) away.set(day, 1 - Math.min(1, paid?.days_count ?? 0))
    // The employee came to work. That cancels a whole day of leave, but not half a day.
    else if ((away.get(day) ?? 1) === 1) away.set(day, 0)
  }
  return away
}
