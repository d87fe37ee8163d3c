/** Check-ins and check-outs, and corrections and cancellations of attendance records. */
import { addDays, nowUtc } from '../../../core/dates.ts'
import { optionalText, textOf } from '../../../core/text.ts'
import {
  belongsToPreviousNight,
  DEFAULT_SCHEDULE,
  isFullDayLater,
  isOvernight,
  type Schedule,
} from '../../../core/workingDay.ts'
import { requireApproval } from '../../access/approval.ts'
import { announceBy, auditBy } from '../../audit/recorder.ts'
import { findOwned } from '../../db/owned.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { checkHrPermission } from '../access.ts'
import { companyNow } from '../requests.ts'
import { ensureDefaultWorkShift, findShift, type Shift, validateTimeFormat } from '../shifts/shifts.ts'
import {
  createAttendanceRecord,
  historyFigures,
  measureDay,
  readEnteredMinutes,
  readStatus,
  requireShift,
  requireValidDate,
  STATUSES_WITH_OPTIONAL_TIMES,
  shiftOf,
} from './creation.ts'
import { writeAttendance } from './history.ts'
import {
  type AttendanceRecord,
  type AttendanceWithHistory,
  activeRecord,
  isOnlyHalfDayLeave,
  readAttendance,
} from './records.ts'

const MISSING = 'سجل الحضور غير موجود.'

export const actionOf = (data: RequestData): string => textOf(data.action).toUpperCase() || 'CHECK_IN'

/** A check-in or check-out. */
interface Punch {
  employeeId: string
  day: string
  time: string
  /**
   * True if `day` is the calendar day of the punch. In a night shift, that may be the day after the one of
   * the attendance record. False if `day` is the day of the attendance record.
   */
  isCalendarDay: boolean
}

/** Records a check-in or check-out. A night shift belongs to the record of the day on which it began. */
export function recordCheckInOut(ctx: Ctx, data: RequestData): AttendanceWithHistory {
  checkHrPermission(ctx, 'recordCheckInOut')
  const employeeId = textOf(data.employee_id)
  if (!employeeId) throw new Refusal('يرجى اختيار الموظف.')
  const now = companyNow(ctx)
  const named = textOf(data.attendance_date)
  const action = actionOf(data)
  const label = action === 'CHECK_OUT' ? 'وقت الانصراف' : 'وقت الحضور'
  const time = validateTimeFormat(textOf(data.time) || now.time, label)
  const punch: Punch = {
    employeeId,
    day: named || now.date,
    time,
    isCalendarDay: !named || data.by_clock === true,
  }
  if (action === 'CHECK_OUT') return checkOut(ctx, data, recordToClose(ctx, punch), punch)
  if (action !== 'CHECK_IN') throw new Refusal(`نوع حركة البصمة/الحضور (${action}) غير مدعوم.`)
  return checkIn(ctx, data, punch)
}

function recordOn(companyId: string, employeeId: string, day: string): AttendanceRecord | undefined {
  const found = activeRecord(employeeId, day)
  return found?.company_id === companyId ? found : undefined
}

const dayBefore = (day: string): string => addDays(requireValidDate(day), -1)

function checkIn(
  ctx: Ctx,
  data: RequestData,
  { employeeId, day, time, isCalendarDay }: Punch,
): AttendanceWithHistory {
  const { companyId } = ctx
  const employee = findOwned<{ shift_id: string | null }>('employees', companyId, employeeId)
  const shift = employee && shiftOf(companyId, data, employee)
  const date = isCalendarDay && shift && belongsToPreviousNight(time, shift) ? dayBefore(day) : day
  const record = recordOn(companyId, employeeId, date)
  if (record && !isOnlyHalfDayLeave(record))
    throw new Refusal(`تم تسجيل حضور الموظف مسبقاً في تاريخ (${date}) الساعة (${record.check_in ?? '-'}).`)
  return createAttendanceRecord(ctx, {
    employee_id: employeeId,
    shift_id: data.shift_id,
    attendance_date: date,
    check_in: time,
    source: 'CHECK_IN_OUT',
    notes: textOf(data.notes) || 'تسجيل حضور يومي مباشر',
  })
}

/**
 * The record that a check-out belongs to. If the user named a day without a record, but the night shift of
 * the day before is still open, the refusal mentions that shift.
 */
