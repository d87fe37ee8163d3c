/** Leave is asked for, granted, refused and taken back; balances are set by hand. */
import { numberOrZero } from '../../../../core/numbers.ts'
import type { LeaveBalance } from '../../../../src/hr/leave/balances.ts'
import type { LeaveType } from '../../../../src/hr/leave/types.ts'
import { getLocalToday } from '../../../engines/index.ts'
import {
  approvalField,
  callApi,
  html,
  inputField,
  latest,
  linesField,
  loadRows,
  once,
  openForm,
  pickerField,
  refused,
  selectField,
  selectOptions,
  showToast,
} from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'
import { doProtected, staffChanged } from '../consent.ts'
import { filters } from '../filters.ts'
import { isActive } from '../lists.ts'
import { employeePicker, loadStaff, NOBODY } from '../people.ts'

type Entered = Record<string, string | boolean>

async function loadLists() {
  const [staff, types] = await Promise.all([loadStaff(), loadRows<LeaveType>('leave-types')])
  return { staff, types: types.filter(isActive) }
}

async function told(message: string, otherwise: string): Promise<void> {
  showToast(message || otherwise, 'success')
  await staffChanged('leaves')
}

async function openLeaveRequestModal(): Promise<void> {
  const { staff, types } = await loadLists()
  const saved = await openForm<Entered, unknown>({
    title: 'تقديم طلب إجازة جديد',
    sign: 'plus',
    pickers: [employeePicker(staff)],
    body: html`${pickerField({ id: 'employee_id', label: 'الموظف', required: true })}
      ${selectField({
        id: 'leave_type_id',
        label: 'نوع الإجازة',
        required: true,
        options: selectOptions(
          types.map((type) => ({
            id: type.id,
            name: `${type.name} (${type.is_paid ? 'مدفوعة' : 'بدون أجر'}) — استحقاق: ${type.annual_entitlement_days} يوم`,
          })),
          { stored: '', none: '-- اختر نوع الإجازة --' },
        ),
      })}
      <div class="form-grid">
        ${inputField({ id: 'start_date', label: 'تاريخ بداية الإجازة', type: 'date', required: true, value: getLocalToday() })}
        ${inputField({ id: 'end_date', label: 'تاريخ نهاية الإجازة', type: 'date', required: true, value: getLocalToday() })}
        <label class="check"><input type="checkbox" name="exclude_weekends">استبعاد أيام العطلة الأسبوعية من حساب المدة</label>
        <label class="check"><input type="checkbox" name="is_half_day">إجازة نصف يوم (0.5 يوم)</label>
      </div>
      ${linesField({ id: 'reason', label: 'سبب الإجازة / البيان', more: html`placeholder="اكتب سبب طلب الإجازة..."` })}`,
    submit: { label: 'تقديم الطلب للاعتماد', busy: 'جارٍ التقديم...' },
    onSubmit: (fields) =>
      fields.employee_id
        ? callApi('POST', 'tenant/leave-requests', { ...fields, reason: String(fields.reason).trim() })
        : refused(NOBODY),
  })
  if (saved) await told(saved.message, 'تم تقديم طلب الإجازة بنجاح.')
}

const decide = (id: string, act: 'approve' | 'reject', body: object, otherwise: string) =>
  once(id, async () => {
    const answer = await callApi('POST', `tenant/leave-requests/${id}/${act}`, body)
    if (answer.ok) await told(answer.message, otherwise)
    else showToast(answer.message, 'error')
  })

const handleApproveLeaveRequest = (id: string) =>
  decide(id, 'approve', { approval_notes: 'اعتماد الإدارة' }, 'تم اعتماد الإجازة بنجاح.')

const handleRejectLeaveRequest = (id: string) =>
  decide(id, 'reject', { rejection_reason: 'رفض الطلب لحاجة العمل' }, 'تم رفض طلب الإجازة.')

const handleReverseLeaveRequest = (id: string, code: string) =>
  doProtected({
    key: id,
    title: `تأكيد إلغاء / عكس طلب الإجازة (${code})`,
    method: 'POST',
    path: `tenant/leave-requests/${id}/reverse`,
    body: { reason: 'عكس طلب الإجازة واستعادة الرصيد بموافقة المدير' },
    tab: 'leaves',
    done: ({ message }) => message || 'تم عكس طلب الإجازة واستعادة الرصيد.',
    failed: 'فشل عكس طلب الإجازة.',
  })

