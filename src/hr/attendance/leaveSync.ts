/** Updates attendance records that already exist when a leave is approved or reversed. */
import { calculateAttendanceMetrics, type ManualMinutes } from '../../../core/workingDay.ts'
import type { Ctx } from '../../http/context.ts'
import type { LeaveRequest } from '../leave/requests.ts'
import { scheduleOf, shiftOrDefault } from './changes.ts'
import { historyFigures } from './creation.ts'
import { historyOf, writeAttendance } from './history.ts'
import type { AttendanceRecord } from './records.ts'

type Leave = Pick<LeaveRequest, 'code' | 'days_count'>

/**
 * An absence becomes leave. With half a day of leave, lateness and overtime are measured for the other half
 * only.
 */
export function applyLeave(ctx: Ctx, record: AttendanceRecord, leave: Leave): void {
  const reason = `إجازة معتمدة - رقم الطلب ${leave.code}`
  if (leave.days_count < 1) measureAgain(ctx, record, true, reason)
  else if (record.status === 'ABSENT') change(ctx, record, { ...record, status: 'ON_LEAVE' }, reason)
}

/**
 * A day that was an absence before the leave becomes one again. If the leave was half a day, lateness and
 * overtime are measured for the whole day again.
 */
export function undoLeave(ctx: Ctx, record: AttendanceRecord, leave: Leave): void {
  const reason = `عكس طلب الإجازة ${leave.code}`
  if (leave.days_count < 1) measureAgain(ctx, record, false, reason)
  else if (record.status === 'ON_LEAVE' && wasAbsent(record))
    change(ctx, record, { ...record, status: 'ABSENT' }, reason)
}

function wasAbsent({ company_id, id }: AttendanceRecord): boolean {
  const leaveChange = historyOf(company_id, id).find(({ source }) => source === 'LEAVE_SYNC')
  return (leaveChange?.old_values_parsed as Partial<AttendanceRecord> | null)?.status === 'ABSENT'
}

const MINUTES = ['late_minutes', 'early_leave_minutes', 'overtime_minutes'] as const

function measureAgain(ctx: Ctx, record: AttendanceRecord, isHalfOff: boolean, reason: string): void {
  if (!record.check_in) return
  const day = {
    attendanceDate: record.attendance_date,
    status: record.status,
    checkIn: record.check_in,
    checkOut: record.check_out,
    shift: scheduleOf(record, shiftOrDefault(record.company_id, record.shift_id)),
  }
  const before = calculateAttendanceMetrics({ ...day, isHalfOff: !isHalfOff })
  if ('refusal' in before) return
  // Minutes that differ from the measured ones were entered by a manager, and stay.
  const byHand = MINUTES.filter((name) => record.is_manual_adjustment && record[name] !== before[name])
  const set: ManualMinutes = Object.fromEntries(byHand.map((name) => [name, record[name]]))
  const figures = calculateAttendanceMetrics({ ...day, isHalfOff, set })
  if (!('refusal' in figures)) change(ctx, record, figures, reason)
}

type Figures = Parameters<typeof historyFigures>[0]

function change(ctx: Ctx, record: AttendanceRecord, figures: Figures, reason: string): void {
  const { status, worked_minutes, late_minutes, early_leave_minutes, overtime_minutes, overtime_hours } =
    figures
  writeAttendance(
    ctx,
    { status, worked_minutes, late_minutes, early_leave_minutes, overtime_minutes, overtime_hours },
    {
      action: 'MANUAL_ADJUSTMENT',
      source: 'LEAVE_SYNC',
      reason,
      before: historyFigures(record),
      after: historyFigures(figures),
    },
    record,
  )
}
