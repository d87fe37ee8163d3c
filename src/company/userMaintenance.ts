import { normalizeLogin, textOf } from '../../core/text.ts'
import { isUserName } from '../../core/users.ts'
import { effectiveStatus } from '../access/accounts.ts'
import { healTenantToCentral } from '../access/companyCopies.ts'
import { generateId, hashPassword, passwordColumns, sha256 } from '../access/passwords.ts'
import { ACCOUNT_DISABLED, endSessions } from '../access/sessions.ts'
import { auditChange } from '../audit/changes.ts'
import { auditBy } from '../audit/recorder.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { requireOwned } from '../db/owned.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { closeInvalidStreams } from '../http/events.ts'
import { Refusal } from '../http/refusal.ts'
import { deleteObsoleteCopies, grantedKeys, readKeys, replaceGrants, roleKeys } from './grants.ts'
import { type CompanyRole, findRole } from './roles.ts'

/** A user as sent by a form. Missing fields are not changed. */
export type UserData = Partial<
  Record<'name' | 'username' | 'email' | 'phone' | 'status' | 'password' | 'roleId' | 'permissions', unknown>
>

interface StoredUser {
  id: string
  name: string
  username: string | null
  email: string | null
  status: string
  is_super_admin: number
}

const MIN_PASSWORD_LENGTH = 6

/** The messages for a user name or mail address that another user of the company already has. */
const TAKEN = {
  username: {
    creating: 'اسم المستخدم مسجل مسبقاً في هذه الشركة. يرجى اختيار اسم مستخدم آخر.',
    changing: 'اسم المستخدم مسجل مسبقاً لمستخدم آخر.',
  },
  email: {
    creating: 'البريد الإلكتروني مسجل مسبقاً لمستخدم آخر في هذه الشركة.',
    changing: 'البريد الإلكتروني مسجل مسبقاً لمستخدم آخر.',
  },
}

type SignInName = keyof typeof TAKEN

export function createCompanyUser(ctx: Ctx, data: UserData) {
  const { companyId } = ctx
  const name = textOf(data.name)
  if (!name) throw new Refusal('الاسم الكامل مطلوب.')
  const { password } = data
  if (!isPassword(password)) throw new Refusal('كلمة المرور مطلوبة ويجب أن لا تقل عن 6 أحرف.')
  const given = normalizeLogin(data.email)
  const username = normalizeLogin(data.username) || given.replace(/@.*/s, '')
  if (username.length < 3) throw new Refusal('اسم المستخدم مطلوب ويجب أن يتكون من 3 أحرف على الأقل.')
  assertFree(companyId, 'username', username)
  if (given) assertFree(companyId, 'email', given)
  const email = given || localEmail(companyId, username)
  const role = findRole(companyId, data.roleId)
  const permissions = readKeys(data.permissions ?? [])

  const id = newRowId('usr_', 'users')
  const password_hash = hashPassword(password)
  db.transaction(() => {
    const phone = textOf(data.phone)
    const account = { id, company_id: companyId, name, username, email, phone, password_hash }
    insertRow('users', { ...account, is_super_admin: 0 })
    assignRole(id, role)
    grantDirectly(companyId, id, permissions)
  })
  healTenantToCentral(companyId)
  const roleName = role?.name ?? 'Standard'
  const permissionsCount = permissions.length
  record(ctx, 'CREATE_USER', id, { newValues: { name, username, email, role: roleName, permissionsCount } })
  return { id, name, username, email, roleName, permissions, permissionsCount }
}

export function updateCompanyUser(ctx: Ctx, id: string, data: UserData) {
  const { companyId } = ctx
  const stored = requireOwned<StoredUser>('users', companyId, id, 'المستخدم غير موجود.')
  if (stored.is_super_admin && !ctx.user.is_super_admin)
    throw new Refusal('حساب مشرف المنصة لا يُعدَّل من داخل المنشأة.')
  const changes = {
    name: data.name === undefined ? undefined : textOf(data.name),
    phone: data.phone === undefined ? undefined : textOf(data.phone),
    status: textOf(data.status) || undefined,
    username: changedName(companyId, stored, 'username', data),
    email: changedName(companyId, stored, 'email', data),
    ...changedPassword(data.password),
  }
  // A user whom the platform has blocked cannot be activated here. Refusing his sign-in would not be enough,
  // because an active administrator can also set up the server and approve operations.
  if (changes.status === 'ACTIVE' && effectiveStatus({ id, status: 'ACTIVE' }) !== 'ACTIVE')
    throw new Refusal(ACCOUNT_DISABLED)
  const permissions = data.permissions === undefined ? undefined : readKeys(data.permissions)
  const role = findRole(companyId, data.roleId)
  const losesRole = data.roleId !== undefined && role?.code !== 'COMPANY_ADMIN'
  if (losesRole || (changes.status && changes.status !== 'ACTIVE')) assertOtherAdminExists(companyId, id)

  const change = () => {
    updateRow('users', id, changes)
    if (data.roleId !== undefined) assignRole(id, role)
    if (permissions) grantDirectly(companyId, id, permissions)
    else deleteObsoleteCopies({ sql: '?', params: [id] })
    // Other sessions may have been opened with the old password.
    if (changes.password_hash) endSessions({ userId: id, except: ctx.token })
  }
  db.transaction(() => {
    if (changes.password_hash)
      record(ctx, 'RESET_USER_PASSWORD', id, { newValues: { name: changes.name ?? stored.name } })
    if (changes.password_hash && Object.keys(data).every((field) => field === 'password')) change()
    else auditChange(ctx, { ...actOn('UPDATE_USER', id), readRelated: () => rightsOf(id) }, change)
  })
  if (changes.status) closeInvalidStreams()
  healTenantToCentral(companyId)
  return { success: true, id, permissions: grantedKeys({ user_id: id }) }
}