const DAYS = {
  opening_balance: 'رصيد افتتاحي',
  accrued_days: 'المستحق السنوي',
  carried_forward_days: 'رصيد مرحّل',
  manual_adjustment_days: 'تسوية يدوية (+/-)',
} as const

async function openLeaveBalanceModal(): Promise<void> {
  const { staff, types } = await loadLists()
  let form: HTMLFormElement | undefined
  const field = (name: string) => form?.elements.namedItem(name) as HTMLInputElement
  /** Shows what is stored, so that one figure can be changed without losing the others. */
  const follow = async () => {
    if (!form) return
    const isLatest = latest(form)
    const [employee_id = '', leave_type_id = '', year = ''] = ['employee_id', 'leave_type_id', 'year'].map(
      (name) => field(name).value,
    )
    const entitled = types.find(({ id }) => id === leave_type_id)?.annual_entitlement_days ?? 0
    field('accrued_days').value = String(entitled)
    if (!employee_id || !/^\d{4}$/.test(year)) return
    const query = new URLSearchParams({ employee_id, leave_type_id, year })
    const [stored] = await loadRows<LeaveBalance>(`leave-balances?${query}`)
    if (!stored || !isLatest() || !form.isConnected) return
    for (const name of Object.keys(DAYS) as (keyof typeof DAYS)[])
      field(name).value = String(stored[name] || 0)
    if (!stored.accrued_days) field('accrued_days').value = String(entitled)
  }
  const saved = await openForm<Entered, unknown>({
    title: 'ضبط الرصيد الافتتاحي والتسويات لإجازات الموظف',
    sign: 'balance',
    pickers: [employeePicker(staff, () => void follow())],
    body: html`${pickerField({ id: 'employee_id', label: 'الموظف', required: true })}
      <div class="form-grid">
        ${selectField({
          id: 'leave_type_id',
          label: 'نوع الإجازة',
          required: true,
          options: selectOptions(
            types.map(({ id, name, annual_entitlement_days }) => ({
              id,
              name: `${name} (${annual_entitlement_days} يوم)`,
            })),
            { stored: types[0]?.id },
          ),
        })}
        ${inputField({ id: 'year', label: 'السنة', type: 'code', required: true, value: new Date().getFullYear(), more: html`pattern="[0-9]{4}"` })}
        ${Object.entries(DAYS).map(([id, label]) =>
          inputField({
            id,
            label,
            type: 'amount',
            value: id === 'accrued_days' ? (types[0]?.annual_entitlement_days ?? 0) : 0,
          }),
        )}
      </div>
      ${approvalField({ label: 'كلمة مرور المدير (مطلوبة لتأكيد تعديل أرصدة الإجازات)', more: html`placeholder="أدخل كلمة مرور المدير..."` })}`,
    submit: { label: 'حفظ وتحديث الرصيد', busy: 'جاري الحفظ...' },
    onOpen: (opened) => {
      form = opened
      for (const name of ['leave_type_id', 'year'])
        field(name).addEventListener('change', () => void follow())
    },
    onSubmit: ({ employee_id, leave_type_id, year, managerPassword: password, ...days }) => {
      if (!employee_id) return refused(NOBODY)
      const figures = Object.keys(DAYS).map((name) => [name, numberOrZero(days[name])])
      return callApi('POST', 'tenant/leave-balances', {
        employee_id,
        leave_type_id,
        year: Number(year),
        ...Object.fromEntries(figures),
        managerApproval: { password },
      })
    },
  })
  if (saved) await told(saved.message, 'تم تحديث رصيد الإجازات بنجاح.')
}

async function handleRunLeaveAccrual(): Promise<void> {
  const year = Number(filters.leaveYear) || new Date().getFullYear()
  const answer = await callApi('POST', 'tenant/leave-balances/accrue', { year, months_elapsed: 12 })
  if (answer.ok) await told(answer.message, 'تم احتساب استحقاقات الإجازات بنجاح.')
  else showToast(answer.message, 'error')
}

Object.assign(erpModules, {
  openLeaveRequestModal,
  handleApproveLeaveRequest,
  handleRejectLeaveRequest,
  handleReverseLeaveRequest,
  openLeaveBalanceModal,
  handleRunLeaveAccrual,
})
