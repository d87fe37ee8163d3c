/** Dialogs for the leave types of a company. */
import { LEAVE_ACCRUALS } from '../../../../core/choices.ts'
import { numberOrZero } from '../../../../core/numbers.ts'
import type { LeaveType } from '../../../../src/hr/leave/types.ts'
import { actionButton, badge, callButton, promptManagerPassword } from '../../../frame/index.ts'
import {
  act,
  callApi,
  cancelButton,
  changesTo,
  failureCard,
  type Html,
  hasMember,
  html,
  icon,
  inputField,
  modalHeader,
  namedChoices,
  openForm,
  openModal,
  refused,
  selectField,
  selectOptions,
  showToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { staffChanged } from '../changes.ts'
import { filters } from '../filters.ts'

const PATH = 'tenant/leave-types'

const METHODS = namedChoices(LEAVE_ACCRUALS)

const methodText = (method: string): string =>
  METHODS.find(({ id }) => id === method)?.name ?? LEAVE_ACCRUALS.NONE

/** The system depends on these types, so they cannot be deleted. */
const isBasic = ({ code }: Pick<LeaveType, 'code'>): boolean => ['LVT-001', 'ANNUAL'].includes(code)

async function openLeaveTypesModal(): Promise<void> {
  const answer = await callApi<LeaveType[]>('GET', PATH)
  void openModal(
    html`${modalHeader({ title: 'سياسات وأنواع الإجازات', icon: 'settings' })}
      <div class="modal-body">${answer.ok ? table(answer.data) : failureCard(answer, act('click', openLeaveTypesModal))}</div>
      <footer class="modal-footer">${cancelButton('إغلاق')}
        ${callButton({ text: 'إضافة نوع إجازة جديد', call: 'openAddLeaveTypeModal', isMain: true })}</footer>`,
    'modal-lg',
  )
}

const table = (types: readonly LeaveType[]): Html => html`<div class="table-wrap"><table class="table">
  <thead><tr><th>الكود</th><th>النوع</th><th>الأجر</th><th>الاستحقاق السنوي</th><th>طريقة الاستحقاق</th><th>رصيد سالب</th><th class="table-actions">الإجراءات</th></tr></thead>
  <tbody>${types.map(
    (
      type,
    ) => html`<tr><td class="code strong">${type.code}</td><td class="strong">${type.name} ${!type.is_active && badge('معطل', 'quiet')}</td>
      <td>${badge(type.is_paid ? 'مدفوعة' : 'بدون أجر', type.is_paid ? 'success' : 'quiet')}</td><td>${String(type.annual_entitlement_days)} يوم</td>
      <td>${methodText(type.accrual_method)}</td><td>${type.allow_negative_balance ? 'مسموح' : 'غير مسموح'}</td>
      <td class="table-actions">
        ${actionButton({ text: 'تعديل', call: 'openEditLeaveTypeModal', args: [type.id] })}
        ${
          isBasic(type)
            ? hasMember('handleDeleteLeaveType') &&
              html`<button type="button" class="btn btn-sm btn-quiet" disabled title="نوع إجازة أساسي للنظام محمي من الحذف">${icon('lock')}حذف</button>`
            : actionButton({
                text: 'حذف',
                tone: 'danger',
                call: 'handleDeleteLeaveType',
                args: [type.id, type.name, type.code],
              })
        }</td></tr>`,
  )}</tbody></table></div>`

type Entered = Record<string, string | boolean>

const fieldsOf = (type?: LeaveType): Html => html`<div class="form-grid">
  ${type && inputField({ id: 'code', label: 'كود نوع الإجازة', type: 'code', required: true, value: type.code })}
  ${inputField({ id: 'name', label: 'اسم نوع الإجازة', required: true, value: type?.name, more: html`placeholder="اسم نوع الإجازة (مثال: إجازة حج / وضع)"` })}
  ${inputField({ id: 'annual_entitlement_days', label: 'الاستحقاق السنوي (أيام)', type: 'amount', required: true, value: type?.annual_entitlement_days ?? 15 })}
  ${selectField({ id: 'accrual_method', label: 'طريقة الاستحقاق', required: true, options: selectOptions(METHODS, { stored: type?.accrual_method ?? 'ANNUAL_UPFRONT' }) })}
  <label class="check"><input type="checkbox" name="is_paid" ${(type?.is_paid ?? 1) ? html`checked` : ''}>مدفوعة الأجر</label>
  <label class="check"><input type="checkbox" name="allow_negative_balance" ${type?.allow_negative_balance ? html`checked` : ''}>السماح بالرصيد السالب</label>
  ${
    type &&
    html`<label class="check field-wide"><input type="checkbox" name="is_active" ${Boolean(type.is_active) && html`checked`}>متاح لطلبات الإجازة الجديدة</label>`
  }
</div>`

function bodyOf(fields: Entered): Record<string, unknown> {
  const { name, code, annual_entitlement_days: days, ...rest } = fields
  return {
    ...rest,
    name: String(name).trim(),
    ...(code === undefined ? {} : { code: String(code).trim() }),
    annual_entitlement_days: numberOrZero(days),
  }
}

const validationError = (days: unknown): string =>
  numberOrZero(days) < 0 || !Number.isInteger(2 * numberOrZero(days))
    ? 'يرجى إدخال عدد أيام استحقاق سنوي صالح (صفر أو أكثر، بالأيام أو أنصافها).'
    : ''

async function addType(): Promise<void> {
  const saved = await openForm<Entered, LeaveType>({
    title: 'إضافة نوع إجازة جديد',
    icon: 'plus',
    body: fieldsOf(),
    submit: { label: 'إضافة النوع', busy: 'جاري الحفظ...' },
    onSubmit: (fields) => {
      const fault = validationError(fields.annual_entitlement_days)
      return fault ? refused(fault) : callApi<LeaveType>('POST', PATH, bodyOf(fields))
    },
    done: 'تمت إضافة نوع الإجازة بنجاح.',
  })
  if (saved) await staffChanged('leaves')
  await openLeaveTypesModal()
}

async function editType(id: string): Promise<void> {
  const password = await promptManagerPassword(
    'تأكيد تعديل سياسة نوع الإجازة',
    'يتطلب تعديل نوع وسياسة الإجازة التحقق من كلمة مرور مدير النظام المعتمدة لحماية البيانات.',
  )
  if (!password) return showToast('تم إلغاء تعديل نوع الإجازة.', 'info')
  const answer = await callApi<LeaveType>('GET', `${PATH}/${id}`)
  if (!answer.ok || !answer.data) return showToast('تعذر العثور على بيانات نوع الإجازة المحدد.', 'error')
  const type = answer.data
  const saved = await openForm<Entered, LeaveType>({
    title: `تعديل سياسة نوع الإجازة — ${type.name}`,
    icon: 'edit',
    body: fieldsOf(type),
    submit: { label: 'حفظ التعديلات', busy: 'جاري الحفظ...' },
    onSubmit: (fields, drawn) => {
      const fault = validationError(fields.annual_entitlement_days)
      const changes = changesTo(type, bodyOf(drawn), bodyOf(fields))
      return fault
        ? refused(fault)
        : callApi<LeaveType>('PUT', `${PATH}/${id}`, { ...changes, managerApproval: { password } })
    },
    done: 'تم تحديث سياسة نوع الإجازة بنجاح.',
  })
  if (saved) await staffChanged('leaves')
  await openLeaveTypesModal()
}

async function removeType(id: string, name: string, code: string): Promise<void> {
  const question = `هل أنت متأكد من رغبتك في حذف نوع الإجازة "${name}" (كود: ${code})؟`
  const password = await promptManagerPassword(
    'تأكيد حذف نوع وسياسة الإجازة',
    `${question} هذا الإجراء محمي بكلمة مرور المدير ولا يمكن التراجع عنه.`,
    'تأكيد الحذف',
    `${question} لا يمكن التراجع عن هذا الإجراء.`,
  )
  if (!password) return showToast('تم إلغاء عملية حذف نوع الإجازة.', 'info')
  const answer = await callApi('DELETE', `${PATH}/${id}`, { managerApproval: { password } })
  if (!answer.ok) return showToast(answer.message || 'فشل حذف نوع الإجازة', 'error')
  showToast(answer.message || `تم حذف نوع الإجازة (${name}) بنجاح.`, 'success')
  if (filters.leaveTypeId === id) filters.leaveTypeId = ''
  await staffChanged('leaves')
  await openLeaveTypesModal()
}

export const members = addMembers(
  withRight('hr.leave.view', { openLeaveTypesModal }),
  withRight('hr.leave.create', { openAddLeaveTypeModal: addType }),
  withRight('hr.leave.edit', { openEditLeaveTypeModal: editType }),
  withRight('hr.leave.delete', { handleDeleteLeaveType: removeType }),
)