/** Refuses to remove the last active administrator, because the company could never appoint another one. */
function assertOtherAdminExists(companyId: string, id: string): void {
  const leading = db.all<{ id: string }>(
    `SELECT id FROM users WHERE company_id = ? AND status = 'ACTIVE' AND id IN (
       SELECT held.user_id FROM user_roles held JOIN roles ON roles.id = held.role_id
       WHERE roles.code = 'COMPANY_ADMIN')`,
    companyId,
  )
  if (leading.length === 1 && leading[0]?.id === id)
    throw new Refusal('هذا المستخدم هو مدير الشركة الوحيد. يرجى تعيين مدير آخر قبل إيقافه أو تغيير دوره.')
}

/** The new user name or mail address; undefined if it was not sent or has not changed. */
function changedName(companyId: string, stored: StoredUser, column: SignInName, data: UserData) {
  const value = normalizeLogin(data[column])
  if (!value || value === stored[column]) return undefined
  assertFree(companyId, column, value, stored.id)
  return value
}

function assertFree(companyId: string, column: SignInName, value: string, changedId?: string): void {
  if (column === 'username' && !isUserName(value))
    throw new Refusal(
      'اسم المستخدم يجب أن يتكون من 3 إلى 50 حرفاً (عربية أو إنجليزية)، أرقام، أو رموز (_ . -) بدون مسافات.',
    )
  // Without "@", the address could be the same as another user's name, and would take precedence at the
  // sign-in.
  if (column === 'email' && !value.includes('@')) throw new Refusal('صيغة البريد الإلكتروني غير صحيحة.')
  if (isTaken(companyId, column, value, changedId))
    throw new Refusal(TAKEN[column][changedId ? 'changing' : 'creating'])
}

/** Whether another user of the company has this user name or mail address. */
export function isTaken(companyId: string, column: SignInName, value: string, exceptId = ''): boolean {
  const otherUsersSql = `SELECT 1 FROM users WHERE company_id = ? AND ${column} = ? COLLATE NOCASE AND id <> ?`
  return db.get(otherUsersSql, companyId, value, exceptId) !== undefined
}

/**
 * Creates an address for a user without one. No mail arrives there, but every account needs its own address.
 */
function localEmail(companyId: string, username: string): string {
  const company = db.get<{ slug: string | null }>('SELECT slug FROM companies WHERE id = ?', companyId)
  const domain = `${company?.slug || 'company'}.local`
  const name = /^[\w.-]+$/.test(username) ? username : `user_${sha256(username).slice(0, 12)}`
  let email = `${name}@${domain}`
  for (let number = 1; isTaken(companyId, 'email', email); number++) email = `${name}_${number}@${domain}`
  return email
}

const isPassword = (value: unknown): value is string =>
  typeof value === 'string' && value.length >= MIN_PASSWORD_LENGTH

function changedPassword(sent: unknown): Partial<ReturnType<typeof passwordColumns>> {
  const password = typeof sent === 'string' && !sent.trim() ? undefined : sent
  if (password === undefined || password === null) return {}
  if (!isPassword(password)) throw new Refusal('كلمة المرور الجديدة يجب أن لا تقل عن 6 أحرف.')
  return passwordColumns(password)
}

function assignRole(userId: string, role: CompanyRole | undefined): void {
  db.run('DELETE FROM user_roles WHERE user_id = ?', userId)
  if (role) insertRow('user_roles', { id: generateId(), user_id: userId, role_id: role.id })
}

/**
 * Grants only permissions that the user's roles do not give him, so that he loses the others together with
 * his role.
 */
function grantDirectly(company_id: string, user_id: string, keys: readonly string[]): void {
  const given = roleKeys(user_id)
  const additionalKeys = keys.filter((key) => !given.has(key))
  replaceGrants({ user_id, company_id }, additionalKeys)
}

const actOn = (action: string, entityId: string) => ({
  action,
  module: 'USERS',
  entityType: 'User',
  entityId,
})

/** The roles and direct permissions of a user, as recorded in the audit log. */
const rightsOf = (userId: string) => ({
  role: db
    .all<{ name: string }>(
      'SELECT name FROM roles WHERE id IN (SELECT role_id FROM user_roles WHERE user_id = ?)',
      userId,
    )
    .map(({ name }) => name),
  permissions: grantedKeys({ user_id: userId }),
})

function record(ctx: Ctx, action: string, entityId: string, values: { newValues: object }): void {
  auditBy(ctx, { ...actOn(action, entityId), ...values })
}