function recordToClose(
  { companyId }: Ctx,
  { employeeId, day, time, isCalendarDay }: Punch,
): AttendanceRecord {
  const record = recordOn(companyId, employeeId, day)
  // An employee who came at 22:00 and left at 06:00 of the same day had worked the night before.
  const isBeforeArrival = isCalendarDay && time < (record?.check_in ?? '')
  if (record?.check_in && !isBeforeArrival) return record
  const night = recordOn(companyId, employeeId, dayBefore(day))
  const isOpen = night && isOpenNightShift(night, time)
  if (isOpen && isCalendarDay) return night
  if (record) return record
  const hint = isOpen
    ? ` ورديته الليلية التي بدأت في (${night.attendance_date}) ما زالت مفتوحة.`
    : hintOfOtherShift(night)
  throw new Refusal(`لا يوجد سجل حضور مفتوح للموظف في تاريخ (${day}) لتسجيل الانصراف عليه.${hint}`)
}

/** For employees who stood in for a colleague: their check-in belongs to their own shift, which ended on the same day. */
function hintOfOtherShift(record: AttendanceRecord | undefined): string {
  if (!record?.check_in || record.check_out) return ''
  const shift = shiftOrDefault(record.company_id, record.shift_id)
  return ` حضوره في (${record.attendance_date}) ما زال مفتوحاً، لكن ورديته${shift ? ` (${shift.name})` : ''} لا تمتد إلى هذا الوقت. إن عمل بوردية أخرى، فاعكس سجله وسجّل حضوره بها.`
}

/** Whether a check-out at this time of the next day can belong to the record's shift. */
function isOpenNightShift(record: AttendanceRecord, time: string): boolean {
  const { check_in, check_out, company_id, shift_id } = record
  if (!check_in || check_out) return false
  const hours = scheduleOf(record, shiftOrDefault(company_id, shift_id))
  return (
    isOvernight(hours) &&
    (time < check_in || isFullDayLater(check_in, time, hours) || belongsToPreviousNight(check_in, hours))
  )
}

function checkOut(
  ctx: Ctx,
  data: RequestData,
  record: AttendanceRecord,
  { day, time, isCalendarDay }: Punch,
): AttendanceWithHistory {
  if (!record.check_in) throw new Refusal('لا يمكن تسجيل الانصراف لسجل غياب أو إجازة بدون وقت حضور.')
  const { scheduled_start, scheduled_end, ...figures } = measureDay(record.employee_id, {
    attendanceDate: record.attendance_date,
    status: record.status,
    checkIn: record.check_in,
    checkOut: time,
    isSameDay: isCalendarDay && day === record.attendance_date,
    shift: scheduleOf(record, shiftOrDefault(ctx.companyId, record.shift_id)),
    // Lateness that a manager has excused stays excused.
    set: record.is_manual_adjustment ? { late_minutes: record.late_minutes } : {},
  })
  const { check_in, check_out, worked_hours, early_leave_minutes, overtime_minutes } = figures
  const change = {
    before: { check_in, check_out: record.check_out, worked_hours: record.worked_hours },
    after: { check_in, check_out, worked_hours, early_leave_minutes, overtime_minutes },
    reason: textOf(data.notes) || 'تسجيل انصراف يومي مباشر',
  }
  writeAttendance(ctx, figures, { action: 'CHECK_OUT', source: 'CHECK_IN_OUT', ...change }, record)
  const entity = { entityType: 'AttendanceRecord', entityId: record.id }
  announceBy(ctx, { action: 'CHECK_OUT_ATTENDANCE', module: 'HR', ...entity })
  return readAttendance(ctx.companyId, record.id) as AttendanceWithHistory
}

export const shiftOrDefault = (companyId: string, id: string | null): Shift | undefined =>
  id ? findShift(companyId, id) : ensureDefaultWorkShift(companyId)

/** The shift's hours as stored with the record, because the shift may have changed since. */
export const scheduleOf = (
  { scheduled_start, scheduled_end }: AttendanceRecord,
  shift?: Shift,
): Schedule => ({
  ...(shift ?? DEFAULT_SCHEDULE),
  ...(scheduled_start && scheduled_end && { start_time: scheduled_start, end_time: scheduled_end }),
})

