/** Texts for the history of an attendance record. */
import { numberOrZero } from '../../../../core/numbers.ts'
import type { AuditLog } from '../../../../src/hr/attendance/history.ts'
import { formatMinutesToHoursAr } from '../../../engines/index.ts'
import { formatMinutesToHHMM } from '../../../frame/index.ts'

export const ACTIONS: Record<string, string> = {
  CREATE: 'إنشاء سجل حضور',
  MANUAL_ADJUSTMENT: 'تعديل يدوي للحضور',
  REVERSE: 'عكس / إلغاء الحضور',
  CHECK_IN: 'تسجيل وقت الحضور',
  CHECK_OUT: 'تسجيل وقت الانصراف',
}

const STATES: Record<string, string> = {
  PRESENT: 'حاضر (PRESENT)',
  LATE: 'متأخر (LATE)',
  ABSENT: 'غائب بدون إذن (ABSENT)',
  EXCUSED: 'مأذون (EXCUSED)',
  ON_LEAVE: 'إجازة رسمية (ON_LEAVE)',
  HOLIDAY: 'عطلة رسمية (HOLIDAY)',
  WEEKEND: 'عطلة نهاية الأسبوع (WEEKEND)',
  REVERSED: 'ملغي / معكوس (REVERSED)',
}

const FIELDS: Record<string, string> = {
  code: 'رقم السجل',
  attendance_date: 'تاريخ الحضور',
  check_in: 'وقت الحضور',
  check_out: 'وقت الانصراف',
  scheduled_start: 'بداية الوردية الجدولية',
  scheduled_end: 'نهاية الوردية الجدولية',
  status: 'حالة الحضور',
  worked_hours: 'ساعات العمل',
  worked_minutes: 'دقائق العمل الفعلية',
  late_minutes: 'دقائق التأخير',
  early_leave_minutes: 'دقائق الانصراف المبكر',
  overtime_minutes: 'دقائق العمل الإضافي',
  overtime_hours: 'ساعات العمل الإضافية',
  source: 'مصدر التسجيل',
  shift_name: 'الوردية',
  notes: 'الملاحظات',
  adjustment_reason: 'سبب التعديل',
  is_manual_adjustment: 'تعديل يدوي معتمد',
}

export const fieldLabel = (key: string): string => FIELDS[key] ?? key
export const sourceLabel = (source: string | null): string =>
  source === 'MANUAL' ? 'إدخال يدوي' : source || 'يدوي'

const TECHNICAL = ['raw', 'id', 'company_id', 'employee_id', 'shift_id', 'created_by', 'updated_by']

export interface Changed {
  key: string
  before: unknown
  after: unknown
}

type Values = Record<string, unknown> | null

const read = (parsed: unknown, stored: string | null): Values =>
  parsed && typeof parsed === 'object' ? (parsed as Values) : stored ? { raw: stored } : null

/** The fields that were changed, or all fields of a record that was created or deleted. */
export function changesOf(log: AuditLog): { title: string; rows: Changed[] } {
  const before = read(log.old_values_parsed, log.old_values)
  const after = read(log.new_values_parsed, log.new_values)
  const keys = [...new Set([...Object.keys(before ?? {}), ...Object.keys(after ?? {})])]
  const rows = keys
    .filter((key) => !TECHNICAL.includes(key) || (key === 'raw' && !(before && after)))
    .map((key) => ({ key, before: before?.[key], after: after?.[key] }))
  if (before && after) {
    const changed = rows.filter((row) => String(row.before) !== String(row.after))
    return { title: 'الحقول المعدلة (مقارنة قبل وبعد):', rows: changed }
  }
  return { title: after ? 'القيم الأولية المسجلة عند الإنشاء:' : 'القيم المحذوفة أو الملغاة:', rows }
}

const span = (minutes: number): string =>
  `${formatMinutesToHHMM(minutes)} (${formatMinutesToHoursAr(minutes)})`

export function valueText(key: string, value: unknown): string {
  if (value === undefined || value === null || value === '') return '—'
  if (key === 'status') return STATES[String(value)] ?? String(value)
  if (key === 'source') return sourceLabel(String(value))
  if (key === 'is_manual_adjustment') return Number(value) ? 'نعم (يدوي)' : 'تلقائي'
  if (key === 'worked_hours') return span(Math.round(numberOrZero(value) * 60))
  if (key === 'worked_minutes') return span(Math.trunc(numberOrZero(value)))
  if (key.includes('minutes')) return `${value} دقيقة`
  return key.includes('hours') ? `${value} ساعة` : String(value)
}
