import { textOf } from '../../../core/text.ts'
import { isRecent } from '../../access/lockout.ts'
import { generateSecureTemporaryPassword, passwordColumns, withNewHash } from '../../access/passwords.ts'
import { endSessions } from '../../access/sessions.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { getCommandStatus, queuePasswordResetCommand } from '../../platform/commands/commands.ts'
import { assertHasAnyKey, assertMayAccessCompany, auditAdministratorAction } from '../frame.ts'
import { assertPasswordsMatch, changeAccount } from './accounts.ts'
import type { PlatformUserDetails } from './directory.ts'

const WINDOW_MS = 60_000
const MAX_REQUESTS = 5

/** The times of recent requests in ms, by administrator and user. */
const tempPasswordRateLimiter = new Map<string, number[]>()

/** Limits the requests for one user, because each of them signs him out. */
export function assertBelowRateLimit({ user, params }: Ctx): void {
  const now = Date.now()
  const key = `${user.id}:${params.id}`
  const recent = (tempPasswordRateLimiter.get(key) ?? []).filter((time) => isRecent(time, WINDOW_MS, now))
  if (recent.length >= MAX_REQUESTS)
    throw new Refusal(
      'تم تجاوز الحد المسموح لمحاولات إنشاء كلمات المرور المؤقتة. يرجى الانتظار دقيقة قبل المحاولة مجدداً.',
      { status: 429, code: 'RATE_LIMIT_EXCEEDED' },
    )
  tempPasswordRateLimiter.set(key, [...recent, now])
}

/**
 * Sets a random password on this server and on the company's workstations. Only this response contains it.
 */
export function generateUserTemporaryPassword(ctx: Ctx, user: PlatformUserDetails) {
  const password = generateSecureTemporaryPassword(12)
  return withNewHash(password, () => setTemporaryPassword(ctx, user, password))
}

function setTemporaryPassword(ctx: Ctx, user: PlatformUserDetails, tempPassword: string) {
  const changes = { ...passwordColumns(tempPassword), must_change_password: 1 }
  changeAccount((file) => updateRow('users', user.id, changes, file))
  endSessions({ userId: user.id })
  const remoteCommandQueued = sendToWorkstations(ctx, user, tempPassword)

  const company = user.company_id ? ` بالمنشأة (${user.company_name || user.company_id})` : ''
  auditAdministratorAction(ctx, {
    companyId: user.company_id,
    action: 'COMPANY_USER_TEMP_PASSWORD_GENERATED',
    module: 'USERS',
    entityType: 'User',
    entityId: user.id,
    details: `تم إنشاء كلمة مرور مؤقتة جديدة للمستخدم (${user.name})${company} بأمان تام وإلغاء الجلسات السابقة.`,
    oldValues: { had_password: Boolean(user.has_password) },
    newValues: {
      target_user_id: user.id,
      target_user_name: user.name,
      target_username: user.username,
      must_change_password: 1,
      sessions_invalidated: true,
      remote_command_queued: remoteCommandQueued,
    },
  })
  return {
    success: true,
    userId: user.id,
    tempPassword,
    generatedAt: changes.password_changed_at,
    mustChangePassword: true,
    message: 'تم إنشاء كلمة المرور المؤقتة بنجاح وتحديث السجلات وإلغاء الجلسات السابقة.',
    /** False if the workstations get no command; the password is then valid on this server only. */
    remoteCommandQueued,
  }
}

export type TemporaryPasswordResult = Awaited<ReturnType<typeof generateUserTemporaryPassword>>

/** If the command fails, the password is still valid on this server. */
function sendToWorkstations(ctx: Ctx, { id, company_id }: PlatformUserDetails, newPassword: string): boolean {
  if (!company_id) return false
  try {
    queuePasswordReset(ctx, company_id, id, newPassword)
    return true
  } catch (error) {
    console.warn('[BackOffice] Temporary password not sent to workstations:', (error as Error).message)
    return false
  }
}

const queuePasswordReset = (ctx: Ctx, companyId: string, targetUserId: string, newPassword: string) =>
  queuePasswordResetCommand({
    companyId,
    targetUserId,
    newPassword,
    actorUser: ctx.user,
    ipAddress: ctx.ipAddress,
    actorTimezone: ctx.clientTimezone,
  })

const NO_ACCESS = 'Access Denied: ليس لديك تصريح لإدارة مستخدمي هذه المنشأة.'

/** Sends a password to the workstations of a company. The account on this server stays as it is. */
export function queueRemoteCompanyUserPasswordReset(ctx: Ctx) {
  const companyId = textOf(ctx.body.companyId)
  if (!companyId) throw new Refusal('معرف المنشأة مطلوب.')
  assertMayAccessCompany(ctx, companyId, NO_ACCESS)
  assertHasAnyKey(
    ctx,
    ['users:reset_password', 'companies:manage_users'],
    'Access Denied: ليس لديك صلاحية إعادة تعيين كلمات مرور المستخدمين.',
  )
  assertPasswordsMatch(ctx, 'يرجى إدخال كلمة المرور المؤقتة الجديدة.')
  return queuePasswordReset(ctx, companyId, ctx.params.id, ctx.body.newPassword as string)
}

export function getRemoteCommandStatus(ctx: Ctx) {
  const command = getCommandStatus(ctx.params.id)
  if (!command) throw new Refusal('الأمر غير موجود.', { status: 404 })
  assertMayAccessCompany(ctx, command.companyId, NO_ACCESS)
  return { command }
}
