/** The tab with the work shifts, and their dialogs. */
import { numberOrZero } from '../../../core/numbers.ts'
import { type DayCode, WEEK } from '../../../core/workingDay.ts'
import type { WorkShift } from '../../../src/hr/shifts/shifts.ts'
import { actionButton, badge, callButton } from '../../frame/index.ts'
import {
  act,
  approvalField,
  callApi,
  changesTo,
  failureCard,
  type Html,
  html,
  inputField,
  latest,
  loadingCard,
  openForm,
  render,
  showToast,
} from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { withRight } from '../../shell/session.ts'
import { runProtected, staffChanged } from './changes.ts'
import { filterSelect, hrQuery, searchBox } from './filters.ts'
import { isActive } from './lists.ts'
import { timeField } from './timeField.ts'

const PATH = 'tenant/work-shifts'

const DAYS: Record<DayCode, string> = {
  SUN: 'الأحد',
  MON: 'الإثنين',
  TUE: 'الثلاثاء',
  WED: 'الأربعاء',
  THU: 'الخميس',
  FRI: 'الجمعة',
  SAT: 'السبت',
}

const daysText = (codes: unknown): string =>
  (Array.isArray(codes) ? codes.map((code) => DAYS[code as DayCode] ?? code).join('، ') : '') || '-'

export async function renderHrShiftsTab(view: HTMLElement): Promise<void> {
  // If the tab is already drawn, only its rows are loaded again.
  if (view.querySelector('#hr-shifts')) return updateHrShiftsTable()
  const states = [
    { id: 'ALL', name: 'كل الحالات' },
    { id: 'ACTIVE', name: 'نشطة فقط' },
    { id: 'INACTIVE', name: 'معطلة فقط' },
  ]
  render(
    view,
    html`<section class="card list">
      <div class="toolbar">
        ${searchBox('shiftSearch', 'ابحث باسم أو كود الوردية...', updateHrShiftsTable)}
        ${filterSelect('shiftStatus', 'الحالة', states, undefined, updateHrShiftsTable)}
        <span class="toolbar-gap"></span>
        ${callButton({ text: 'إضافة وردية / جدول دوام', call: 'openAddShiftModal', isMain: true })}
      </div>
      <div class="table-wrap" id="hr-shifts">${loadingCard('جاري تحميل الورديات...')}</div>
    </section>`,
  )
  await updateHrShiftsTable()
}

async function updateHrShiftsTable(): Promise<void> {
  const place = document.getElementById('hr-shifts')
  if (!place) return
  const isLatest = latest(place)
  const answer = await callApi<WorkShift[]>(
    'GET',
    `${PATH}${hrQuery({ search: 'shiftSearch', status: 'shiftStatus' })}`,
  )
  if (!isLatest() || !place.isConnected) return
  if (!answer.ok)
    return render(place, failureCard(answer, act('click', updateHrShiftsTable), 'خطأ في تحميل الورديات:'))
  render(
    place,
    html`<table class="table"><thead><tr><th>الكود</th><th>اسم الوردية</th><th>مواعيد الدوام</th><th>فترات السماح والإضافي</th
      ><th>أيام العمل</th><th>العطلة الأسبوعية</th><th>الموظفون</th><th>الحالة</th><th class="table-actions">الإجراءات</th></tr></thead>
      <tbody>${answer.data.map(shiftRow)}${answer.data.length === 0 && html`<tr><td colspan="9">لا توجد ورديات مطابقة للبحث.</td></tr>`}</tbody></table>`,
  )
}

