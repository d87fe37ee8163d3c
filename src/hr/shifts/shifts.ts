import { textOf } from '../../../core/text.ts'
import {
  type DayCode,
  DEFAULT_SCHEDULE,
  invalidTimeMessage,
  isTimeOfDay,
  type Schedule,
  WEEK,
} from '../../../core/workingDay.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { and, containing, type SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { checkHrPermission } from '../access.ts'

interface ShiftRow extends Schedule {
  id: string
  company_id: string
  code: string
  name: string
  name_en: string | null
  is_overnight: number
  break_minutes: number
  standard_hours: number
  grace_in_minutes: number
  grace_out_minutes: number
  overtime_threshold_minutes: number
  working_days: string
  weekend_days: string
  is_default: number
  is_active: number
  notes: string | null
  created_at: string
  updated_at: string
}

export interface Shift extends ShiftRow {
  working_days_list: DayCode[]
  weekend_days_list: DayCode[]
}

export interface WorkShift extends Shift {
  employees_count: number
  attendance_count: number
}

export const WORKING_DAYS = WEEK.slice(0, 5)

export function getWorkShifts(ctx: Ctx, { search, status }: Ctx['query']): WorkShift[] {
  checkHrPermission(ctx, 'getWorkShifts')
  const columns = ['shift.name', 'shift.name_en', 'shift.code', 'shift.notes']
  return readShifts(ctx.companyId, and(withStatus('shift', status), containing(columns, textOf(search))))
}

export const getWorkShift = (companyId: string, id: string): WorkShift | undefined =>
  readShifts(companyId, { sql: 'shift.id = ?', params: [id] })[0]

/** Like `getWorkShift`, but without counting employees and records. */
export const findShift = (companyId: string, id: unknown): Shift | undefined => {
  const row = findOwned<ShiftRow>('work_shifts', companyId, id)
  return row && parseShiftRow(row)
}

/** The shift of employees who have none of their own. Undefined if the company has no default shift. */
export function ensureDefaultWorkShift(companyId: string): Shift | undefined {
  const row = db.get<ShiftRow>(
    'SELECT * FROM work_shifts WHERE company_id = ? AND is_default = 1 ORDER BY code',
    companyId,
  )
  return row && parseShiftRow(row)
}

/** Filters by `ACTIVE` or `INACTIVE`. Any other status restricts nothing. */
export function withStatus(table: string, status: string | undefined): SqlClause | undefined {
  if (status !== 'ACTIVE' && status !== 'INACTIVE') return undefined
  return { sql: `${table}.is_active = ?`, params: [Number(status === 'ACTIVE')] }
}

function readShifts(companyId: string, condition: SqlClause): WorkShift[] {
  const { sql, params } = and({ sql: 'shift.company_id = ?', params: [companyId] }, condition)
  const shifts = db.all<ShiftRow & Pick<WorkShift, 'employees_count' | 'attendance_count'>>(
    `SELECT shift.*, COALESCE(attendance.count, 0) AS attendance_count,
       (SELECT COUNT(*) FROM employees WHERE shift_id = shift.id AND company_id = shift.company_id)
         AS employees_count
     FROM work_shifts shift
     LEFT JOIN (SELECT shift_id, COUNT(*) AS count FROM attendance_records
       WHERE company_id = ? AND is_active = 1 GROUP BY shift_id) attendance ON attendance.shift_id = shift.id
     WHERE ${sql} ORDER BY shift.is_default DESC, shift.code`,
    companyId,
    ...params,
  )
  return shifts.map(parseShiftRow)
}

const parseShiftRow = <Row extends ShiftRow>(row: Row): Row & Shift => ({
  ...row,
  working_days_list: storedDays(row.working_days, WORKING_DAYS),
  weekend_days_list: storedDays(row.weekend_days, DEFAULT_SCHEDULE.weekend_days_list),
})

function storedDays(text: string, fallback: readonly DayCode[]): DayCode[] {
  try {
    const days: unknown = JSON.parse(text)
    return Array.isArray(days) ? days : [...fallback]
  } catch {
    return [...fallback]
  }
}

/** Refuses anything but a time of day. `label` names the field in the refusal. */
export function validateTimeFormat(value: unknown, label = 'الوقت'): string {
  const time = textOf(value)
  if (!isTimeOfDay(time)) throw new Refusal(invalidTimeMessage(label, time))
  return time
}
