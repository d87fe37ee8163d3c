/**
 * Counts the days that are deducted from pay: absences in the attendance records that no paid leave covers,
 * and days of unpaid leave.
 */
import { db } from '../db/connections.ts'
import { and, equal } from '../db/sql.ts'
import { datesOf, daysTaken, isWeekend } from '../hr/leave/days.ts'
import { ensureDefaultWorkShift, findShift, type Shift } from '../hr/shifts/shifts.ts'
import { DAYS_PER_MONTH } from './engine.ts'

interface Employee {
  id: string
  shift_id: string | null
  hire_date: string | null
}

interface Leave {
  employee_id: string
  start_date: string
  end_date: string
  days_count: number
  is_paid: number
}

interface RecordedDay {
  employee_id: string
  attendance_date: string
  status: string
  check_in: string | null
}

interface Period {
  start: string
  end: string
}

/**
 * The unpaid days of each employee who has any. Paid leave does not count, unpaid leave does, and half a day
 * counts half.
 */
export function unpaidDays(companyId: string, period: Period, employee?: string | null): Map<string, number> {
  const leaves = approvedLeaves(companyId, period, employee)
  const recorded = recordedDays(companyId, period, employee)
  const defaultShift = ensureDefaultWorkShift(companyId)
  const { sql, params } = and(equal('company_id', companyId), equal('id', employee))
  const employees = db.all<Employee>(`SELECT id, shift_id, hire_date FROM employees WHERE ${sql}`, ...params)
  return new Map(
    employees.flatMap(({ id, shift_id, hire_date }) => {
      const days = recorded.get(id) ?? []
      if (!leaves.has(id) && !days.some(isAbsence)) return []
      const shift = findShift(companyId, shift_id) ?? defaultShift
      const unpaid = unpaidShares(leaves.get(id) ?? [], days, period, shift)
      const free = new Set(days.filter(isFree).map(({ attendance_date }) => attendance_date))
      const workingDays = datesOf(period.start, period.end).filter(
        (day) => day >= (hire_date ?? '') && !free.has(day) && !isWeekend(day, shift),
      )
      const hasMissedAll =
        workingDays.length > 0 && workingDays.every((day) => unpaid.get(day) === 1) && !days.some(isWorked)
      const missed = [...unpaid.values()].reduce((sum, share) => sum + share, 0)
      // Pay is based on 30 days, free days included. They are all deducted if no working day is left to pay.
      return [[id, hasMissedAll ? DAYS_PER_MONTH : Math.min(missed, DAYS_PER_MONTH)]]
    }),
  )
}

const isAbsence = ({ status }: RecordedDay): boolean => status === 'ABSENT'
const isWorked = (day: RecordedDay): boolean => day.check_in !== null && !isAbsence(day)
const isFree = ({ status }: RecordedDay): boolean => status === 'HOLIDAY' || status === 'WEEKEND'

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
    equal('employee_id', employee),
  )
  const leaves = db.all<Leave>(
    `SELECT employee_id, start_date, end_date, days_count, type.is_paid
     FROM leave_requests request JOIN leave_types type ON type.id = leave_type_id WHERE ${sql}`,
    ...params,
  )
  return Map.groupBy(leaves, ({ employee_id }) => employee_id)
}

function recordedDays(
  companyId: string,
  { start, end }: Period,
  employee?: string | null,
): Map<string, RecordedDay[]> {
  const { sql, params } = and(
    {
      sql: 'company_id = ? AND attendance_date BETWEEN ? AND ? AND is_active = 1',
      params: [companyId, start, end],
    },
    equal('employee_id', employee),
  )
  const days = db.all<RecordedDay>(
    `SELECT employee_id, attendance_date, status, check_in FROM attendance_records WHERE ${sql}`,
    ...params,
  )
  return Map.groupBy(days, ({ employee_id }) => employee_id)
}

/** The days that the employee has missed without pay, and how much of each. */
function unpaidShares(
  leaves: readonly Leave[],
  days: readonly RecordedDay[],
  { start, end }: Period,
  shift?: Shift,
): Map<string, number> {
  const unpaid = new Map(
    leaves
      .filter(({ is_paid }) => !is_paid)
      .flatMap((leave) => daysTaken(leave, shift))
      .filter(([day]) => day >= start && day <= end),
  )
  for (const recorded of days) {
    const { attendance_date: day } = recorded
    const paid = leaves.find((leave) => leave.is_paid && leave.start_date <= day && leave.end_date >= day)
    if (isAbsence(recorded)) unpaid.set(day, 1 - Math.min(1, paid?.days_count ?? 0))
    // The employee came to work. That cancels a whole day of leave, but not half a day.
    else if (isWorked(recorded) && unpaid.get(day) === 1) unpaid.delete(day)
  }
  return unpaid
}
