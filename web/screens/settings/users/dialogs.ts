/** The dialogs that add a user and edit one. */
import { USER_STATES } from '../../../../core/choices.ts'
import { isUserName } from '../../../../core/users.ts'
import type { RolesAnswer } from '../../../../src/company/roles.ts'
import type { CompanyUser } from '../../../../src/company/users.ts'
import {
  type Answer,
  accepted,
  callApi,
  codedChoices,
  type FormDialog,
  field,
  type Html,
  html,
  inputField,
  markIfUnchanged,
  openForm,
  refusedField,
  type Success,
  selectField,
  selectOptions,
} from '../../../kit/index.ts'
import { applyChanges, type GrantChanges } from '../rights.ts'
import { buildPermissionsSelectorHtml, changedGrants, followRole } from './selector.ts'

interface UserFields {
  username: string
  name: string
  email: string
  phone: string
  password: string
  roleId: string
  status: string
}

const SHORTEST_PASSWORD = 6
const USER_NAME_RULE =
  'اسم المستخدم يجب أن يتكون من 3 إلى 50 حرفاً (عربية أو إنجليزية)، أرقام، أو رموز (_ . -) بدون مسافات.'

/** Older accounts have no user name and sign in with the part of their email address before the @. */
export const signInName = ({ username, email }: CompanyUser): string =>
  username || (email ?? '').replace(/@.*/s, '')

export function openInviteDialog(roles: RolesAnswer): Promise<Success<unknown> | null> {
  return openUserDialog(roles, [], {
    title: 'إضافة / دعوة مستخدم جديد وتحديد الصلاحيات',
    icon: 'plus',
    body: html`
      ${userNameField()}
      ${inputField({ id: 'name', label: 'الاسم الكامل', required: true, more: html`placeholder="مثال: أحمد محمد علي"` })}
      ${inputField({ id: 'email', label: 'البريد الإلكتروني (اختياري أو للتواصل)', type: 'email', more: html`placeholder="ahmed@company.com"` })}
      ${passwordField('كلمة المرور الأولية', '6 أحرف على الأقل', true)}
      ${selectField({ id: 'roleId', label: 'المسمى / الدور الوظيفي (يمنح الصلاحيات)', options: selectOptions(roles.roles, { stored: null, none: '-- اختر مسمى وظيفي --' }) })}
      ${inputField({ id: 'phone', label: 'رقم الهاتف', type: 'phone', more: html`placeholder="010XXXXXXXX"` })}`,
    submit: { label: 'حفظ وإنشاء حساب المستخدم', busy: 'جاري الحفظ...' },
    send: handleCreateUser,
    done: 'تم إنشاء حساب المستخدم وتعيين الصلاحيات بنجاح.',
  })
}

export function openEditDialog(user: CompanyUser, roles: RolesAnswer): Promise<Success<unknown> | null> {
  const role = { stored: user.role_id, storedName: user.role_name ?? undefined, none: '-- بدون دور محدد --' }
  return openUserDialog(roles, user.direct_permissions, {
    title: `تعديل بيانات وصلاحيات المستخدم — ${user.name}`,
    icon: 'settings',
    body: html`
      ${userNameField(signInName(user))}
      ${inputField({ id: 'name', label: 'الاسم الكامل', required: true, value: user.name })}
      ${inputField({ id: 'email', label: 'البريد الإلكتروني', type: 'email', value: user.email })}
      ${selectField({ id: 'roleId', label: 'المسمى / الدور الوظيفي', options: selectOptions(roles.roles, role) })}
      ${selectField({ id: 'status', label: 'حالة الحساب', options: selectOptions(codedChoices(USER_STATES), { stored: user.status }) })}
      ${inputField({ id: 'phone', label: 'رقم الهاتف', type: 'phone', value: user.phone })}
      ${passwordField('تعديل كلمة المرور (اتركها فارغة للإبقاء على الحالية دون تغيير)', 'كلمة مرور جديدة (6 أحرف على الأقل)')}`,
    submit: { label: 'حفظ وتحديث الصلاحيات', busy: 'جاري الحفظ...' },
    send: (fields, changes) => handleUpdateUser(user, fields, changes),
    done: 'تم تحديث المستخدم وتعيين الصلاحيات بنجاح.',
  })
}

