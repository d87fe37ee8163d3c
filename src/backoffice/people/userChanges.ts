import { nowUtc } from '../../../core/dates.ts'
import { normalizeLogin, optionalText, textOf } from '../../../core/text.ts'
import { hasData } from '../../access/companies.ts'
import { startBooks } from '../../access/companyCopies.ts'
import { hashPassword, passwordColumns } from '../../access/passwords.ts'
import { endSessions } from '../../access/sessions.ts'
import type { Company } from '../../access/types.ts'
import { newRowId } from '../../db/codes.ts'
import { centralDb, type Db, db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { addInitialData } from '../../setup/company.ts'
import { auditAdministratorAction } from '../frame.ts'
import {
  assertMaySuspend,
  assertPasswordsMatch,
  changeAccount,
  isBlockedStatus,
  isTaken,
  MIN_PASSWORD_LENGTH,
} from './accounts.ts'
import { getUserDetails, type PlatformUserDetails } from './directory.ts'
import { findRole, setRole } from './userRoles.ts'

/**
 * The statuses that `updateUserStatus` accepts, each with its action in the audit log. Creating and editing a
 * user store any status, but only ACTIVE accounts can be used.
 */
const AUDIT_ACTIONS = {
  ACTIVE: 'USER_ACTIVE',
  DISABLED: 'USER_DISABLED',
  SUSPENDED: 'USER_SUSPENDED',
  INVITED: 'USER_SUSPENDED',
}

type Status = keyof typeof AUDIT_ACTIONS

const isStatus = (value: unknown): value is Status =>
  typeof value === 'string' && Object.hasOwn(AUDIT_ACTIONS, value)

export function updateUserStatus(ctx: Ctx, user: PlatformUserDetails) {
  const { status } = ctx.body
  if (!isStatus(status)) throw new Refusal('حالة المستخدم غير صالحة.')
  assertMaySuspend(ctx, user, status)

  changeAccount((file) => updateRow('users', user.id, withShutOutFlag({ status }), file))
  if (isBlockedStatus(status)) endSessions({ userId: user.id })
  record(ctx, user, {
    action: AUDIT_ACTIONS[status],
    module: 'USERS',
    oldValues: { status: user.status },
    newValues: {
      status,
      target_user_name: user.name,
      target_user_email: user.email,
      target_username: user.username,
      sessions_invalidated: isBlockedStatus(status),
    },
  })
  return { success: true, status }
}

/**
 * Also sets `is_shut_out`, by which the platform can lift its own suspension while the company's file is
 * closed.
 */
const withShutOutFlag = <Changes extends { status?: string }>(changes: Changes) =>
  changes.status ? { ...changes, is_shut_out: Number(isBlockedStatus(changes.status)) } : changes

function assertLongEnough(password: unknown, message: string): asserts password is string {
  if (typeof password !== 'string' || password.length < MIN_PASSWORD_LENGTH) throw new Refusal(message)
}

/** Runs before the user is looked up, so that an unusable password is refused first. */
export function assertNewPassword(ctx: Ctx): void {
  assertPasswordsMatch(ctx, 'يرجى إدخال كلمة المرور الجديدة.')
  assertLongEnough(ctx.body.newPassword, 'يجب ألا تقل كلمة المرور الجديدة عن 8 أحرف.')
}

export function resetUserPassword(ctx: Ctx, user: PlatformUserDetails) {
  const changes = passwordColumns(ctx.body.newPassword as string)
  changeAccount((file) => updateRow('users', user.id, changes, file))
  endSessions({ userId: user.id })
  record(ctx, user, {
    action: 'ADMIN_PASSWORD_RESET',
    newValues: {
      target_user_id: user.id,
      target_user_email: user.email,
      target_user_name: user.name,
      company_id: user.company_id,
      reset_by_admin: ctx.user.name,
      reset_at: nowUtc(),
    },
  })
  return { success: true, userId: user.id, message: 'تمت إعادة تعيين كلمة المرور بنجاح للمستخدم.' }
}

/**
 * Creates a user of a company or, without one, of the platform itself. The user is never an administrator.
 */
export function createUser(ctx: Ctx): PlatformUserDetails {
  const { body } = ctx
  const name = textOf(body.name)
  const email = normalizeLogin(body.email)
  if (!name) throw new Refusal('اسم المستخدم مطلوب.')
  if (!email) throw new Refusal('البريد الإلكتروني مطلوب.')
  assertLongEnough(body.password, 'يجب ألا تقل كلمة المرور عن 8 أحرف.')
  const username = textOf(body.username) || (email.split('@')[0] as string) || email
  const company_id = textOf(body.company_id) || null
  if (body.company_id && !isKnownCompany(centralDb, company_id))
    throw new Refusal('الشركة المحددة غير موجودة.')
  if (isTaken('email', email)) throw new Refusal('البريد الإلكتروني مسجل بالفعل لمستخدم آخر.')
  if (isTaken('username', username)) throw new Refusal('اسم المستخدم مسجل بالفعل، يرجى اختيار اسم آخر.')

  const id = newRowId('usr_', 'users')
  const user = {
    id,
    company_id,
    name,
    username,
    email,
    phone: textOf(body.phone) || null,
    password_hash: hashPassword(body.password),
    status: textOf(body.status) || 'ACTIVE',
    is_super_admin: 0,
  }
  const role = findRole(company_id, body.role_id)
  if (company_id && !hasData(company_id)) setUpCompany(company_id)
  changeAccount((file) => {
    // The company file gets only users of companies that it contains. Users without a company are in the
    // platform file.
    if (file !== centralDb && !isKnownCompany(file, company_id)) return
    insertRow('users', user, file)
    setRole(file, id, role)
  })
  record(ctx, user, {
    action: 'USER_CREATED',
    newValues: {
      user_id: id,
      name,
      email,
      username,
      company_id,
      role_id: body.role_id || undefined,
      status: user.status,
    },
  })
  return getUserDetails(id)
}

/** A company that was entered in the back office gets its books and base data with its first user. */
function setUpCompany(companyId: string): void {
  startBooks(companyId)
  const company = db.get<Company>('SELECT * FROM companies WHERE id = ?', companyId)
  if (company) addInitialData(company)
}

const isKnownCompany = (file: Db, id: string | null): boolean =>
  file.get('SELECT 1 FROM companies WHERE id = ?', id) !== undefined

/**
 * Changes only the fields that are sent. The platform file has copies of the others, which the company may
 * have changed in its own file since.
 */
export function updateUser(ctx: Ctx, user: PlatformUserDetails): PlatformUserDetails {
  const { id, name, username, email, phone, status } = user
  const { role_id } = ctx.body
  const changes = readChanges(ctx)
  if (changes.name === null) throw new Refusal('اسم المستخدم مطلوب.')
  if (changes.email && changes.email !== email && isTaken('email', changes.email, id))
    throw new Refusal('البريد الإلكتروني المدخل مسجل لمستخدم آخر.')
  if (changes.username && changes.username !== username && isTaken('username', changes.username, id))
    throw new Refusal('اسم المستخدم المدخل مسجل لمستخدم آخر.')
  const newStatus = changes.status ?? status
  assertMaySuspend(ctx, user, newStatus)
  const role = findRole(user.company_id, role_id)
  if (role_id && !role) throw new Refusal('الدور المحدد غير موجود ضمن أدوار منشأة المستخدم.')

  changeAccount((file) => {
    updateRow('users', id, withShutOutFlag(changes), file)
    if (role_id !== undefined) setRole(file, id, role)
  })
  if (isBlockedStatus(newStatus)) endSessions({ userId: id })
  const changed = getUserDetails(id)
  record(ctx, user, {
    action: 'USER_UPDATED',
    oldValues: { name, username, email, phone, status },
    newValues: {
      name: changed.name,
      username: changed.username,
      email: changed.email,
      phone: changed.phone,
      status: changed.status,
      role_id,
    },
  })
  return changed
}

/** Undefined leaves a field as it is, null clears it. */
function readChanges({ body }: Ctx) {
  const email = optionalText(body.email ?? undefined)
  return {
    name: optionalText(body.name),
    username: optionalText(body.username ?? undefined),
    email: email && normalizeLogin(email),
    phone: optionalText(body.phone),
    status: textOf(body.status) || undefined,
  }
}

function record(
  ctx: Ctx,
  user: { id: string; company_id: string | null },
  act: { action: string; module?: string; oldValues?: object; newValues: object },
): void {
  auditAdministratorAction(ctx, { companyId: user.company_id, entityType: 'User', entityId: user.id, ...act })
}
