/** Dialogs that add, edit, deactivate and delete employees. */
import { numberOrZero } from '../../../../core/numbers.ts'
import type { Employee } from '../../../../src/hr/employees/employees.ts'
import { getCurrencyLabelAr, getDecimalPlaces, getLocalToday, moneyText } from '../../../engines/index.ts'
import { preventPostingByEnter, promptManagerPassword } from '../../../frame/index.ts'
import {
  act,
  approvalField,
  callApi,
  callMember,
  changesTo,
  type Html,
  hasMember,
  html,
  inputField,
  notice,
  openForm,
  pickerField,
  refused,
  selectField,
  selectOptions,
  showToast,
  suspendDialog,
  textareaField,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { runProtected, staffChanged } from '../changes.ts'
import { isActive } from '../lists.ts'
import {
  CONTRACT_TYPES,
  EMPLOYMENT_CHOICES,
  type Link,
  loadChoices,
  type Offered,
  STATUSES,
} from './choices.ts'

type Entered = Record<string, string | boolean>
type AddMaster = 'openAddDepartmentModal' | 'openAddPositionModal'

const PATH = 'tenant/employees'
const section = (title: string, fields: Html): Html =>
  html`<fieldset class="form-section"><legend>${title}</legend><div class="form-grid">${fields}</div></fieldset>`

/**
 * Adds a department or a position from within the form of an employee, and selects it there. The form keeps
 * its input.
 */
async function addAndSelect(link: Link, call: AddMaster): Promise<void> {
  const added = await suspendDialog(async () => callMember(call))
  const choice = document.querySelector<HTMLSelectElement>(`.modal-content [name=${link}]`)
  if (added && choice)
    choice.add(new Option(`${added.name ?? added.title} (${added.code})`, added.id, true, true))
}

function identityFields(code: string, stored?: Employee): Html {
  const [first = '', ...rest] = (stored?.name ?? '').trim().split(/\s+/)
  return section(
    '1. بيانات الهوية والاسم',
    html`${inputField({
      id: 'code',
      label: 'كود الموظف',
      type: 'code',
      required: true,
      value: code,
      hint: stored
        ? 'يمكنك تعديل كود الموظف مع الحفاظ على الحساب المالي والبيانات المحاسبية.'
        : 'تم توليد الكود تلقائياً ويمكنك تعديله يدوياً قبل الحفظ.',
    })}
      ${inputField({ id: 'national_id', label: 'الرقم القومي / رقم الهوية الوطنية', type: 'code', value: stored?.national_id, more: html`placeholder="14 رقماً أو رقم بطاقة الهوية"` })}
      ${inputField({ id: 'first_name', label: 'الاسم الأول', required: true, value: stored?.first_name || first, more: html`${!stored && html`autofocus`}` })}
      ${inputField({ id: 'last_name', label: 'اسم العائلة', required: true, value: stored?.last_name || rest.join(' ') })}
      ${inputField({ id: 'name_en', label: 'الاسم بالإنجليزية (Full Name EN)', wide: true, value: stored?.name_en })}`,
  )
}

function placementFields(offered: Offered, stored?: Employee): Html {
  const choice = (id: Link, label: string) => selectField({ id, label, options: offered[id] })
  const adding = (link: Link, text: string, call: AddMaster) =>
    !stored &&
    hasMember(call) &&
    html`<button type="button" class="btn btn-sm btn-quiet" ${act('click', addAndSelect, link, call)}>${text}</button>`
  return section(
    '2. التوزيع الإداري والوظيفة',
    html`<div>${choice('department_id', 'القسم الإداري')}${adding('department_id', '+ إضافة قسم', 'openAddDepartmentModal')}</div>
      <div>${choice('position_id', 'المسمى الوظيفي')}${adding('position_id', '+ إضافة وظيفة', 'openAddPositionModal')}</div>
      ${pickerField({ id: 'manager_id', label: 'المدير المباشر' })}
      ${choice('shift_id', 'الوردية / جدول الدوام')}
      ${inputField({ id: 'work_location', label: 'مقر / موقع العمل', value: stored?.work_location, more: html`placeholder="المقر الرئيسي / المصنع / الفرع"` })}`,
  )
}

function contractFields(stored?: Employee): Html {
  const today = getLocalToday()
  const date = (id: 'hire_date' | 'contract_start_date' | 'contract_end_date', label: string, first = '') =>
    inputField({ id, label, type: 'date', value: stored ? stored[id] : first })
  return section(
    stored ? '3. بيانات التعاقد والراتب والحالة' : '3. بيانات التعاقد والراتب',
    html`${selectField({ id: 'employment_type', label: 'نوع التوظيف', options: selectOptions(EMPLOYMENT_CHOICES, { stored: stored?.employment_type || 'FULL_TIME' }) })}
      ${selectField({ id: 'contract_type', label: 'نوع العقد', options: selectOptions(CONTRACT_TYPES, { stored: stored?.contract_type || 'محدد المدة' }) })}
      ${inputField({ id: 'basic_salary', label: `الراتب الأساسي الشهري (${getCurrencyLabelAr()})`, type: 'amount', required: true, value: (stored ? (stored.basic_salary ?? 0) : 6000).toFixed(getDecimalPlaces()) })}
      ${date('hire_date', 'تاريخ التعيين', today)}
      ${date('contract_start_date', 'تاريخ بدء العقد', today)}
      ${date('contract_end_date', 'تاريخ انتهاء العقد')}
      ${stored && statusFields(stored)}`,
  )
}

/** An employee who has come back may still have the end of his earlier service stored. It is not offered again. */
const endOf = ({ status, termination_date, termination_reason }: Employee) =>
  status === 'TERMINATED' ? { termination_date, termination_reason } : {}

const statusFields = (stored: Employee): Html => html`
  ${selectField({ id: 'status', label: 'الحالة الوظيفية', options: selectOptions(STATUSES, { stored: stored.status || 'ACTIVE' }) })}
  <label class="check"><input type="checkbox" name="is_active" ${isActive(stored) && html`checked`}>حساب الموظف مفعل تشغيلياً</label>
  <div class="form-grid field-wide" id="termination" ${stored.status !== 'TERMINATED' && html`hidden`}>
    ${inputField({ id: 'termination_date', label: 'تاريخ انتهاء الخدمة', type: 'date', required: Boolean(endOf(stored).termination_date), value: endOf(stored).termination_date })}
    ${inputField({ id: 'termination_reason', label: 'سبب إنهاء الخدمة', value: endOf(stored).termination_reason, more: html`placeholder="استقالة / انتهاء العقد / إحالة للتقاعد..."` })}
  </div>`

/**
 * Keeps other fields consistent with the status: a terminated employee needs a last working day, up to which
 * pay is computed, and only current employees are active.
 */
function followStatus(form: HTMLFormElement): void {
  const field = <Control extends Element>(name: string) => form.elements.namedItem(name) as Control & Element
  const status = field<HTMLSelectElement>('status')
  const lastDay = field<HTMLInputElement>('termination_date')
  const isCurrent = () => ['ACTIVE', 'ON_LEAVE'].includes(status.value)
  let wasCurrent = isCurrent()
  status.addEventListener('change', () => {
    const isOver = status.value === 'TERMINATED'
    ;(form.querySelector('#termination') as HTMLElement).hidden = !isOver
    lastDay.required = isOver
    if (isOver) lastDay.value ||= getLocalToday()
    if (isCurrent() !== wasCurrent) field<HTMLInputElement>('is_active').checked = isCurrent()
    wasCurrent = isCurrent()
  })
}

const contactFields = (stored?: Employee): Html =>
  section(
    '4. بيانات الاتصال والملاحظات',
    html`${inputField({ id: 'phone', label: 'رقم الهاتف المحمول', type: 'phone', value: stored?.phone, more: html`placeholder="010XXXXXXXX"` })}
      ${inputField({ id: 'email', label: 'البريد الإلكتروني', type: stored ? 'code' : 'email', value: stored?.email })}
      ${inputField({ id: 'address', label: 'العنوان السكني', wide: true, value: stored?.address, more: html`placeholder="المدينة، المحافظة، تفاصيل العنوان..."` })}
      ${textareaField({ id: 'notes', label: 'ملاحظات إدارية', wide: true, value: stored?.notes, more: html`placeholder="أي بيانات أو شروط تعاقدية إضافية..."` })}`,
  )

const TEXT_FIELDS = [
  'first_name',
  'last_name',
  'name_en',
  'national_id',
  'work_location',
  'phone',
  'email',
  'address',
  'notes',
]
const NULLABLE_FIELDS = [
  'department_id',
  'position_id',
  'manager_id',
  'shift_id',
  'hire_date',
  'contract_start_date',
  'contract_end_date',
]

/** The form's values with the field names of the server. */
function detailsOf(fields: Entered): Record<string, unknown> {
  const text = (name: string) => String(fields[name] ?? '').trim()
  return {
    ...Object.fromEntries(TEXT_FIELDS.map((name) => [name, text(name)])),
    ...Object.fromEntries(NULLABLE_FIELDS.map((name) => [name, text(name) || null])),
    code: text('code'),
    name: `${text('first_name')} ${text('last_name')}`.trim(),
    employment_type: fields.employment_type,
    contract_type: fields.contract_type,
    basic_salary: numberOrZero(fields.basic_salary),
  }
}

/** `detailsOf` for an existing employee, who also has a status. */
function detailsOfStored(fields: Entered): Record<string, unknown> {
  const isOver = fields.status === 'TERMINATED'
  return {
    ...detailsOf(fields),
    status: fields.status,
    is_active: fields.is_active ? 1 : 0,
    termination_date: (isOver && fields.termination_date) || null,
    termination_reason: isOver ? String(fields.termination_reason).trim() : '',
  }
}

function validationError({ code, first_name, last_name, basic_salary }: Record<string, unknown>): string {
  if (!code) return 'يرجى إدخال كود الموظف ولا يمكن تركه فارغاً.'
  if (!first_name || !last_name) return 'يرجى إدخال الاسم الأول واسم العائلة للموظف.'
  return numberOrZero(basic_salary) < 0 ? 'الراتب الأساسي لا يمكن أن يكون أقل من صفر.' : ''
}

async function openAddEmployeeModal(): Promise<void> {
  const [next, offered] = await Promise.all([callApi<string>('GET', `${PATH}/next-code`), loadChoices()])
  const saved = await openForm<Entered, Employee>({
    title: 'إضافة موظف جديد (سجل الموارد البشرية)',
    icon: 'plus',
    size: 'modal-lg',
    body: html`${notice(
      'info',
      'accounting',
      html`<b>الربط المحاسبي التلقائي:</b> سيتم تلقائياً إنشاء وتخصيص حساب مالي فرعي فريد للموظف تحت الحساب الرئيسي <b>(235 — الموظفين)</b> في دليل الحسابات لربط مسيرات الرواتب والمستحقات والعهد بدقة ودون أي تكرار.`,
    )}
      ${identityFields((next.ok && next.data) || 'EMP-0001')}${placementFields(offered)}${contractFields()}${contactFields()}`,
    pickers: [offered.manager],
    submit: { label: 'حفظ الموظف وإنشاء الحساب المالي', busy: 'جاري الحفظ وإنشاء الحساب المالي...' },
    // The fields after the name have initial values, such as a salary. Enter would save them unseen.
    onOpen: preventPostingByEnter,
    onSubmit: (fields) => {
      const details = detailsOf(fields)
      const fault = validationError(details)
      return fault
        ? refused(fault)
        : callApi<Employee>('POST', PATH, { ...details, status: 'ACTIVE', is_active: 1 })
    },
  })
  if (!saved) return
  const { code, account_code: account } = saved.data
  showToast(
    account
      ? `تم حفظ الموظف (${code}) وإنشاء حسابه المالي الفرعي (${account}) تحت (235) بنجاح.`
      : 'تمت إضافة الموظف بنجاح.',
    'success',
  )
  await staffChanged('employees')
}

async function openEditEmployeeModal(id: string): Promise<void> {
  const password = await promptManagerPassword(
    'تأكيد تعديل بيانات الموظف',
    'يتطلب تعديل بيانات الموظف التحقق من كلمة مرور مدير النظام المعتمدة لحماية البيانات.',
  )
  if (!password) return
  const answer = await callApi<Employee>('GET', `${PATH}/${id}`)
  if (!answer.ok || !answer.data)
    return showToast((!answer.ok && answer.message) || 'تعذر تحميل بيانات الموظف', 'error')
  const stored = answer.data
  const offered = await loadChoices(stored)
  const managerApproval = { password }
  const saved = await openForm<Entered, Employee>({
    title: `تعديل بيانات الموظف — ${stored.name}`,
    icon: 'edit',
    size: 'modal-lg',
    note: `الحساب المالي الفرعي (تحت 235): ${stored.account_code || '-'} | اسم الحساب المالي: ${stored.account_name || stored.name || '-'} | رصيد الحساب: ${moneyText(stored.account_balance || 0)}`,
    body: html`${identityFields(stored.code, stored)}${placementFields(offered, stored)}${contractFields(stored)}${contactFields(stored)}`,
    pickers: [offered.manager],
    submit: { label: 'حفظ التعديلات ومزامنة الحساب المالي', busy: 'جاري الحفظ والمزامنة...' },
    onOpen: followStatus,
    onSubmit: async (fields, drawn) => {
      const details = detailsOfStored(fields)
      const fault = validationError(details)
      if (fault) return refused(fault)
      const changed = await callApi<Employee>('PUT', `${PATH}/${id}`, {
        ...changesTo(stored, detailsOfStored(drawn), details),
        managerApproval,
      })
      if (!changed.ok || fields.status !== 'SUSPENDED' || stored.status === 'SUSPENDED') return changed
      // The edit itself cannot suspend an employee.
      return callApi<Employee>('POST', `${PATH}/${id}/toggle-active`, { is_active: 0, managerApproval })
    },
    done: 'تم تحديث بيانات الموظف ومزامنة الحساب المالي بنجاح.',
  })
  if (saved) await staffChanged('employees')
}

async function deleteEmployee(id: string, name: string): Promise<void> {
  const deleted = await openForm<{ managerPassword: string }, unknown>({
    title: `حذف الموظف (${name})`,
    icon: 'delete',
    body: html`${notice(
      'danger',
      'warning',
      html`<b>تحذير أمني وقانوني:</b> لا يمكن حذف الموظف إذا كان مرتبطاً بمسيرات رواتب سابقة أو قيود محاسبية أو رصيد مالي غير صفري، أو كان مديراً لموظفين أو أقسام أخرى، وذلك لحماية سلامة الدفاتر المالية والأستاذ العام. يمكنك استخدام خيار <b>التعطيل</b> بدلاً من ذلك.`,
    )}
      ${approvalField({ label: 'كلمة مرور مدير النظام (مطلوبة لتأكيد حذف الموظف)', more: html`placeholder="أدخل كلمة مرور مدير النظام..."` })}`,
    submit: { label: 'تأكيد الحذف نهائياً', busy: 'جاري الحذف...', danger: true },
    onSubmit: ({ managerPassword: password }) =>
      callApi('DELETE', `${PATH}/${id}`, { managerApproval: { password } }),
  })
  if (!deleted) return
  showToast(deleted.message || 'تم حذف الموظف بنجاح.', 'success')
  await staffChanged('employees')
}

function toggleEmployeeActive(id: string, current: unknown, name: string): Promise<void> {
  const target = current === 1 ? 0 : 1
  const text = (isOn: unknown) => (isOn ? 'تفعيل' : 'تعطيل')
  return runProtected<Employee>({
    key: id,
    title: `تأكيد ${text(target)} حساب الموظف (${name})`,
    method: 'POST',
    path: `${PATH}/${id}/toggle-active`,
    body: { is_active: target },
    tab: 'employees',
    done: ({ data }) => `تم ${text(data.is_active)} حساب الموظف (${name}) بنجاح.`,
    failed: 'فشل تغيير حالة الموظف',
  })
}

export const members = addMembers(
  withRight('hr.employee.create', { openAddEmployeeModal }),
  withRight('hr.employee.edit', { openEditEmployeeModal, toggleEmployeeActive }),
  withRight('hr.employee.delete', { deleteEmployee }),
)
