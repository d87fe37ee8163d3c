import { nowUtc } from '../../../core/dates.ts'
import { textOf } from '../../../core/text.ts'
import { hoursOf } from '../../../core/workingDay.ts'
import { db } from '../../db/connections.ts'
import { LongList, type Order } from '../../db/longList.ts'
import { and, containing, equal, type SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { totalsOf } from '../../http/turns.ts'
import { checkHrPermission } from '../access.ts'
import { EMPLOYEE_COLUMNS, type EmployeeColumns, employeeJoins } from '../people.ts'
import { unlessAll } from '../requests.ts'
import { type AuditLog, historyOf } from './history.ts'

/** One day of one employee. */
export interface AttendanceRecord {
  id: string
  company_id: string
  code: string
  employee_id: string
  shift_id: string | null
  attendance_date: string
  status: string
  check_in: string | null
  check_out: string | null
  scheduled_start: string | null
  scheduled_end: string | null
  worked_minutes: number
  worked_hours: number
  late_minutes: number
  early_leave_minutes: number
  overtime_minutes: number
  overtime_hours: number
  source: string
  device_reference: string | null
  is_manual_adjustment: number
  adjustment_reason: string | null
  notes: string | null
  created_by: string | null
  updated_by: string | null
  is_active: number
  reversed_at: string | null
  reversed_by: string | null
  reversal_reason: string | null
  created_at: string
  updated_at: string
}

export interface ListedAttendance extends AttendanceRecord, EmployeeColumns {
  shift_name: string | null
  shift_code: string | null
}

export interface AttendanceWithHistory extends ListedAttendance {
  audit_history: AuditLog[]
}

type Filters = Ctx['query']

const JOINED = `attendance_records record ${employeeJoins('record.employee_id')}`

const IS_VALID = "record.is_active = 1 AND record.status <> 'REVERSED'"

/** The valid record of an employee's day; there is at most one. */
export function activeRecord(employeeId: string, date: string, exceptId = ''): AttendanceRecord | undefined {
  return db.get<AttendanceRecord>(
    `SELECT record.* FROM employees employee JOIN attendance_records record
       ON record.company_id = employee.company_id AND record.employee_id = employee.id
     WHERE employee.id = ? AND attendance_date = ? AND record.id <> ?
       AND ${IS_VALID}`,
    employeeId,
    date,
    exceptId,
  )
}

/** Whether an approved leave covers half of the day. */
export const hasHalfDayOff = (employeeId: string, date: string): boolean =>
  db.get(
    `SELECT 1 FROM employees employee JOIN leave_requests request
       ON request.company_id = employee.company_id AND request.employee_id = employee.id
     WHERE employee.id = ? AND start_date = ? AND end_date = start_date AND days_count < 1
       AND request.status = 'APPROVED'`,
    employeeId,
    date,
  ) !== undefined

/**
 * Whether a record only marks half a day of leave. If the employee works the other half, the new record
 * replaces it.
 */
export const isOnlyHalfDayLeave = ({
  employee_id,
  attendance_date,
  status,
  check_in,
}: AttendanceRecord): boolean =>
  status === 'ON_LEAVE' && !check_in && hasHalfDayOff(employee_id, attendance_date)

export function getAttendanceRecord(ctx: Ctx, id: string): AttendanceWithHistory | undefined {
  checkHrPermission(ctx, 'getAttendanceRecords')
  return readAttendance(ctx.companyId, id)
}

export function readAttendance(companyId: string, id: string): AttendanceWithHistory | undefined {
  const [record] = readRecords(companyId, { sql: 'record.id = ?', params: [id] }, 'record.id')
  return record && { ...record, audit_history: historyOf(companyId, id) }
}

/** Records of all years, by default the latest days first. */
export function attendanceList(ctx: Ctx, filters: Filters): LongList<ListedAttendance> {
  checkHrPermission(ctx, 'getAttendanceRecords')
  const all = filters.include_reversed === '1' || filters.include_reversed === 'true'
  const order = orderOf(filters, ctx.companyId)
  const from = filters.date_from || filters.dateFrom
  const to = filters.date_to || filters.dateTo
  // The plus keeps the database from searching by date, so that it searches by employee.
  const day = order.owners ? `+${BY_DATE}` : BY_DATE
  return new LongList({
    table: 'attendance_records record',
    by: BY_DATE,
    scope: and(
      { sql: 'record.company_id = ?', params: [ctx.companyId] },
      equal('record.employee_id', filters.employee_id || filters.employeeId),
      equal(day, filters.attendance_date),
      from ? { sql: `${day} >= ?`, params: [from] } : undefined,
      to ? { sql: `${day} <= ?`, params: [to] } : undefined,
    ),
    filters: [all ? undefined : { sql: IS_VALID, params: [] }, ...conditionsOf(filters)],
    order: isLatestFirst(order) ? undefined : { from: JOINED, ...order },
    read: (where, page) => readRecords(ctx.companyId, where, order.sql, page),
    sums: figuresOf,
  })
}

export const getAttendanceRecords = (...args: Parameters<typeof attendanceList>): ListedAttendance[] =>
  attendanceList(...args).all()

const SEARCHED = [
  'employee.name',
  'employee.name_en',
  'employee.code',
  'department.name',
  'employee.department',
  'record.code',
  'record.notes',
]

const conditionsOf = (filters: Filters): (SqlClause | undefined)[] => [
  equal('employee.department_id', filters.department_id || filters.departmentId),
  equal('record.shift_id', filters.shift_id || filters.shiftId),
  equal('record.status', unlessAll(filters.status)),
  equal('record.source', unlessAll(filters.source)),
  containing(SEARCHED, textOf(filters.search)),
]

const BY_DATE = 'record.attendance_date'
const BY_NAME = "LOWER(COALESCE(employee.name, ''))"
const SORTED_BY = new Map([
  ['code', 'record.code'],
  ['employee_name', BY_NAME],
  ['check_in', 'record.check_in'],
  ['check_out', 'record.check_out'],
  ['worked_minutes', 'record.worked_minutes'],
])

function orderOf(filters: Filters, companyId: string): Omit<Order, 'from'> {
  const key = SORTED_BY.get(filters.sort_field || filters.sortField || '') ?? BY_DATE
  const isRising = (filters.sort_order || filters.sortOrder)?.toUpperCase() === 'ASC'
  const next = key === BY_DATE ? 'employee.code' : `${BY_DATE} DESC`
  const sql = `${key} ${isRising ? 'ASC' : 'DESC'}, ${next}, record.created_at DESC`
  const scope = { sql: 'employee.company_id = ?', params: [companyId] }
  const owners = { table: 'employees employee', scope, column: 'record.employee_id' }
  return { key, isRising, sql, owners: key === BY_NAME ? owners : undefined }
}

const isLatestFirst = ({ key, isRising }: Omit<Order, 'from'>): boolean => key === BY_DATE && !isRising

function readRecords(
  companyId: string,
  condition: SqlClause,
  order: string,
  page?: SqlClause,
): ListedAttendance[] {
  const { sql, params } = and({ sql: 'record.company_id = ?', params: [companyId] }, condition)
  return db.all<ListedAttendance>(
    `SELECT record.*, ${EMPLOYEE_COLUMNS}, shift.name AS shift_name, shift.code AS shift_code
     FROM ${JOINED}
     LEFT JOIN work_shifts shift ON shift.id = record.shift_id
     WHERE ${sql} ORDER BY ${order} ${page?.sql ?? ''}`,
    ...params,
    ...(page?.params ?? []),
  )
}

const countOf = (...states: string[]): string => `TOTAL(record.status IN ('${states.join("', '")}'))`

/** Totals of a list, computed in SQL so that its records need not be loaded. */
const SUMS = {
  count: 'COUNT(*)',
  present: countOf('PRESENT', 'LATE'),
  late: countOf('LATE'),
  absent: countOf('ABSENT'),
  on_leave: countOf('ON_LEAVE'),
  worked_minutes: 'TOTAL(record.worked_minutes)',
  late_minutes: 'TOTAL(record.late_minutes)',
  early_leave_minutes: 'TOTAL(record.early_leave_minutes)',
  overtime_minutes: 'TOTAL(record.overtime_minutes)',
  overtime_hours: 'TOTAL(record.overtime_hours)',
}

export type AttendanceFigures = Record<keyof typeof SUMS, number>

const SUMMED = Object.entries(SUMS).map(([name, sum]) => `${sum} AS ${name}`)

const figuresOf = ({ sql, params }: SqlClause): AttendanceFigures =>
  db.get(`SELECT ${SUMMED} FROM ${JOINED} WHERE ${sql}`, ...params) as AttendanceFigures

/** The data of the printed attendance sheet. */
export async function getAttendancePrintData(ctx: Ctx, filters: Filters) {
  checkHrPermission(ctx, 'getAttendancePrintData')
  const { include_reversed, sort_field, sortField, sort_order, sortOrder, ...kept } = filters
  const records = attendanceList(ctx, { ...kept, source: undefined, attendance_date: undefined })
  return {
    company: ctx.company ?? {},
    filters: {
      employee_id: filters.employee_id || filters.employeeId || null,
      department_id: filters.department_id || filters.departmentId || null,
      status: filters.status || 'ALL',
      date_from: filters.date_from || filters.dateFrom || null,
      date_to: filters.date_to || filters.dateTo || null,
    },
    summary: summaryOf((await totalsOf(records)) as AttendanceFigures),
    records,
    generatedAt: nowUtc(),
  }
}

/** `getAttendancePrintData` as pages receive it: with an array of records. */
export type AttendanceSheet = Omit<Awaited<ReturnType<typeof getAttendancePrintData>>, 'records'> & {
  records: ListedAttendance[]
}

const summaryOf = (figures: AttendanceFigures) => ({
  totalRecords: figures.count,
  presentCount: figures.present,
  lateCount: figures.late,
  absentCount: figures.absent,
  onLeaveCount: figures.on_leave,
  totalWorkedMinutes: figures.worked_minutes,
  totalWorkedHours: hoursOf(figures.worked_minutes),
  totalLateMinutes: figures.late_minutes,
  totalEarlyLeaveMinutes: figures.early_leave_minutes,
  totalOvertimeMinutes: figures.overtime_minutes,
  totalOvertimeHours: hoursOf(figures.overtime_minutes),
})
