import { isRealDate } from '../../../core/dates.ts'
import { textOf } from '../../../core/text.ts'
import {
  calculateAttendanceMetrics,
  type DayFigures,
  type ManualMinutes,
  type WorkingDay,
  wholeMinutes,
} from '../../../core/workingDay.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { checkHrPermission } from '../access.ts'
import { nextCode } from '../codes.ts'
import { companyNow } from '../requests.ts'
import { ensureDefaultWorkShift, findShift, type Shift } from '../shifts/shifts.ts'
import { type Source, writeAttendance } from './history.ts'
import {
  type AttendanceRecord,
  type AttendanceWithHistory,
  activeRecord,
  hasHalfDayOff,
  isOnlyHalfDayLeave,
  readAttendance,
} from './records.ts'

interface Employee {
  id: string
  name: string
  code: string
  status: string
  is_active: number
  termination_date: string | null
  shift_id: string | null
}

/** Statuses that need no check-in time. */
export const STATUSES_WITH_OPTIONAL_TIMES = ['ABSENT', 'ON_LEAVE', 'WEEKEND', 'HOLIDAY']
const STATUSES = ['PRESENT', 'LATE', 'EXCUSED', ...STATUSES_WITH_OPTIONAL_TIMES]
const SOURCES: readonly Source[] = ['MANUAL', 'CHECK_IN_OUT', 'IMPORT_CONNECTOR', 'LEAVE_SYNC']

export function createAttendanceRecord(ctx: Ctx, data: RequestData): AttendanceWithHistory {
  checkHrPermission(ctx, 'createAttendanceRecord')
  return recordAttendance(ctx, data)
}

/**
 * `createAttendanceRecord` without the check of rights, for callers that have checked another one, such as
 * the right to approve leave.
 */
export function recordAttendance(ctx: Ctx, data: RequestData): AttendanceWithHistory {
  const { companyId } = ctx
  return db.transaction(() => {
    const employee = existingEmployee(companyId, data.employee_id)
    const attendance_date = requireValidDate(textOf(data.attendance_date) || companyNow(ctx).date)
    assertEmployedOn(employee, attendance_date)
    const status = readStatus(data.status)
    const halfDay = halfDayLeaveToReplace(employee, attendance_date, status)
    const shift = shiftOf(companyId, data, employee)
    if (!textOf(data.check_in) && !STATUSES_WITH_OPTIONAL_TIMES.includes(status))
      throw new Refusal('يرجى إدخال وقت الحضور (Check-in) أو تحديد الحالة كـ غياب / إجازة.')

    const times = { checkIn: textOf(data.check_in), checkOut: textOf(data.check_out) }
    const isSetByHand = Boolean(data.is_manual_adjustment)
    const day = { attendanceDate: attendance_date, status, shift, ...times }
    const figures = measureDay(employee.id, day)
    const adjustment_reason = textOf(data.adjustment_reason) || null
    if (isSetByHand && !adjustment_reason)
      throw new Refusal('يرجى إدخال سبب التعديل اليدوي لتوثيقه في سجل المراجعة.')
    const finalFigures = isSetByHand
      ? measureDay(employee.id, { ...day, set: readEnteredMinutes(data) })
      : figures

    const source = SOURCES.find((known) => known === data.source) ?? 'MANUAL'
    const notes = textOf(data.notes) || null
    const code = halfDay?.code ?? nextCode(companyId, 'attendance_records')
    const action = isSetByHand ? 'MANUAL_ADJUSTMENT' : source === 'CHECK_IN_OUT' ? 'CHECK_IN' : 'CREATE'
    const id = writeAttendance(
      ctx,
      {
        code,
        employee_id: employee.id,
        shift_id: shift?.id ?? null,
        attendance_date,
        ...finalFigures,
        source,
        device_reference: textOf(data.device_reference) || null,
        is_manual_adjustment: Number(isSetByHand),
        adjustment_reason,
        notes,
      },
      {
        action,
        source,
        before: halfDay && historyFigures(halfDay),
        after: { code, attendance_date, ...historyFigures(finalFigures) },
        reason: adjustment_reason ?? notes ?? 'تسجيل حضور أولي',
      },
      halfDay,
    )
    auditBy(ctx, {
      action: 'CREATE_ATTENDANCE_RECORD',
      module: 'HR',
      entityType: 'AttendanceRecord',
      entityId: id,
      newValues: {
        code,
        employeeId: employee.id,
        attendanceDate: attendance_date,
        status: finalFigures.status,
        checkIn: finalFigures.check_in,
        checkOut: finalFigures.check_out,
        source,
      },
    })
    return readAttendance(companyId, id) as AttendanceWithHistory
  })
}

function existingEmployee(companyId: string, id: unknown): Employee {
  if (!textOf(id)) throw new Refusal('يرجى اختيار الموظف لتسجيل الحضور.')
  return requireOwned<Employee>('employees', companyId, textOf(id), 'الموظف المحدد غير موجود.')
}

/**
 * A terminated employee can have attendance up to the last working day, even if the termination was entered
 * first.
 */
