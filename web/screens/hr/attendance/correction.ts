/** Dialogs that correct an attendance record, show its history and reverse it. */
import { isFullDayLater, timeToMinutes } from '../../../../core/workingDay.ts'
import type { AuditLog } from '../../../../src/hr/attendance/history.ts'
import type { ListedAttendance } from '../../../../src/hr/attendance/records.ts'
import { formatMinutesToHoursAr, formatMovementDateTime } from '../../../engines/index.ts'
import { formatMinutesToHHMM } from '../../../frame/index.ts'
import {
  approvalField,
  callApi,
  cancelButton,
  type Html,
  html,
  inputField,
  modalHeader,
  openForm,
  openModal,
  render,
  selectField,
  selectOptions,
  showToast,
  statusCard,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { runProtected, staffChanged } from '../changes.ts'
import { timeField } from '../timeField.ts'
import { ACTIONS, changesOf, fieldLabel, sourceLabel, valueText } from './history.ts'

const PATH = 'tenant/attendance'

const STATES = [
  { id: 'PRESENT', name: 'حضور منتظم (PRESENT)' },
  { id: 'LATE', name: 'حضور متأخر (LATE)' },
  { id: 'ABSENT', name: 'غياب (ABSENT)' },
  { id: 'EXCUSED', name: 'مأذون (EXCUSED)' },
  { id: 'ON_LEAVE', name: 'إجازة (ON_LEAVE)' },
]

const hasNoHours = (status: string): boolean => ['ABSENT', 'ON_LEAVE'].includes(status)

/** Ignores the grace period of the shift, so it may show lateness that the saved record does not. */
function previewOf(
  { scheduled_start, scheduled_end }: ListedAttendance,
  status: string,
  from: string,
  to: string,
): Html {
  if (hasNoHours(status)) return html`حالة الغياب / الإجازة لا تحتسب ساعات عمل فعلية.`
  if (!from && !to) return html`أدخل وقت الحضور ووقت الانصراف لاحتساب الساعات والتأخير.`
  const hours = { start_time: scheduled_start || '09:00', end_time: scheduled_end || '17:00' }
  const start = timeToMinutes(hours.start_time)
  const end = timeToMinutes(hours.end_time)
  const came = timeToMinutes(from)
  const left = timeToMinutes(to)
  const late = from ? Math.max(0, came - start) : 0
  const isNextDay = end <= start && (left <= came || isFullDayLater(from, to, hours))
  const worked = from && to ? Math.max(0, left - came + (isNextDay ? 1440 : 0)) : 0
  return html`ساعات العمل المحتسبة: <b>${formatMinutesToHHMM(worked)}</b> (${formatMinutesToHoursAr(worked)}) —
    ${late > 0 ? html`<b class="text-danger">التأخير: ${late} دقيقة (${formatMinutesToHoursAr(late)})</b>` : html`<b class="text-success">بدون تأخير</b>`}`
}

async function openEditAttendanceModal(id: string): Promise<void> {
  const answer = await callApi<ListedAttendance>('GET', `${PATH}/${id}`)
  if (!answer.ok || !answer.data) return showToast('تعذر تحميل سجل الحضور', 'error')
  const record = answer.data
  const saved = await openForm<Record<string, string>, unknown>({
    title: `تعديل يدوي لسجل الحضور (${record.code}) — ${record.employee_name}`,
    icon: 'edit',
    note:
      record.status === 'ON_LEAVE' && record.source === 'LEAVE_SYNC'
        ? 'هذا يوم إجازة معتمدة، ويبقى مخصومًا من الرصيد. إن عاد الموظف مبكرًا فاعكس الإجازة أيضًا وقدّمها من جديد بأيامها الفعلية.'
        : undefined,
    body: html`<div class="form-grid">
        ${inputField({ id: 'attendance_date', label: 'التاريخ', type: 'date', required: true, value: record.attendance_date })}
        ${selectField({ id: 'status', label: 'الحالة', options: selectOptions(STATES, { stored: record.status }) })}
        ${timeField({ id: 'check_in', label: 'وقت الحضور (Check-In)', value: record.check_in })}
        ${timeField({ id: 'check_out', label: 'وقت الانصراف (Check-Out)', value: record.check_out })}
      </div>
      <div class="card" id="correction-preview" role="status"></div>
      ${inputField({ id: 'adjustment_reason', label: 'سبب التعديل اليدوي (إلزامي لسجل المراجعة)', required: true, value: record.adjustment_reason, more: html`placeholder="مثال: مأمورية خارجية صباحية / نسيان تسجيل الانصراف..."` })}
      ${approvalField({ label: 'كلمة مرور المدير (مطلوبة لتأكيد التعديل اليدوي لسجل الحضور)', more: html`placeholder="أدخل كلمة مرور المدير..."` })}`,
    submit: { label: 'حفظ التعديل وتوثيق المراجعة', busy: 'جاري الحفظ...' },
    onOpen: (form) => {
      const value = (name: string) => (form.elements.namedItem(name) as HTMLInputElement).value
      const showPreview = () =>
        render(
          form.querySelector('#correction-preview') as Element,
          previewOf(record, value('status'), value('check_in'), value('check_out')),
        )
      form.addEventListener('input', showPreview)
      showPreview()
    },
    onSubmit: ({ attendance_date, status = '', check_in, check_out, adjustment_reason, managerPassword }) =>
      callApi('PUT', `${PATH}/${id}`, {
        attendance_date,
        status,
        // Absence and leave have no hours, even if the fields still contain some.
        check_in: (!hasNoHours(status) && check_in) || null,
        check_out: (!hasNoHours(status) && check_out) || null,
        adjustment_reason: adjustment_reason?.trim(),
        // Lets the server refuse if the employee has checked out meanwhile, or if another user has corrected
        // the record.
        asRead: { status: record.status, check_in: record.check_in, check_out: record.check_out },
        managerApproval: { password: managerPassword },
      }),
  })
  if (!saved) return
  showToast(saved.message || 'تم تحديث سجل الحضور بنجاح.', 'success')
  await staffChanged('attendance')
}

async function openAttendanceAuditModal(id: string): Promise<void> {
  const answer = await callApi<AuditLog[]>('GET', `${PATH}/${id}/audit-logs`)
  if (!answer.ok) return showToast(answer.message, 'error')
  const logs = answer.data
  void openModal(
    html`${modalHeader({
      title: 'سجل المراجعة والتعديلات اليدوية للحضور',
      icon: 'history',
      note: 'سجل تفصيلي زمني بكافة التعديلات والحركات المسجلة مع مقارنة القيم السابقة والجديدة',
    })}
      <div class="modal-body">${
        logs.length > 0
          ? logs.map(logCard)
          : statusCard({ state: 'empty', title: 'لا توجد حركات مراجعة أو تعديلات مسجلة لهذا السجل.' })
      }</div>
      <footer class="modal-footer"><span class="toolbar-gap">إجمالي الحركات المسجلة: ${logs.length}</span>${cancelButton('إغلاق النافذة')}</footer>`,
    'modal-lg',
  )
}

function logCard(log: AuditLog): Html {
  const { title, rows } = changesOf(log)
  return html`<section class="card">
    <h3 class="card-title">${ACTIONS[log.action] ?? (log.action || 'حركة')} <small class="text-soft">المصدر: ${sourceLabel(log.source)} | <bdi>${formatMovementDateTime(log.created_at)}</bdi></small></h3>
    <p>الموظف: ${log.employee_name || 'موظف'} (${log.employee_code}) | تاريخ الحضور: <bdi>${log.record_attendance_date || '—'}</bdi> | بواسطة: ${log.changed_by_name || 'النظام'} | السبب: ${log.reason || '—'}</p>
    ${
      rows.length > 0 &&
      html`<b>${title}</b><div class="table-wrap"><table class="table"><thead><tr><th>الحقل</th><th>القيمة السابقة (قبل)</th><th>القيمة الجديدة (بعد)</th></tr></thead
        ><tbody>${rows.map(
          ({ key, before, after }) =>
            html`<tr><td>${fieldLabel(key)}</td><td>${valueText(key, before)}</td><td>${valueText(key, after)}</td></tr>`,
        )}</tbody></table></div>`
    }
  </section>`
}

const handleReverseAttendance = (id: string, code: string) =>
  runProtected({
    key: id,
    title: `تأكيد عكس / إلغاء سجل الحضور (${code})`,
    question: 'هل أنت متأكد من عكس سجل الحضور؟ لا يمكن التراجع عن العكس.',
    method: 'POST',
    path: `${PATH}/${id}/reverse`,
    body: { reason: 'عكس سجل حضور بموافقة المدير' },
    tab: 'attendance',
    done: ({ message }) => message || 'تم عكس سجل الحضور بنجاح.',
    failed: 'فشل عكس سجل الحضور.',
  })

export const members = addMembers(
  withRight('hr.attendance.view', { openAttendanceAuditModal }),
  withRight('hr.attendance.edit', { openEditAttendanceModal }),
  withRight(['hr.attendance.delete', 'hr.attendance.edit'], { handleReverseAttendance }),
)
