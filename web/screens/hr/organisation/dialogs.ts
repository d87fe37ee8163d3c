/** Dialogs that add, edit, activate, deactivate and delete departments and positions. */
import type { Master } from '../../../../src/hr/organisation/lists.ts'
import { promptManagerPassword } from '../../../frame/index.ts'
import {
  approvalField,
  callApi,
  changesTo,
  type Html,
  html,
  inputField,
  loadRows,
  notice,
  openForm,
  recordChoices,
  refused,
  selectField,
  selectOptions,
  showToast,
  textareaField,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { runProtected, staffChanged } from '../changes.ts'
import { DEPARTMENT, type MasterKind, POSITION } from './kinds.ts'

interface Fields {
  code: string
  name: string
  manager_name?: string
  department_id?: string
  description: string
  is_active: boolean
  managerPassword?: string
}

type Entered = Fields & Record<string, string | boolean>

/** The department of an existing position stays selectable, even if the response does not contain it. */
async function departmentField(stored?: Master): Promise<Html> {
  const rows = await loadRows<Master>('departments')
  return selectField({
    id: 'department_id',
    label: 'القسم الإداري المرتبط',
    options: selectOptions(recordChoices(rows.filter(({ is_active }) => stored || is_active)), {
      stored: stored?.department_id,
      storedName: stored?.department_name ?? undefined,
      none: '-- بدون قسم محدد (عام) --',
    }),
  })
}

async function fieldsOf({ texts, name, firstCode, table }: MasterKind, code: string, stored?: Master) {
  const own =
    table === 'positions'
      ? await departmentField(stored)
      : inputField({
          id: 'manager_name',
          label: 'المدير المسؤول عن القسم (اختياري)',
          value: stored?.manager_name,
          more: html`placeholder="أدخل اسم المدير المسؤول عن القسم..."`,
        })
  return html`${inputField({
    id: 'code',
    label: texts.code,
    type: 'code',
    required: true,
    value: code,
    hint: stored ? texts.codeHint : 'تم توليد الكود تلقائياً ويمكنك تعديله يدوياً قبل الحفظ.',
    more: html`placeholder="${firstCode}"`,
  })}
    ${inputField({ id: 'name', label: texts.name, required: true, value: stored?.[name], more: html`placeholder="${texts.nameHint}" ${!stored && html`autofocus`}` })}
    ${own}
    ${textareaField({ id: 'description', label: texts.description, value: stored?.description, more: html`placeholder="${texts.descriptionHint}"` })}
    <label class="check"><input type="checkbox" name="is_active" ${(stored?.is_active ?? 1) !== 0 && html`checked`}>${texts.active}</label>`
}

/** The form's values with the field names of the server. */
const detailsOf = ({ name, table }: MasterKind, fields: Fields) => ({
  code: fields.code.trim(),
  [name]: fields.name.trim(),
  ...(table === 'positions'
    ? { department_id: fields.department_id || null }
    : { manager_name: fields.manager_name?.trim() || null }),
  description: fields.description.trim(),
  is_active: fields.is_active ? 1 : 0,
})

const validationError = ({ texts }: MasterKind, { code, name }: Fields): string =>
  (!code.trim() && texts.codeless) || (!name.trim() && texts.nameless) || ''

async function add(kind: MasterKind): Promise<Master | undefined> {
  const { table, texts, name, firstCode } = kind
  const next = await callApi<string>('GET', `tenant/${table}/next-code`)
  const body = await fieldsOf(kind, (next.ok && next.data) || firstCode)
  const saved = await openForm<Entered, Master>({
    title: texts.add,
    icon: 'plus',
    body,
    submit: { label: texts.save, busy: 'جاري الحفظ...' },
    onSubmit: (fields) => {
      const fault = validationError(kind, fields)
      return fault ? refused(fault) : callApi<Master>('POST', `tenant/${table}`, detailsOf(kind, fields))
    },
  })
  if (!saved) return undefined
  showToast(`${texts.saved} (${saved.data[name]}) بنجاح.`, 'success')
  await staffChanged(table)
  return saved.data
}

async function edit(kind: MasterKind, id: string): Promise<void> {
  const { table, texts, name } = kind
  const password = await promptManagerPassword(texts.consent, texts.consentMessage)
  if (!password) return showToast(texts.cancelled, 'info')
  const answer = await callApi<Master>('GET', `tenant/${table}/${id}`)
  if (!answer.ok || !answer.data) return showToast((!answer.ok && answer.message) || texts.missing, 'error')
  const stored = answer.data
  const body = await fieldsOf(kind, stored.code, stored)
  const saved = await openForm<Entered, Master>({
    title: `${texts.edit} — ${stored[name]}`,
    icon: 'edit',
    body,
    submit: { label: 'حفظ التعديلات', busy: 'جاري الحفظ...' },
    onSubmit: (fields, drawn) => {
      const fault = validationError(kind, fields)
      if (fault) return refused(fault)
      const changes = changesTo(stored, detailsOf(kind, drawn), detailsOf(kind, fields))
      return callApi<Master>('PUT', `tenant/${table}/${id}`, { ...changes, managerApproval: { password } })
    },
    done: texts.updated,
  })
  if (saved) await staffChanged(table)
}

function toggle(kind: MasterKind, id: string, isActive: number): Promise<void> {
  const { table, texts } = kind
  const target = isActive === 1 ? 0 : 1
  const act = target ? 'تفعيل' : 'تعطيل'
  return runProtected({
    key: id,
    title: `تأكيد ${act} ${texts.one}`,
    method: 'PUT',
    path: `tenant/${table}/${id}`,
    body: { is_active: target },
    tab: table,
    done: () => `تم ${act} ${texts.one} بنجاح.`,
    failed: texts.toggleFailed,
  })
}

async function remove(kind: MasterKind, id: string, name: string): Promise<void> {
  const { table, texts } = kind
  const deleted = await openForm<{ managerPassword: string }, unknown>({
    title: `${texts.remove} (${name})`,
    icon: 'delete',
    body: html`${notice('danger', 'warning', html`<b>تحذير أمني:</b> ${texts.warning}`)}
      ${approvalField({ label: texts.removePassword, more: html`placeholder="أدخل كلمة مرور مدير النظام..."` })}`,
    submit: { label: 'تأكيد الحذف نهائياً', busy: 'جاري الحذف...', danger: true },
    onSubmit: ({ managerPassword: password }) =>
      callApi('DELETE', `tenant/${table}/${id}`, { managerApproval: { password } }),
  })
  if (!deleted) return
  showToast(deleted.message || texts.removed, 'success')
  await staffChanged(table)
}

export const members = addMembers(
  withRight('hr.department.create', { openAddDepartmentModal: () => add(DEPARTMENT) }),
  withRight('hr.department.edit', {
    openEditDepartmentModal: (id: string) => edit(DEPARTMENT, id),
    toggleDepartmentStatus: (id: string, isActive: number) => toggle(DEPARTMENT, id, isActive),
  }),
  withRight('hr.department.delete', {
    deleteDepartment: (id: string, name: string) => remove(DEPARTMENT, id, name),
  }),
  withRight('hr.position.create', { openAddPositionModal: () => add(POSITION) }),
  withRight('hr.position.edit', {
    openEditPositionModal: (id: string) => edit(POSITION, id),
    togglePositionStatus: (id: string, isActive: number) => toggle(POSITION, id, isActive),
  }),
  withRight('hr.position.delete', {
    deletePosition: (id: string, name: string) => remove(POSITION, id, name),
  }),
)