function assertEmployedOn({ name, status, is_active, termination_date }: Employee, date: string): void {
  if (status === 'TERMINATED' ? date <= (termination_date ?? '') : is_active) return
  throw new Refusal(`لا يمكن تسجيل حضور للموظف (${name}) لأن حالته غير نشطة / منتهي الخدمة.`)
}

/**
 * The existing record that the new one replaces: one that only marks half a day of leave. Refuses if there is
 * any other.
 */
function halfDayLeaveToReplace(
  { id, name }: Employee,
  date: string,
  status: string,
): AttendanceRecord | undefined {
  const existing = activeRecord(id, date)
  if (existing && (status === 'ON_LEAVE' || !isOnlyHalfDayLeave(existing)))
    throw new Refusal(
      `يوجد سجل حضور مسجل مسبقاً للموظف (${name}) في تاريخ (${date}) برقم (${existing.code}). لا يمكن تكرار أو تداخل سجلات الحضور لنفس اليوم.`,
    )
  return existing
}

/** The shift named in the request, otherwise the employee's, otherwise the company's default. */
export function shiftOf(
  companyId: string,
  data: RequestData,
  employee: Pick<Employee, 'shift_id'>,
): Shift | undefined {
  const named = textOf(data.shift_id)
  if (named) return requireShift(companyId, named)
  return findShift(companyId, employee.shift_id) ?? ensureDefaultWorkShift(companyId)
}

export function requireShift(companyId: string, id: string): Shift {
  const shift = findShift(companyId, id)
  if (!shift) throw new Refusal('الوردية المحددة غير موجودة.')
  return shift
}

/** Refuses a date that does not exist. */
export function requireValidDate(date: string): string {
  if (!isRealDate(date)) throw new Refusal('صيغة تاريخ الحضور غير صحيحة (YYYY-MM-DD).')
  return date
}

export function readStatus(value: unknown): string {
  const status = textOf(value).toUpperCase() || 'PRESENT'
  if (!STATUSES.includes(status)) throw new Refusal(`حالة الحضور (${status}) غير صالحة.`)
  return status
}

export function measureDay(employeeId: string, day: WorkingDay): DayFigures {
  const isHalfOff = hasHalfDayOff(employeeId, day.attendanceDate)
  const figures = calculateAttendanceMetrics({ ...day, isHalfOff })
  if ('refusal' in figures) throw new Refusal(figures.refusal)
  return figures
}

/** The minutes that a user entered by hand. */
export function readEnteredMinutes(data: RequestData): ManualMinutes {
  const set = (value: unknown) => (value === undefined || value === null ? undefined : wholeMinutes(value))
  return {
    late_minutes: set(data.late_minutes),
    early_leave_minutes: set(data.early_leave_minutes),
    overtime_minutes: set(data.overtime_minutes),
  }
}

/** The figures that a record's history stores. */
export const historyFigures = (figures: Omit<DayFigures, 'scheduled_start' | 'scheduled_end'>) => ({
  status: figures.status,
  check_in: figures.check_in,
  check_out: figures.check_out,
  worked_hours: figures.worked_hours,
  late_minutes: figures.late_minutes,
  early_leave_minutes: figures.early_leave_minutes,
  overtime_minutes: figures.overtime_minutes,
})

/** Imports records from another system in one transaction. Refused ones are left out and returned with the reason. */
export function importAttendanceExternalBatch(ctx: Ctx) {
  checkHrPermission(ctx, 'createAttendanceRecord')
  const entries = ctx.bodyList ?? (Array.isArray(ctx.body.records) ? ctx.body.records : [])
  if (entries.length === 0) throw new Refusal('لا توجد سجلات حضور في دفعة الاستيراد.')
  const imported: AttendanceWithHistory[] = []
  const skipped: { item: unknown; error: string }[] = []
  db.commitTogether(() => {
    for (const item of entries) {
      try {
        imported.push(importEntry(ctx, item && typeof item === 'object' ? item : {}))
      } catch (error) {
        if (!(error instanceof Refusal)) throw error
        skipped.push({ item, error: error.message })
      }
    }
  })
  return { importedCount: imported.length, skippedCount: skipped.length, imported, skipped }
}

function importEntry(ctx: Ctx, entry: RequestData): AttendanceWithHistory {
  const id = textOf(entry.employee_id)
  const code = textOf(entry.employee_code)
  const employee_id = id || (code && employeeWithCode(ctx.companyId, code))
  if (!employee_id) throw new Refusal(`تعذر العثور على الموظف (${code || '-'})`)
  const { shift_id, attendance_date, check_in, check_out } = entry
  return recordAttendance(ctx, {
    employee_id,
    shift_id,
    attendance_date,
    check_in,
    check_out,
    status: entry.status,
    source: 'IMPORT_CONNECTOR',
    device_reference: textOf(entry.device_reference) || textOf(entry.log_id) || 'EXT-IMPORT',
    notes: textOf(entry.notes) || 'مستورد عبر نقطة التكامل الخارجي',
  })
}

const employeeWithCode = (companyId: string, code: string): string | undefined =>
  db.get<{ id: string }>('SELECT id FROM employees WHERE company_id = ? AND code = ?', companyId, code)?.id