function shiftRow(shift: WorkShift): Html {
  const { id, name, name_en } = shift
  const active = isActive(shift)
  return html`<tr>
    <td class="code">${shift.code}</td>
    <td><span class="strong">${name}</span> ${shift.is_default ? badge('الافتراضية', 'success') : ''}${name_en && html`<small class="cell-note">${name_en}</small>`}</td>
    <td><bdi>${shift.start_time}</bdi> ← <bdi>${shift.end_time}</bdi><small class="cell-note">(${shift.standard_hours || 8} ساعات — راحة ${shift.break_minutes || 0} د)</small></td>
    <td>سماح حضور: ${shift.grace_in_minutes || 0} د<br>سماح انصراف: ${shift.grace_out_minutes || 0} د<br>حد الإضافي: ${shift.overtime_threshold_minutes || 0} د</td>
    <td>${daysText(shift.working_days_list)}</td><td>${daysText(shift.weekend_days_list)}</td><td>${shift.employees_count || 0}</td>
    <td>${badge(active ? 'نشطة' : 'معطلة', active ? 'success' : 'danger')}</td>
    <td class="table-actions">
      ${actionButton({ text: 'تعديل', icon: 'edit', call: 'openEditShiftModal', args: [id] })}
      ${actionButton({ text: toggleText(!active), call: 'handleToggleShiftStatus', args: [id, name, !active] })}
      ${actionButton({ text: 'حذف', icon: 'delete', tone: 'danger', call: 'handleDeleteShift', args: [id, name] })}
    </td></tr>`
}

type Entered = Record<string, string | boolean>

function fieldsOf(shift?: WorkShift): Html {
  const time = (id: 'start_time' | 'end_time', label: string, first: string) =>
    timeField({ id, label, required: true, value: shift?.[id] ?? first })
  const minutes = (
    id: 'break_minutes' | 'grace_in_minutes' | 'grace_out_minutes' | 'overtime_threshold_minutes',
    label: string,
    first: number,
  ) =>
    inputField({
      id,
      label,
      type: 'amount',
      value: shift ? shift[id] || 0 : first,
      more: html`pattern="[0-9٠-٩]*"`,
    })
  const working: readonly string[] = shift?.working_days_list ?? ['SUN', 'MON', 'TUE', 'WED', 'THU']
  const box = (name: string, label: string, isOn: unknown) =>
    html`<label class="check"><input type="checkbox" name="${name}" ${isOn ? html`checked` : ''}>${label}</label>`
  return html`<div class="form-grid">
    ${inputField({ id: 'name', label: 'اسم الوردية (عربي)', required: true, value: shift?.name, more: html`placeholder="مثال: الوردية الصباحية / المسائية"` })}
    ${inputField({ id: 'name_en', label: 'الاسم بالإنجليزية', value: shift?.name_en, more: html`placeholder="Morning Shift"` })}
    ${time('start_time', 'وقت بداية الدوام', '09:00')}
    ${time('end_time', 'وقت نهاية الدوام', '17:00')}
    ${minutes('break_minutes', 'فترة الراحة (دقيقة)', 60)}
    ${minutes('grace_in_minutes', 'فترة سماح الحضور (دقيقة)', 15)}
    ${minutes('grace_out_minutes', 'فترة سماح الانصراف (دقيقة)', 15)}
    ${minutes('overtime_threshold_minutes', 'الحد الأدنى لاحتساب الإضافي (دقيقة)', 30)}
    <fieldset class="field-wide pack-fields"><legend>أيام العمل الرسمية (الأيام غير المحددة تعتبر عطلة أسبوعية)</legend
      ><div class="check-row">${WEEK.map((code) => box(`day-${code}`, DAYS[code], working.includes(code)))}</div></fieldset>
    ${box('is_overnight', 'وردية ليلية (تمتد لليوم التالي)', shift?.is_overnight)}
    ${box('is_default', 'تعيين كوردية افتراضية للشركة', shift?.is_default)}
    <p class="field-hint field-wide">تسري الوردية الافتراضية على كل موظف لم تُحدد له وردية. وإن لم توجد، يُحسب دوامه من 09:00 إلى 17:00.</p>
    ${inputField({ id: 'notes', label: 'ملاحظات', wide: true, value: shift?.notes, more: html`placeholder="ملاحظات إضافية حول جدول الدوام..."` })}
  </div>`
}

