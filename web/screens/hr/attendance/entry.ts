/** Dialogs that record attendance, with a preview of the resulting hours. */
import { nowIn } from '../../../../core/dates.ts'
import { calculateAttendanceMetrics, DEFAULT_SCHEDULE, isTimeOfDay } from '../../../../core/workingDay.ts'
import type { ListedAttendance } from '../../../../src/hr/attendance/records.ts'
import type { WorkShift } from '../../../../src/hr/shifts/shifts.ts'
import { formatMinutesToHoursAr, getConfiguredTimezone, getLocalToday } from '../../../engines/index.ts'
import { formatMinutesToHHMM } from '../../../frame/index.ts'
import {
  type Answer,
  callApi,
  type Html,
  html,
  inputField,
  isEntered,
  loadRows,
  openForm,
  pickerField,
  readFields,
  refusedField,
  render,
  selectField,
  selectOptions,
  showToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { staffChanged } from '../changes.ts'
import { isActive } from '../lists.ts'
import { EMPLOYEE_REQUIRED, employeePicker, loadStaffWithLeavers, type Person } from '../people.ts'
import { timeField } from '../timeField.ts'

const STATES = [
  { id: 'PRESENT', name: 'حضور (PRESENT)' },
  { id: 'ABSENT', name: 'غياب بدون إذن (ABSENT)' },
  { id: 'EXCUSED', name: 'مأذون (EXCUSED)' },
  { id: 'ON_LEAVE', name: 'إجازة (ON_LEAVE)' },
  { id: 'HOLIDAY', name: 'عطلة رسمية (HOLIDAY)' },
]

/** Statuses without working hours, with their texts in the preview. */
export const STATUSES_WITHOUT_HOURS: Record<string, string> = {
  ABSENT: 'غياب بدون إذن',
  ON_LEAVE: 'في إجازة رسمية',
  HOLIDAY: 'عطلة رسمية',
}

interface Fields {
  employee_id: string
  attendance_date: string
  shift_id: string
  status: string
  check_in: string
  check_out: string
  notes: string
}

type Entered = Fields & Record<string, string>

/** Computed like the record itself, except that every day counts as a working day. */
export function previewOf(
  { status, check_in, check_out }: Pick<Fields, 'status' | 'check_in' | 'check_out'>,
  shift: WorkShift | undefined,
): Html {
  if (STATUSES_WITHOUT_HOURS[status])
    return html`حالة اليوم المحددة: ${STATUSES_WITHOUT_HOURS[status]} (لا يتم احتساب ساعات عمل فعلية).`
  if (!check_in && !check_out)
    return html`حدد الوردية أو أدخل وقت الحضور والانصراف لعرض الحسابات التلقائية لساعات العمل والتأخير.`
  const schedule = { ...(shift ?? DEFAULT_SCHEDULE), weekend_days_list: [] }
  const figures = calculateAttendanceMetrics({
    attendanceDate: getLocalToday(),
    status,
    checkIn: check_in,
    checkOut: check_out,
    shift: schedule,
  })
  if ('refusal' in figures) return html`<span class="text-danger">${figures.refusal}</span>`
  const { worked_minutes: worked, late_minutes: late, early_leave_minutes: early } = figures
  const isOvernight = Boolean(shift?.is_overnight) || schedule.end_time <= schedule.start_time
  return html`<div>ساعات العمل الفعلية: <b>${formatMinutesToHHMM(worked)}</b> (${formatMinutesToHoursAr(worked)})</div>
    <div>حالة الحضور والتأخير: ${
      late > 0
        ? html`<b class="text-danger">متأخر: ${late} دقيقة (${formatMinutesToHoursAr(late)})</b>`
        : html`<b class="text-success">في الموعد (بدون تأخير)</b>`
    }</div>
    ${early > 0 && html`<div class="text-warning">انصراف مبكر قبل نهاية الوردية بمقدار: ${early} دقيقة (${formatMinutesToHoursAr(early)}).</div>`}
    ${isOvernight && html`<div>وردية ليلية ممتدة بعد منتصف الليل.</div>`}`
}

const shiftText = ({ name, start_time, end_time, is_default, is_overnight }: WorkShift): string =>
  `${name} (${start_time} - ${end_time})${is_default ? ' ⭐' : ''}${is_overnight ? ' 🌙' : ''}`

async function openAttendanceModal(): Promise<void> {
  const [staff, shifts] = await Promise.all([loadStaffWithLeavers(), loadRows<WorkShift>('work-shifts')])
  const defaultShift = shifts.find((shift) => shift.is_default && isActive(shift))
  let form: HTMLFormElement
  const field = (name: keyof Fields) => form.elements.namedItem(name) as HTMLInputElement
  const selectedShift = () => shifts.find(({ id }) => id === field('shift_id').value)
  const showPreview = () =>
    render(
      form.querySelector('#attendance-preview') as Element,
      previewOf(readFields<Entered>(form), selectedShift()),
    )
  const offer = (name: keyof Fields, value: string) => {
    if (!isEntered(field(name))) field(name).value = value
  }
  const applyShiftTimes = () => {
    const shift = selectedShift()
    if (shift && isTimeOfDay(shift.start_time) && isTimeOfDay(shift.end_time)) {
      offer('check_in', shift.start_time)
      offer('check_out', shift.end_time)
    } else if (shift)
      showToast(
        `تنبيه: الوردية (${shift.name}) لا تحتوي على أوقات حضور وانصراف صالحة. يرجى ضبط أوقات الوردية.`,
        'warning',
      )
    showPreview()
  }
  const chooseShiftOf = (employee: Person | null) => {
    // Also finds an inactive shift, because the record is still computed with it.
    const shift = shifts.find(({ id }) => id === employee?.shift_id) ?? defaultShift
    if (!employee || !shift) return
    const choice = form.elements.namedItem('shift_id') as HTMLSelectElement
    if (![...choice.options].some(({ value }) => value === shift.id))
      choice.add(new Option(shiftText(shift), shift.id))
    offer('shift_id', shift.id)
    applyShiftTimes()
  }
  const saved = await openForm<Entered, ListedAttendance>({
    title: 'تسجيل حضور وانصراف يومي',
    icon: 'plus',
    pickers: [employeePicker(staff, chooseShiftOf)],
    body: attendanceFields(shifts.filter(isActive), defaultShift),
    submit: { label: 'حفظ سجل الحضور', busy: 'جاري الحفظ...' },
    onOpen: (opened) => {
      form = opened
      field('shift_id').addEventListener('change', applyShiftTimes)
      for (const name of ['status', 'check_in', 'check_out'] as const)
        field(name).addEventListener('input', showPreview)
      showPreview()
    },
    onSubmit: sendAttendance,
  })
  if (!saved) return
  showToast(saved.message || 'تم تسجيل الحضور بنجاح.', 'success')
  await staffChanged('attendance')
}

const attendanceFields = (shifts: readonly WorkShift[], defaultShift?: WorkShift): Html =>
  html`${pickerField({ id: 'employee_id', label: 'الموظف', required: true })}
    <div class="form-grid">
      ${inputField({ id: 'attendance_date', label: 'التاريخ', type: 'date', required: true, value: getLocalToday() })}
      ${selectField({
        id: 'shift_id',
        label: 'الوردية',
        options: selectOptions(
          shifts.map((shift) => ({ id: shift.id, name: shiftText(shift) })),
          { stored: defaultShift?.id, none: '-- اختر الوردية --' },
        ),
      })}
      ${selectField({ id: 'status', label: 'حالة اليوم', options: selectOptions(STATES, { stored: 'PRESENT' }) })}
      <span></span>
      ${timeField({ id: 'check_in', label: 'وقت الحضور (Check-In)', value: defaultShift?.start_time })}
      ${timeField({ id: 'check_out', label: 'وقت الانصراف (Check-Out)', value: defaultShift?.end_time })}
    </div>
    <div class="card" id="attendance-preview" role="status"></div>
    ${inputField({ id: 'notes', label: 'ملاحظات', more: html`placeholder="ملاحظات الحضور أو سبب التأخير..."` })}`

function sendAttendance(entered: Entered): Answer<ListedAttendance> | Promise<Answer<ListedAttendance>> {
  const { employee_id, attendance_date, shift_id, status, check_in, check_out, notes } = entered
  if (!employee_id) return refusedField('employee_id', EMPLOYEE_REQUIRED)
  const hasNoHours = STATUSES_WITHOUT_HOURS[status] !== undefined
  if (!hasNoHours && !check_in) return refusedField('check_in', 'يرجى تحديد وقت الحضور (Check-In).')
  return callApi('POST', 'tenant/attendance', {
    employee_id,
    attendance_date,
    shift_id: shift_id || null,
    status,
    check_in: (!hasNoHours && check_in) || null,
    check_out: (!hasNoHours && check_out) || null,
    source: 'MANUAL',
    notes: notes.trim(),
  })
}

async function openQuickCheckInOutModal(): Promise<void> {
  const staff = await loadStaffWithLeavers()
  const now = nowIn(getConfiguredTimezone())
  const saved = await openForm<Record<string, string>, unknown>({
    title: 'بصمة حضور / انصراف سريعة (Check-In / Check-Out)',
    icon: 'bolt',
    pickers: [employeePicker(staff)],
    body: html`${pickerField({ id: 'employee_id', label: 'الموظف', required: true })}
      <div class="form-grid">
        ${selectField({
          id: 'action',
          label: 'نوع الحركة',
          options: selectOptions(
            [
              { id: 'CHECK_IN', name: 'تسجيل حضور (Check-In)' },
              { id: 'CHECK_OUT', name: 'تسجيل انصراف (Check-Out)' },
            ],
            { stored: 'CHECK_IN' },
          ),
        })}
        ${inputField({ id: 'attendance_date', label: 'التاريخ', type: 'date', required: true, value: now.date })}
        ${timeField({ id: 'time', label: 'الوقت', required: true, value: now.time })}
      </div>`,
    submit: { label: 'تأكيد التسجيل', busy: 'جارٍ التسجيل...' },
    onSubmit: (fields) =>
      fields.employee_id
        ? callApi('POST', 'tenant/attendance/check-in-out', {
            ...fields,
            // If the date was not changed, the punch may belong to last night's shift, which started
            // yesterday.
            by_clock: fields.attendance_date === now.date,
          })
        : refusedField('employee_id', EMPLOYEE_REQUIRED),
  })
  if (!saved) return
  showToast(saved.message || 'تم تسجيل الحركة بنجاح.', 'success')
  await staffChanged('attendance')
}

export const members = addMembers(
  withRight('hr.attendance.create', { openAttendanceModal, openQuickCheckInOutModal }),
)