/** Corrects a record. The reason is required and goes into the record's history. */
export function updateAttendanceRecord(ctx: Ctx, id: string, data: RequestData): AttendanceWithHistory {
  checkHrPermission(ctx, 'updateAttendanceRecord')
  const { companyId } = ctx
  const stored = approvedRecord(ctx, 'UPDATE_ATTENDANCE_RECORD', id, 'لا يمكن تعديل سجل حضور ملغى / معكوس.')
  const reason = [data.adjustment_reason, data.reason, data.notes].map(textOf).find(Boolean)
  if (!reason) throw new Refusal('يرجى إدخال سبب التعديل اليدوي لسجل الحضور لتوثيقه في سجل المراجعة.')

  const attendance_date = changedDate(stored, data)
  const shift =
    data.shift_id === undefined
      ? shiftOrDefault(companyId, stored.shift_id)
      : textOf(data.shift_id)
        ? requireShift(companyId, textOf(data.shift_id))
        : ensureDefaultWorkShift(companyId)
  const status = data.status === undefined ? stored.status : readStatus(data.status)
  const changedTime = (column: 'check_in' | 'check_out') => {
    if (data[column] !== undefined) return textOf(data[column])
    return STATUSES_WITH_OPTIONAL_TIMES.includes(status) ? null : stored[column]
  }
  const times = { checkIn: changedTime('check_in'), checkOut: changedTime('check_out') }
  const isOtherShift = data.shift_id !== undefined && shift?.id !== stored.shift_id
  const figures = measureDay(stored.employee_id, {
    attendanceDate: attendance_date,
    status,
    ...times,
    set: readEnteredMinutes(data),
    shift: isOtherShift ? shift : scheduleOf(stored, shift),
  })

  const before = {
    attendance_date: stored.attendance_date,
    ...historyFigures(stored),
    source: stored.source,
  }
  const after = { attendance_date, ...historyFigures(figures), source: 'MANUAL' }
  writeAttendance(
    ctx,
    {
      shift_id: shift?.id ?? null,
      attendance_date,
      ...figures,
      is_manual_adjustment: 1,
      adjustment_reason: reason,
      notes: optionalText(data.notes),
    },
    { action: 'MANUAL_ADJUSTMENT', source: 'MANUAL', before, after, reason },
    stored,
  )
  recordAudit(ctx, 'UPDATE_ATTENDANCE_RECORD', id, before, { ...after, adjustmentReason: reason })
  return readAttendance(companyId, id) as AttendanceWithHistory
}

function changedDate({ id, employee_id, attendance_date }: AttendanceRecord, data: RequestData): string {
  const date = textOf(data.attendance_date) ? requireValidDate(textOf(data.attendance_date)) : attendance_date
  const other = date === attendance_date ? undefined : activeRecord(employee_id, date, id)
  if (other) throw new Refusal(`يوجد سجل حضور آخر (${other.code}) لنفس الموظف في تاريخ (${date}).`)
  return date
}

/** Cancels a record. It stays with its history, and its day can be recorded again. */
export function reverseAttendanceRecord(ctx: Ctx, id: string, data: RequestData): AttendanceWithHistory {
  checkHrPermission(ctx, 'reverseAttendanceRecord')
  const stored = approvedRecord(ctx, 'REVERSE_ATTENDANCE_RECORD', id, 'سجل الحضور ملغى / معكوس مسبقاً.')
  const { code, status, check_in, check_out } = stored
  const reason = textOf(data.reason) || textOf(data.reversal_reason) || 'إلغاء / عكس سجل حضور بموافقة المدير'
  const reversed = { status: 'REVERSED', is_active: 0, reversal_reason: reason }
  writeAttendance(
    ctx,
    { ...reversed, reversed_at: nowUtc(), reversed_by: ctx.user.id },
    {
      action: 'REVERSE',
      source: 'MANUAL',
      before: { status, is_active: 1, check_in, check_out },
      after: reversed,
      reason,
    },
    stored,
  )
  recordAudit(ctx, 'REVERSE_ATTENDANCE_RECORD', id, { code, status }, { status: 'REVERSED', reason })
  return readAttendance(ctx.companyId, id) as AttendanceWithHistory
}

function approvedRecord(ctx: Ctx, action: string, id: string, reversed: string): AttendanceRecord {
  requireApproval(ctx, { action, entityType: 'AttendanceRecord', entityId: id })
  const stored = findOwned<AttendanceRecord>('attendance_records', ctx.companyId, id)
  if (!stored) throw new Refusal(MISSING)
  if (!stored.is_active || stored.status === 'REVERSED') throw new Refusal(reversed)
  return stored
}

function recordAudit(ctx: Ctx, action: string, entityId: string, oldValues: object, newValues: object): void {
  const entity = { entityType: 'AttendanceRecord', entityId }
  auditBy(ctx, { action, module: 'HR', ...entity, oldValues, newValues })
}
