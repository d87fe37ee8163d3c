import { isPrimary } from '../../../core/administrators.ts'
import { temporaryPasswordFault } from '../../../core/commands/commands.ts'
import { normalizeLogin, textOf } from '../../../core/text.ts'
import { generateId, hashPassword, passwordColumns } from '../../access/passwords.ts'
import { endSessions } from '../../access/sessions.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { auditAdministratorAction } from '../frame.ts'
import { changeAccount, isTaken, MIN_PASSWORD_LENGTH, PRIMARY_CANNOT_BE_SUSPENDED } from './accounts.ts'
import {
  type AdministratorDetails,
  type AdministratorRow,
  findAdministrator,
  getAdminDetails,
} from './administrators.ts'
import { readGrant, writeGrant } from './grants.ts'

/* The routes admit only the primary administrator to these functions. */

export function createAdmin(ctx: Ctx): AdministratorDetails {
  const { body } = ctx
  const name = textOf(body.name)
  const email = normalizeLogin(body.email)
  const username = normalizeLogin(body.username)
  if (!name) throw new Refusal('الاسم الكامل للمسؤول مطلوب.')
  if (!email) throw new Refusal('البريد الإلكتروني للمسؤول مطلوب.')
  if (!username) throw new Refusal('اسم المستخدم للمسؤول مطلوب.')
  const password = readPassword(body.password)
  if (isTaken('email', email)) throw new Refusal('البريد الإلكتروني مسجل بالفعل لمستخدم آخر.')
  if (isTaken('username', username)) throw new Refusal('اسم المستخدم محجوز بالفعل لمستخدم آخر.')
  const grant = readGrant(ctx)

  const id = `adm_${generateId()}`
  const status = body.status === 'SUSPENDED' ? 'SUSPENDED' : 'ACTIVE'
  const account = {
    id,
    name,
    username,
    email,
    phone: textOf(body.phone) || null,
    password_hash: hashPassword(password),
    status,
    is_super_admin: 1,
  }
  changeAccount((file) => {
    insertRow('users', account, file)
    writeGrant(file, id, grant, ctx.user.id)
  })
  record(ctx, id, 'SUPER_ADMIN_CREATE_ADMIN', {
    newValues: {
      name,
      email,
      username,
      scope: grant.scope,
      assignedCompaniesCount: grant.companies.length,
      permissionsGrantedCount: grant.keys.length,
      status,
    },
  })
  return getAdminDetails(id)
}

function readPassword(sent: unknown): string {
  const password = textOf(sent)
  if (password.length < MIN_PASSWORD_LENGTH)
    throw new Refusal('كلمة المرور يجب أن تتكون من 8 خانات على الأقل.')
  return password
}

/**
 * An empty field leaves the stored value as it is. Only the phone number can be cleared. Any status is
 * stored, but only ACTIVE accounts can be used.
 */
export function updateAdmin(ctx: Ctx): AdministratorDetails {
  const { body } = ctx
  const admin = requireAdministrator(ctx)
  assertOwnIfPrimary(ctx, admin, 'لا يمكن تعديل بيانات حساب المسؤول العام الرئيسي بواسطة حساب آخر.')
  const email = normalizeLogin(body.email) || admin.email
  if (email && email !== normalizeLogin(admin.email) && isTaken('email', email, admin.id))
    throw new Refusal('البريد الإلكتروني مستخدم بالفعل بحساب آخر.')
  const password = textOf(body.password) && readPassword(body.password)
  const status = textOf(body.status) || admin.status
  if (isPrimary(admin) && status !== 'ACTIVE') throw new Refusal(PRIMARY_CANNOT_BE_SUSPENDED)

  const changes = {
    name: textOf(body.name) || admin.name,
    email,
    phone: typeof body.phone === 'string' ? textOf(body.phone) || null : undefined,
    status,
    password_hash: password ? hashPassword(password) : undefined,
  }
  changeAccount((file) => updateRow('users', admin.id, changes, file))
  if (status === 'SUSPENDED') endSessions({ userId: admin.id })
  record(ctx, admin.id, 'SUPER_ADMIN_UPDATE_ADMIN', {
    oldValues: { name: admin.name, email: admin.email, phone: admin.phone, status: admin.status },
    newValues: { name: changes.name, email, status, passwordChanged: Boolean(password) },
  })
  return getAdminDetails(admin.id)
}

/**
 * Replaces all keys and assigned companies. The new rights apply from the administrator's next request on.
 */