function bodyOf(fields: Entered) {
  const text = (name: string) => String(fields[name] ?? '').trim()
  const minutes = (name: string) => numberOrZero(fields[name])
  return {
    name: text('name'),
    name_en: text('name_en'),
    start_time: text('start_time'),
    end_time: text('end_time'),
    break_minutes: minutes('break_minutes'),
    grace_in_minutes: minutes('grace_in_minutes'),
    grace_out_minutes: minutes('grace_out_minutes'),
    overtime_threshold_minutes: minutes('overtime_threshold_minutes'),
    working_days: WEEK.filter((code) => fields[`day-${code}`]),
    weekend_days: WEEK.filter((code) => !fields[`day-${code}`]),
    is_overnight: Boolean(fields.is_overnight),
    is_default: Boolean(fields.is_default),
    notes: text('notes'),
  }
}

async function openAddShiftModal(): Promise<void> {
  const saved = await openForm<Entered, WorkShift>({
    title: 'إضافة وردية / جدول دوام جديد',
    icon: 'plus',
    body: fieldsOf(),
    submit: { label: 'حفظ الوردية', busy: 'جاري الحفظ...' },
    onSubmit: (fields) => callApi<WorkShift>('POST', PATH, bodyOf(fields)),
  })
  if (saved) await showSaved(saved.message)
}

async function openEditShiftModal(id: string): Promise<void> {
  const answer = await callApi<WorkShift>('GET', `${PATH}/${id}`)
  if (!answer.ok || !answer.data) return showToast('تعذر تحميل بيانات الوردية', 'error')
  const shift = answer.data
  const saved = await openForm<Entered, WorkShift>({
    title: `تعديل الوردية (${shift.code})`,
    icon: 'edit',
    body: html`${fieldsOf(shift)}${approvalField({
      label: 'كلمة مرور المدير (مطلوبة لتأكيد تعديل إعدادات الوردية)',
      more: html`placeholder="أدخل كلمة مرور المدير..."`,
    })}`,
    submit: { label: 'حفظ التعديلات', busy: 'جاري الحفظ...' },
    onSubmit: (fields, drawn) => {
      const before = bodyOf(drawn)
      const now = bodyOf(fields)
      const { is_overnight, ...others } = before
      const keepsHours = before.start_time === now.start_time && before.end_time === now.end_time
      return callApi<WorkShift>('PUT', `${PATH}/${id}`, {
        // When the hours change, always send `is_overnight`, because the server would otherwise derive it
        // from the new hours.
        ...changesTo(shift, keepsHours ? before : others, now),
        managerApproval: { password: fields.managerPassword },
      })
    },
  })
  if (saved) await showSaved(saved.message)
}

async function showSaved(message: string): Promise<void> {
  showToast(message || 'تم حفظ الوردية بنجاح.', 'success')
  await staffChanged('shifts')
}

const toggleText = (isActivated: boolean): string => (isActivated ? 'تنشيط' : 'تعطيل')

/** Sends the new status instead of a toggle, because another user may have changed it meanwhile. */
const handleToggleShiftStatus = (id: string, name: string, isActivated: boolean) =>
  runProtected({
    key: id,
    title: `تأكيد ${toggleText(isActivated)} الوردية (${name})`,
    method: 'PUT',
    path: `${PATH}/${id}/toggle-status`,
    body: { is_active: isActivated },
    tab: 'shifts',
    done: ({ message }) => message || 'تم تحديث حالة الوردية.',
    failed: 'فشل تحديث حالة الوردية.',
  })

const handleDeleteShift = (id: string, name: string) =>
  runProtected({
    key: id,
    title: `تأكيد حذف الوردية (${name})`,
    question: 'هل أنت متأكد من حذف الوردية؟ لا يمكن التراجع عن الحذف.',
    method: 'DELETE',
    path: `${PATH}/${id}`,
    tab: 'shifts',
    done: ({ message }) => message || 'تم حذف الوردية بنجاح.',
    failed: 'فشل حذف الوردية.',
  })

export const members = addMembers(
  withRight('hr.shift.create', { openAddShiftModal }),
  withRight('hr.shift.edit', { openEditShiftModal, handleToggleShiftStatus }),
  withRight('hr.shift.delete', { handleDeleteShift }),
)
