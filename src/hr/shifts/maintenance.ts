import { numberOrZero, round } from '../../../core/numbers.ts'
import { flag, optionalText, textOf } from '../../../core/text.ts'
import {
  type DayCode,
  DEFAULT_SCHEDULE,
  hoursOf,
  minutesBetween,
  WEEK,
  wholeMinutes,
} from '../../../core/workingDay.ts'
import { requireApproval } from '../../access/approval.ts'
import { auditChange } from '../../audit/changes.ts'
import { announceBy, auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { checkHrPermission } from '../access.ts'
import { insertWithNewId, isCodeTaken, nextCode } from '../codes.ts'
import { getWorkShift, validateTimeFormat, WORKING_DAYS, type WorkShift } from './shifts.ts'

/** The refusals that differ between new and stored shifts. */
const TEXTS = {
  new: {
    missingName: 'يرجى إدخال اسم الوردية / جدول العمل.',
    nameTaken: (name: string) => `اسم الوردية (${name}) مسجل مسبقاً في الشركة.`,
    endsBeforeStart: 'وقت نهاية الوردية يجب أن يكون بعد وقت بداية الوردية (أو تفعيل خيار الوردية الليلية).',
    idle: 'يجب تحديد يوم عمل واحد على الأقل للوردية.',
  },
  stored: {
    missingName: 'اسم الوردية مطلوب.',
    nameTaken: (name: string) => `اسم الوردية (${name}) مسجل مسبقاً.`,
    endsBeforeStart: 'وقت نهاية الوردية يجب أن يكون بعد وقت بداية الوردية.',
    idle: 'يجب تحديد يوم عمل واحد على الأقل.',
  },
}

export function createWorkShift(ctx: Ctx, data: RequestData): WorkShift {
  checkHrPermission(ctx, 'createWorkShift')
  const { companyId } = ctx
  return db.transaction(() => {
    const name = nameOf(companyId, data)
    const code = codeOf(companyId, data) || nextCode(companyId, 'work_shifts')
    const values = valuesOf(data)
    if (values.is_default) clearDefault(companyId)
    const id = insertWithNewId('work_shifts', { company_id: companyId, code, name, ...values })
    const shift = getWorkShift(companyId, id) as WorkShift
    recordAudit(ctx, 'CREATE_WORK_SHIFT', id, {
      newValues: {
        code,
        name,
        startTime: shift.start_time,
        endTime: shift.end_time,
        graceInMinutes: shift.grace_in_minutes,
        graceOutMinutes: shift.grace_out_minutes,
        workingDays: shift.working_days_list,
        weekendDays: shift.weekend_days_list,
      },
    })
    return shift
  })
}

export function updateWorkShift(ctx: Ctx, id: string, data: RequestData): WorkShift {
  const stored = approvedShift(ctx, 'updateWorkShift', 'UPDATE_WORK_SHIFT', id)
  const { companyId } = ctx
  const name = nameOf(companyId, data, stored)
  const code = codeOf(companyId, data, stored) || stored.code
  const values = valuesOf(data, stored)
  const change = { action: 'UPDATE_WORK_SHIFT', module: 'HR', entityType: 'WorkShift', entityId: id }
  return auditChange(ctx, change, () => {
    if (values.is_default) clearDefault(companyId)
    updateRow('work_shifts', id, { code, name, ...values })
    return getWorkShift(companyId, id) as WorkShift
  })
}

/** Activates or deactivates a shift as the request says, otherwise reverses the current state. */
export function toggleWorkShiftStatus(ctx: Ctx, id: string, data: RequestData = {}): WorkShift {
  const action = 'TOGGLE_WORK_SHIFT'
  const { is_active } = approvedShift(ctx, 'updateWorkShift', action, id)
  updateRow('work_shifts', id, { is_active: flag(data.is_active) ?? (is_active ? 0 : 1) })
  announceBy(ctx, { action, module: 'HR', entityType: 'WorkShift', entityId: id })
  return getWorkShift(ctx.companyId, id) as WorkShift
}

export function deleteWorkShift(ctx: Ctx, id: string) {
  const { code, name, employees_count } = approvedShift(ctx, 'deleteWorkShift', 'DELETE_WORK_SHIFT', id)
  // Records first, because they can never be removed. Reversed ones count as well.
  const records = db.get<{ count: number }>(
    'SELECT COUNT(*) AS count FROM attendance_records WHERE company_id = ? AND shift_id = ?',
    ctx.companyId,
    id,
  )
  if (records?.count)
    throw new Refusal(
      `لا يمكن حذف الوردية (${name}) لوجود (${records.count}) سجل حضور تاريخي مرتبط بها. يرجى تعطيل الوردية للحفاظ على السجل التاريخي.`,
    )
  if (employees_count > 0)
    throw new Refusal(
      `لا يمكن حذف الوردية (${name}) لوجود (${employees_count}) موظف مسجلين عليها. يرجى نقل الموظفين إلى وردية أخرى أو تعطيل الوردية بدلاً من الحذف.`,
    )
  db.transaction(() => {
    recordAudit(ctx, 'DELETE_WORK_SHIFT', id, { oldValues: { code, name } })
    db.run('DELETE FROM work_shifts WHERE id = ?', id)
  })
  return { success: true, message: 'تم حذف الوردية بنجاح.' }
}

function approvedShift(
  ctx: Ctx,
  operation: 'updateWorkShift' | 'deleteWorkShift',
  action: string,
  id: string,
): WorkShift {
  checkHrPermission(ctx, operation)
  requireApproval(ctx, { action, entityType: 'WorkShift', entityId: id })
  const shift = getWorkShift(ctx.companyId, id)
  if (!shift) throw new Refusal('الوردية غير موجودة.')
  return shift
}

function nameOf(companyId: string, data: RequestData, stored?: WorkShift): string {
  const name = data.name === undefined && stored ? stored.name : textOf(data.name)
  const texts = stored ? TEXTS.stored : TEXTS.new
  if (!name) throw new Refusal(texts.missingName)
  const same = 'SELECT 1 FROM work_shifts WHERE company_id = ? AND name = ?'
  if (name !== stored?.name && db.get(same, companyId, name)) throw new Refusal(texts.nameTaken(name))
  return name
}

function codeOf(companyId: string, data: RequestData, stored?: WorkShift): string {
  const code = textOf(data.code)
  if (code && code !== stored?.code && isCodeTaken(companyId, 'work_shifts', code))
    throw new Refusal(`كود الوردية (${code}) مسجل مسبقاً.`)
  return code
}

/** Fields missing from the form keep the stored value, or get the default of a new shift. */
function valuesOf(data: RequestData, stored?: WorkShift): Row {
  const current = stored ?? { ...DEFAULT_SCHEDULE, break_minutes: 60 }
  const minutes = (
    ['break_minutes', 'grace_in_minutes', 'grace_out_minutes', 'overtime_threshold_minutes'] as const
  ).map((column) => [column, data[column] === undefined ? current[column] : wholeMinutes(data[column])])
  return {
    ...timesOf(data, stored),
    ...Object.fromEntries(minutes),
    ...daysOf(data, stored),
    name_en: optionalText(data.name_en),
    notes: optionalText(data.notes),
    is_default: flag(data.is_default) ?? stored?.is_default ?? 0,
    is_active: flag(data.is_active) ?? stored?.is_active ?? 1,
  }
}

/** `standard_hours` and `is_overnight` stay as stored until one of the times changes. */
function timesOf(data: RequestData, stored?: WorkShift): Row {
  const timeOf = (column: 'start_time' | 'end_time', label: string): string => {
    if (stored) return data[column] === undefined ? stored[column] : validateTimeFormat(data[column], label)
    return validateTimeFormat(textOf(data[column]) || DEFAULT_SCHEDULE[column], label)
  }
  const start_time = timeOf('start_time', 'وقت بداية الوردية')
  const end_time = timeOf('end_time', 'وقت نهاية الوردية')
  const keepsTimes = stored && data.start_time === undefined && data.end_time === undefined
  const detected = keepsTimes ? stored.is_overnight : Number(end_time < start_time)
  const sentFlag = flag(data.is_overnight)
  const is_overnight = stored ? (sentFlag ?? detected) : sentFlag || detected
  if (!is_overnight && end_time <= start_time)
    throw new Refusal((stored ? TEXTS.stored : TEXTS.new).endsBeforeStart)

  const hours = numberOrZero(data.standard_hours)
  const span = keepsTimes ? stored.standard_hours : hoursOf(minutesBetween(start_time, end_time))
  return { start_time, end_time, is_overnight, standard_hours: hours > 0 ? round(hours) : span }
}

/** If the form sends working days but no weekend, all other days become the weekend. */
function daysOf(data: RequestData, stored?: WorkShift): Row {
  const sentDays = dayList(data.working_days, stored)
  const working = sentDays ?? stored?.working_days_list ?? WORKING_DAYS
  if (working.length === 0) throw new Refusal((stored ? TEXTS.stored : TEXTS.new).idle)
  const others = WEEK.filter((day) => !working.includes(day))
  const weekend =
    dayList(data.weekend_days, stored) ?? (sentDays ? undefined : stored?.weekend_days_list) ?? others
  return { working_days: JSON.stringify(working), weekend_days: JSON.stringify(weekend) }
}

/**
 * The days in a list, which may be JSON text. Other text is ignored for a new shift and refused for a stored
 * one.
 */
function dayList(value: unknown, stored?: WorkShift): DayCode[] | undefined {
  const list =
    typeof value === 'string' && (stored || value.trim().startsWith('[')) ? parsedList(value) : value
  if (!Array.isArray(list)) return undefined
  return list
    .map((day) => textOf(day).toUpperCase())
    .filter((day) => WEEK.includes(day as DayCode)) as DayCode[]
}

function parsedList(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Refusal('قائمة أيام الوردية غير صالحة.')
  }
}

function clearDefault(companyId: string): void {
  db.run('UPDATE work_shifts SET is_default = 0 WHERE company_id = ? AND is_default = 1', companyId)
}

function recordAudit(ctx: Ctx, action: string, entityId: string, values: object): void {
  auditBy(ctx, { action, module: 'HR', entityType: 'WorkShift', entityId, ...values })
}