export function updateAdminPermissions(ctx: Ctx): AdministratorDetails {
  const admin = requireAdministrator(ctx)
  if (isPrimary(admin)) throw new Refusal('لا يمكن تقييد أو تغيير صلاحيات المسؤول العام الرئيسي للمنصة.')
  const grant = readGrant(ctx)

  changeAccount((file) => writeGrant(file, admin.id, grant, ctx.user.id))
  record(ctx, admin.id, 'SUPER_ADMIN_PERMISSIONS_UPDATE', {
    newValues: {
      scope: grant.scope,
      permissionsCount: grant.keys.length,
      permissionsGranted: grant.keys,
      assignedCompaniesCount: grant.companies.length,
    },
  })
  return getAdminDetails(admin.id)
}

const STATUSES = {
  ACTIVE: { action: 'SUPER_ADMIN_REACTIVATE_ADMIN', message: 'تم إعادة تفعيل حساب المسؤول بنجاح.' },
  SUSPENDED: { action: 'SUPER_ADMIN_SUSPEND_ADMIN', message: 'تم إيقاف حساب المسؤول بنجاح.' },
}

export function setAdminStatus(ctx: Ctx) {
  const { status } = ctx.body
  if (status !== 'ACTIVE' && status !== 'SUSPENDED')
    throw new Refusal('حالة غير صالحة. يجب أن تكون نشط أو موقوف.')
  const admin = requireAdministrator(ctx)
  if (isPrimary(admin)) throw new Refusal(PRIMARY_CANNOT_BE_SUSPENDED)

  changeAccount((file) => updateRow('users', admin.id, { status }, file))
  if (status === 'SUSPENDED') endSessions({ userId: admin.id })
  const { action, message } = STATUSES[status]
  record(ctx, admin.id, action, { oldValues: { status: admin.status }, newValues: { status } })
  return { success: true, message }
}

export function deleteAdmin(ctx: Ctx) {
  const admin = requireAdministrator(ctx)
  if (isPrimary(admin)) throw new Refusal('لا يمكن حذف حساب المسؤول العام الرئيسي للمنصة.')

  endSessions({ userId: admin.id })
  // Foreign keys delete his permissions and assigned companies as well.
  changeAccount((file) => file.run('DELETE FROM users WHERE id = ?', admin.id))
  const { name, email, username } = admin
  record(ctx, admin.id, 'SUPER_ADMIN_DELETE_ADMIN', { oldValues: { name, email, username } })
  return { success: true, message: 'تم إلغاء صلاحيات وحذف حساب المسؤول بنجاح.' }
}

export function changeAdminPassword(ctx: Ctx) {
  const admin = requireAdministrator(ctx)
  assertOwnIfPrimary(
    ctx,
    admin,
    'لا يمكن تغيير كلمة مرور المسؤول العام الرئيسي إلا بواسطة المسؤول العام نفسه.',
  )
  const changes = passwordColumns(readNewPassword(ctx))
  changeAccount((file) => updateRow('users', admin.id, changes, file))
  endSessions({ userId: admin.id })
  record(ctx, admin.id, 'SUPER_ADMIN_PASSWORD_CHANGE', {
    module: 'SECURITY',
    newValues: {
      targetAdminUsername: admin.username,
      targetAdminEmail: admin.email,
      sessionsInvalidated: true,
    },
  })
  return {
    success: true,
    sessionsInvalidated: true,
    message: `تم تغيير كلمة مرور المسؤول (${admin.name || admin.username}) بنجاح وإنهاء كافة جلساته النشطة.`,
  }
}

function readNewPassword({ body }: Ctx): string {
  const password = textOf(body.newPassword)
  const fault = temporaryPasswordFault(password)
  if (fault === 'SHORT') throw new Refusal('كلمة المرور الجديدة يجب أن تتكون من 8 خانات على الأقل.')
  if (password !== textOf(body.confirmPassword))
    throw new Refusal('كلمة المرور وتأكيد كلمة المرور غير متطابقين.')
  if (fault) throw new Refusal('كلمة المرور يجب أن تحتوي على أحرف وأرقام معاً.')
  return password
}

function requireAdministrator({ params }: Ctx): AdministratorRow {
  const admin = findAdministrator(params.id)
  if (!admin) throw new Refusal('حساب المسؤول غير موجود.')
  return admin
}

function assertOwnIfPrimary({ user }: Ctx, admin: AdministratorRow, denied: string): void {
  if (isPrimary(admin) && admin.id !== user.id) throw new Refusal(denied)
}

function record(
  ctx: Ctx,
  entityId: string,
  action: string,
  facts: { module?: string; oldValues?: object; newValues?: object },
): void {
  auditAdministratorAction(ctx, { action, entityType: 'User', entityId, ...facts })
}
