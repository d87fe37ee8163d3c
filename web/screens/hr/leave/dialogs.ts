/** Dialogs and actions for leave requests and leave balances. */
import { numberOrZero } from '../../../../core/numbers.ts'
import type { LeaveBalance } from '../../../../src/hr/leave/balances.ts'
import type { LeaveType } from '../../../../src/hr/leave/types.ts'
import { getLocalToday } from '../../../engines/index.ts'
import {
  approvalField,
  askToConfirm,
  callApi,
  changesTo,
  confirmDialog,
  enableWhen,
  html,
  inputField,
  isEntered,
  latest,
  loadRows,
  openForm,
  pickerField,
  readFields,
  refused,
  refusedField,
  runUnlessBusy,
  selectField,
  selectOptions,
  showToast,
  textareaField,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { tabAfterAction } from '../../../shell/router.ts'
import { withRight } from '../../../shell/session.ts'
import { type HrTab, runProtected, staffChanged } from '../changes.ts'
import { leaveYear } from '../filters.ts'
import { isActive } from '../lists.ts'
import { EMPLOYEE_REQUIRED, employeePicker, loadStaff } from '../people.ts'

type Entered = Record<string, string | boolean>

async function loadLists() {
  const [staff, types] = await Promise.all([loadStaff(), loadRows<LeaveType>('leave-types')])
  return { staff, types: types.filter(isActive) }
}

async function showSaved(message: string, otherwise: string, tab: HrTab = 'leaves'): Promise<void> {
  showToast(message || otherwise, 'success')
  await staffChanged(tab)
}

/** Leave ends on its first day until the user chooses another one, even if it began before today. */
function endWithStart(form: HTMLFormElement): void {
  const day = (name: string) => form.elements.namedItem(name) as HTMLInputElement
  day('start_date').addEventListener('input', () => {
    if (!isEntered(day('end_date'))) day('end_date').value = day('start_date').value
  })
}

async function openLeaveRequestModal(): Promise<void> {
  const { staff, types } = await loadLists()
  const saved = await openForm<Entered, unknown>({
    title: 'تقديم طلب إجازة جديد',
    icon: 'plus',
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
      ${textareaField({ id: 'reason', label: 'سبب الإجازة / البيان', more: html`placeholder="اكتب سبب طلب الإجازة..."` })}`,
    submit: { label: 'تقديم الطلب للاعتماد', busy: 'جارٍ التقديم...' },
    onOpen: endWithStart,
    onSubmit: (fields) =>
      fields.employee_id
        ? callApi('POST', 'tenant/leave-requests', { ...fields, reason: String(fields.reason).trim() })
        : refusedField('employee_id', EMPLOYEE_REQUIRED),
  })
  if (saved) await showSaved(saved.message, 'تم تقديم طلب الإجازة بنجاح.')
}

const decide = (id: string, act: 'approve' | 'reject', body: object, otherwise: string) =>
  runUnlessBusy(id, async () => {
    const next = tabAfterAction<HrTab>('leaves')
    const answer = await callApi('POST', `tenant/leave-requests/${id}/${act}`, body)
    if (answer.ok) await showSaved(answer.message, otherwise, next())
    else showToast(answer.message, 'error')
  })

const handleApproveLeaveRequest = (id: string) =>
  decide(id, 'approve', { approval_notes: 'اعتماد الإدارة' }, 'تم اعتماد الإجازة بنجاح.')

async function handleRejectLeaveRequest(id: string): Promise<void> {
  if (await askToConfirm('هل أنت متأكد من رفض طلب الإجازة؟ لا يمكن التراجع عن الرفض.'))
    await decide(id, 'reject', { rejection_reason: 'رفض الطلب لحاجة العمل' }, 'تم رفض طلب الإجازة.')
}

const handleReverseLeaveRequest = (id: string, code: string) =>
  runProtected({
    key: id,
    title: `تأكيد إلغاء / عكس طلب الإجازة (${code})`,
    question: 'هل أنت متأكد من عكس طلب الإجازة؟ تعود أيامه إلى رصيد الموظف، ولا يمكن التراجع عن العكس.',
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

const OPENING_NOTE =
  'يُضاف الرصيد الافتتاحي إلى المستحق السنوي. إن كان هو كل ما تبقى للموظف هذا العام، فاجعل المستحق السنوي 0.'

/** The address of one balance. The response is a list that contains only this balance. */
const balancePath = ({ employee_id = '', leave_type_id = '', year = '' }: Record<string, string>): string =>
  `tenant/leave-balances?${new URLSearchParams({ employee_id, leave_type_id, year })}`

/**
 * The fields stay disabled until the stored balance is loaded, because saving would otherwise replace figures
 * that the user has not seen.
 */
async function openLeaveBalanceModal(): Promise<void> {
  const { staff, types } = await loadLists()
  let form: HTMLFormElement
  let shown = { path: '', figures: {} }
  const show = (note: string, balance?: LeaveBalance, path = '') => {
    const figures = Object.keys(DAYS).map((name) => [name, balance?.[name as keyof typeof DAYS] ?? ''])
    shown = { path, figures: Object.fromEntries(figures) }
    for (const [name, days] of figures) {
      const field = form.querySelector(`[name=${name}]`) as HTMLInputElement
      // The default value is the base for the field's step, so that any stored fraction of a day stays valid.
      field.defaultValue = String(days)
      field.value = field.defaultValue
      field.disabled = !balance
    }
    form.querySelector('#balance-note')?.replaceChildren(note)
    form.dispatchEvent(new Event('input'))
  }
  const loadBalance = async () => {
    const isLatest = latest(form)
    const chosen = readFields<Record<string, string>>(form)
    if (!chosen.employee_id || !/^\d{4}$/.test(chosen.year ?? ''))
      return show('اختر الموظف والسنة لعرض رصيده المسجل.')
    show('جارٍ تحميل الرصيد المسجل...')
    const path = balancePath(chosen)
    const answer = await callApi<LeaveBalance[]>('GET', path)
    if (!isLatest() || !form.isConnected) return
    const [balance] = answer.ok ? answer.data : []
    if (balance) show(OPENING_NOTE, balance, path)
    else show(answer.ok ? 'لا يوجد رصيد مسجل لهذا الاختيار.' : answer.message)
  }
  const saved = await openForm<Record<string, string>, unknown>({
    title: 'ضبط الرصيد الافتتاحي والتسويات لإجازات الموظف',
    icon: 'balance',
    pickers: [employeePicker(staff, () => void loadBalance())],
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
        ${inputField({ id: 'year', label: 'السنة', type: 'code', required: true, value: leaveYear(), more: html`pattern="[0-9]{4}"` })}
        ${Object.entries(DAYS).map(([id, label]) => inputField({ id, label, type: 'amount', step: 0.5 }))}
        <p class="field-hint field-wide" id="balance-note" role="status"></p>
      </div>
      ${approvalField({ label: 'كلمة مرور المدير (مطلوبة لتأكيد تعديل أرصدة الإجازات)', more: html`placeholder="أدخل كلمة مرور المدير..."` })}`,
    submit: { label: 'حفظ وتحديث الرصيد', busy: 'جاري الحفظ...' },
    onOpen: (opened) => {
      form = opened
      for (const name of ['leave_type_id', 'year'])
        form.querySelector(`[name=${name}]`)?.addEventListener('change', () => void loadBalance())
      enableWhen<Entered>(form, (fields) => !fields.employee_id || 'accrued_days' in fields)
      void loadBalance()
    },
    onSubmit: (fields) => {
      const { employee_id, leave_type_id, year, managerPassword: password } = fields
      if (!employee_id) return refusedField('employee_id', EMPLOYEE_REQUIRED)
      const path = balancePath(fields)
      if (path !== shown.path) return refused('لم يصل الرصيد المسجل بعد.')
      const figures = Object.keys(DAYS).map((name) => [name, numberOrZero(fields[name])])
      const { asRead, ...changes } = changesTo(shown.figures, shown.figures, Object.fromEntries(figures))
      return callApi('POST', path, {
        employee_id,
        leave_type_id,
        year: Number(year),
        ...changes,
        asRead: { 0: asRead },
        managerApproval: { password },
      })
    },
  })
  if (saved) await showSaved(saved.message, 'تم تحديث رصيد الإجازات بنجاح.')
}

async function handleRunLeaveAccrual(): Promise<void> {
  const year = leaveYear()
  const done = await confirmDialog<Record<string, never>, unknown>({
    title: `احتساب الاستحقاق الدوري لعام ${year}`,
    icon: 'bolt',
    text: `سيُمنح كل موظف استحقاق عام ${year} كاملًا بحسب أنواع الإجازات، ويحل ذلك محل الأيام المستحقة المسجلة الآن، ومنها ما ضُبط يدويًا. تبقى الأرقام السابقة في سجل المراجعة.`,
    submit: { label: 'احتساب الاستحقاق', busy: 'جارٍ الاحتساب...' },
    onSubmit: () =>
      callApi('POST', 'tenant/leave-balances/accrue', { year: Number(year), months_elapsed: 12 }),
  })
  if (done) await showSaved(done.message, 'تم احتساب استحقاقات الإجازات بنجاح.')
}

export const members = addMembers(
  withRight('hr.leave.create', { openLeaveRequestModal }),
  withRight('hr.leave.approve', { handleApproveLeaveRequest, handleRejectLeaveRequest }),
  withRight('hr.leave.delete', { handleReverseLeaveRequest }),
  withRight('hr.leave.edit', { openLeaveBalanceModal, handleRunLeaveAccrual }),
)