interface UserDialog extends Omit<FormDialog<UserFields, unknown>, 'onSubmit'> {
  send(fields: UserFields, changes: GrantChanges): Answer<unknown> | Promise<Answer<unknown>>
}

function openUserDialog(
  { roles, allPermissions }: RolesAnswer,
  direct: readonly string[],
  { body, send, ...dialog }: UserDialog,
): Promise<Success<unknown> | null> {
  let form: HTMLFormElement
  return openForm<UserFields, unknown>({
    ...dialog,
    size: 'modal-lg',
    body: html`<div class="form-grid">${body}</div>${buildPermissionsSelectorHtml(allPermissions, direct)}`,
    onOpen(opened) {
      form = opened
      const chosen = form.querySelector('#roleId') as HTMLSelectElement
      const follow = () =>
        followRole(
          form,
          roles.find(({ id }) => id === chosen.value),
        )
      chosen.addEventListener('change', follow)
      follow()
    },
    onSubmit: (fields) => send(fields, changedGrants(form, direct)),
  })
}

function userNameField(value?: string): Html {
  return inputField({
    id: 'username',
    label: 'اسم المستخدم لتسجيل الدخول',
    required: true,
    value,
    hint: 'اسم تسجيل الدخول المعتمد (أحرف عربية أو إنجليزية، أرقام، رموز _ . - بدون مسافات).',
    more: html`dir="auto" autocomplete="off" placeholder="مثال: أحمد_محاسب أو accountant01"`,
  })
}

function passwordField(label: string, hint: string, required = false): Html {
  return field(
    { id: 'password', label, required, wide: !required },
    html`<input type="password" class="input" id="password" name="password" autocomplete="new-password"
      placeholder="${hint}" ${required && html`required`}>`,
  )
}

function handleCreateUser(fields: UserFields, { given }: GrantChanges) {
  const { username, name, email, phone, password, roleId } = fields
  if (!username.trim()) return refusedField('username', 'اسم المستخدم لتسجيل الدخول مطلوب.')
  if (!isUserName(username.trim())) return refusedField('username', USER_NAME_RULE)
  if (password.length < SHORTEST_PASSWORD)
    return refusedField('password', 'كلمة المرور يجب أن لا تقل عن 6 أحرف.')
  return callApi('POST', 'tenant/users', {
    username: username.trim(),
    name: name.trim(),
    email: email.trim(),
    password,
    roleId: roleId || undefined,
    phone: phone.trim(),
    permissions: [...given],
  })
}

/**
 * Sends only changed fields, with the values that they had when the dialog was opened, because a colleague may have
 * changed others.
 */
async function handleUpdateUser(user: CompanyUser, fields: UserFields, changes: GrantChanges) {
  const changed = (value: string, stored: string | null) => (value === (stored ?? '') ? undefined : value)
  const username = changed(fields.username.trim(), signInName(user)) || undefined
  if (username && !isUserName(username)) return refusedField('username', USER_NAME_RULE)
  const permissions = await latestGrants(user, changes)
  if (permissions && !permissions.ok) return permissions
  const roleId = changed(fields.roleId, user.role_id)
  const own = {
    username,
    email: changed(fields.email.trim(), user.email) || undefined,
    name: changed(fields.name.trim(), user.name),
    status: changed(fields.status, user.status),
    phone: changed(fields.phone.trim(), user.phone),
  }
  const asRead = Object.entries(user).filter(([name]) => ({ ...own, role_id: roleId })[name] !== undefined)
  const sent = { ...own, roleId, password: fields.password || undefined, permissions: permissions?.data }
  return callApi('PUT', `tenant/users/${user.id}`, {
    ...markIfUnchanged(sent),
    asRead: Object.fromEntries(asRead),
  })
}

/** The user's own permissions with these changes applied to the stored ones, or undefined if nothing has changed. */
async function latestGrants(
  { id }: CompanyUser,
  changes: GrantChanges,
): Promise<Answer<string[]> | undefined> {
  if (changes.given.size + changes.taken.size === 0) return undefined
  const users = await callApi<CompanyUser[]>('GET', 'tenant/users')
  if (!users.ok) return users
  const stored = users.data.find((one) => one.id === id)?.direct_permissions ?? []
  return accepted(applyChanges(changes, stored))
}
