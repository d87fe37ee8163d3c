/**
 * Commands to the workstations of a company. Administrators of the platform queue them here. Workstations
 * fetch them and report on them through `delivery.ts`, and execute them in `app/services/commands`.
 */
import { randomBytes } from 'node:crypto'
import {
  type Administrator,
  companiesInScope,
  hasPermission,
  isPrimary,
} from '../../../core/administrators.ts'
import { type PasswordResetClaims, temporaryPasswordFault } from '../../../core/commands/commands.ts'
import { nowUtc, storedNow } from '../../../core/dates.ts'
import { textOf } from '../../../core/text.ts'
import { logSuperAdminAudit } from '../../audit/backOffice.ts'
import { centralDb } from '../../db/connections.ts'
import { insertion } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import { commandKeys } from './keys.ts'
import { sealPassword } from './sealing.ts'
import { signCommand } from './signing.ts'
import { onlineWorkstation } from './workstations.ts'

export type CommandStatus = 'PENDING' | 'DELIVERED' | 'APPLIED' | 'FAILED' | 'SUPERSEDED' | 'EXPIRED'

/** A command for the workstations of a company, as the central server stores it. */
export interface RemoteCommand {
  id: string
  company_id: string
  target_user_id: string
  target_username: string
  target_user_email: string | null
  command_type: 'RESET_USER_PASSWORD'
  signed_command_token: string
  key_derivation_salt: string
  encrypted_payload: string
  status: CommandStatus
  created_by: string
  created_by_name: string
  created_at: string
  expires_at: string
  delivered_at: string | null
  applied_at: string | null
  acknowledged_at: string | null
  executing_device_fingerprint: string | null
  executing_device_name: string | null
  error_message: string | null
  retry_count: number
  updated_at: string
}

export interface PasswordReset {
  companyId: string
  targetUserId: string
  newPassword: string
  /** The administrator of the platform who requests the reset. */
  actorUser: Administrator & { id: string; name?: string | null; username?: string | null }
  ipAddress?: string
  actorTimezone?: string | null
}

export interface QueuedReset {
  success: true
  commandId: string
  status: 'PENDING'
  statusAr: string
  /** Whether a workstation is online that can execute the command at once. */
  hasActiveDevice: boolean
  activeDeviceName: string | null
  targetUser: { id: string; name: string; username: string; email: string | null }
  company: { id: string; name: string }
  expiresAt: string
  message: string
}

const LIFETIME_MS = 86_400_000

/**
 * Queues a command by which the company's workstations give a user a new password. Earlier commands for the
 * same user are superseded.
 */
export function queuePasswordResetCommand(reset: PasswordReset): QueuedReset {
  const { actorUser, ipAddress = '127.0.0.1', actorTimezone = null } = reset
  const companyId = textOf(reset.companyId)
  assertMayReset(actorUser, companyId)
  assertComplete(reset)
  const company = requireCompany(companyId)
  const user = requireUser(textOf(reset.targetUserId), companyId)

  const command = sign(company, user, reset.newPassword)
  const actorName = actorUser.name || actorUser.username || 'Super Admin'
  insertAndSupersede({
    id: command.commandId,
    company_id: companyId,
    target_user_id: user.id,
    target_username: command.targetUsername,
    target_user_email: user.email ?? '',
    signed_command_token: command.token,
    key_derivation_salt: command.keyDerivationSalt,
    encrypted_payload: command.encryptedPayload,
    created_by: actorUser.id,
    created_by_name: actorName,
    created_at: storedNow(),
    expires_at: command.expiresAt,
  })

  const device = onlineWorkstation(companyId)
  const statusAr = labelsOf('PENDING', Boolean(device)).statusAr
  const { commandId, expiresAt } = command
  logSuperAdminAudit({
    companyId,
    userId: actorUser.id,
    userName: actorName,
    action: 'REMOTE_COMPANY_USER_PASSWORD_RESET_QUEUED',
    module: 'USERS',
    entityType: 'User',
    entityId: user.id,
    newValues: {
      commandId,
      targetUserId: user.id,
      targetUsername: user.username,
      targetUserEmail: user.email,
      status: 'PENDING',
      hasActiveDevice: Boolean(device),
      expiresAt,
    },
    ipAddress,
    actorTimezone,
  })
  return {
    success: true,
    commandId,
    status: 'PENDING',
    statusAr,
    hasActiveDevice: Boolean(device),
    activeDeviceName: device?.device_name ?? null,
    targetUser: { id: user.id, name: user.name, username: user.username, email: user.email },
    company: { id: company.id, name: company.name },
    expiresAt,
    message: statusAr,
  }
}

function assertMayReset(actor: PasswordReset['actorUser'], companyId: string): void {
  if (isPrimary(actor)) return
  const refuse = (message: string) => new Refusal(message, { status: 403, code: 'FORBIDDEN' })
  if (!actor?.is_super_admin) throw refuse('غير مصرح: يتطلب هذا الإجراء امتيازات إدارة المنصة.')
  const scope = companiesInScope(actor)
  if (scope && !scope.includes(companyId))
    throw refuse('Access Denied: ليس لديك تصريح لإدارة مستخدمي هذه المنشأة.')
  if (!['users:reset_password', 'companies:manage_users'].some((key) => hasPermission(actor, key)))
    throw refuse('Access Denied: ليس لديك صلاحية إعادة تعيين كلمات مرور المستخدمين.')
}

function assertComplete({ companyId, targetUserId, newPassword }: PasswordReset): void {
  if (!textOf(companyId)) throw new Refusal('معرف المنشأة مطلوب.')
  if (!textOf(targetUserId)) throw new Refusal('معرف المستخدم المستهدف مطلوب.')
  const fault = typeof newPassword === 'string' ? temporaryPasswordFault(newPassword) : 'SHORT'
  if (fault === 'SHORT') throw new Refusal('يجب ألا تقل كلمة المرور المؤقتة عن 8 أحرف.')
  if (fault) throw new Refusal('يجب أن تحتوي كلمة المرور على أحرف وأرقام معاً.')
}

interface Named {
  id: string
  name: string
}

function requireCompany(id: string): Named {
  const company = centralDb.get<Named & { status: string }>(
    'SELECT id, name, status FROM companies WHERE id = ?',
    id,
  )
  if (!company) throw new Refusal('المنشأة المحددة غير موجودة أو تم حذفها.')
  if (company.status === 'DELETED') throw new Refusal('لا يمكن تنفيذ أوامر على منشأة تم حذفها نهائياً.')
  return company
}

interface TargetUser extends Named {
  company_id: string | null
  username: string
  email: string | null
  is_super_admin: number
}

function requireUser(id: string, companyId: string): TargetUser {
  const user = centralDb.get<TargetUser>(
    'SELECT id, company_id, name, username, email, is_super_admin FROM users WHERE id = ?',
    id,
  )
  if (!user) throw new Refusal('المستخدم المحدد غير موجود.')
  if (user.is_super_admin || !user.company_id)
    throw new Refusal('لا يمكن استخدام هذا الإجراء لإعادة تعيين كلمة مرور مسؤولي المنصة المركزية.')
  if (user.company_id !== companyId) throw new Refusal('المستخدم المستهدف لا ينتمي إلى هذه المنشأة.')
  return user
}

function sign(company: Named, user: TargetUser, password: string): PasswordResetClaims & { token: string } {
  const now = Date.now()
  const purpose = {
    commandId: `cmd_pwd_${now}_${randomBytes(6).toString('hex')}`,
    companyId: company.id,
    targetUserId: user.id,
    keyDerivationSalt: randomBytes(16).toString('hex'),
  }
  const claims: PasswordResetClaims = {
    ...purpose,
    action: 'RESET_COMPANY_USER_PASSWORD',
    algorithm: 'Ed25519',
    companyName: company.name,
    encryptedPayload: sealPassword(password, secretOf(company.id), purpose),
    expiresAt: new Date(now + LIFETIME_MS).toISOString(),
    issuedAt: nowUtc(),
    nonce: randomBytes(16).toString('hex'),
    targetUserEmail: user.email || null,
    targetUsername: user.username ?? '',
  }
  return { ...claims, token: signCommand(claims, commandKeys.signingKey()) }
}

function secretOf(companyId: string): string {
  try {
    return commandKeys.companySecret(companyId)
  } catch (error) {
    console.error('[RemoteCommands] No secret for the company:', error)
    throw new Refusal(
      'تعذر إعداد قناة الاتصال المشفرة مع برنامج المنشأة على أجهزتها. يرجى مراجعة إعدادات الخادم المركزي.',
    )
  }
}

function insertAndSupersede(command: Partial<RemoteCommand>): void {
  const { sql, params } = insertion('company_remote_commands', command)
  centralDb.transaction(() => {
    centralDb.run(
      `UPDATE company_remote_commands SET status = 'SUPERSEDED', updated_at = datetime('now')
       WHERE company_id = ? AND target_user_id = ? AND status IN ('PENDING', 'DELIVERED')`,
      command.company_id,
      command.target_user_id,
    )
    centralDb.run(sql, ...params)
  })
}

const WAITING = {
  online: 'تم إرسال الأمر، في انتظار اتصال البرنامج',
  offline: 'الجهاز غير متصل — الأمر في انتظار التسليم',
}

const LABELS: Partial<Record<CommandStatus, string>> = {
  DELIVERED: 'تم استلام الأمر بواسطة البرنامج',
  APPLIED: 'تم تغيير كلمة المرور بنجاح',
  EXPIRED: 'انتهت صلاحية الأمر',
  FAILED: 'فشل التنفيذ — مع توضيح السبب دون كشف معلومات حساسة',
}

function labelsOf(status: CommandStatus, isOnline: boolean): { statusAr: string; titleAr: string } {
  const label = status === 'PENDING' ? WAITING[isOnline ? 'online' : 'offline'] : LABELS[status]
  return label
    ? { statusAr: label, titleAr: label }
    : { statusAr: 'قيد المعالجة', titleAr: 'جاري تنفيذ أمر إعادة التعيين' }
}

export interface CommandView {
  id: string
  companyId: string
  targetUserId: string
  targetUsername: string
  targetUserEmail: string | null
  commandType: string
  status: CommandStatus
  statusAr: string
  titleAr: string
  hasActiveDevice: boolean
  createdAt: string
  expiresAt: string
  deliveredAt: string | null
  appliedAt: string | null
  acknowledgedAt: string | null
  /** The workstation that reported on it last. */
  deviceFingerprint: string | null
  deviceName: string | null
  errorMessage: string | null
}

/**
 * The state of a command, for the back office. A command whose time has run out is marked as expired here.
 */
export function getCommandStatus(commandId: string): CommandView | undefined {
  const id = textOf(commandId)
  const command = centralDb.get<RemoteCommand>('SELECT * FROM company_remote_commands WHERE id = ?', id)
  if (!command) return undefined
  if (['PENDING', 'DELIVERED'].includes(command.status) && command.expires_at < nowUtc()) {
    command.status = 'EXPIRED'
    centralDb.run(
      "UPDATE company_remote_commands SET status = 'EXPIRED', updated_at = datetime('now') WHERE id = ?",
      id,
    )
  }
  const hasActiveDevice = Boolean(onlineWorkstation(command.company_id))
  return {
    id,
    companyId: command.company_id,
    targetUserId: command.target_user_id,
    targetUsername: command.target_username,
    targetUserEmail: command.target_user_email,
    commandType: command.command_type,
    status: command.status,
    ...labelsOf(command.status, hasActiveDevice),
    hasActiveDevice,
    createdAt: command.created_at,
    expiresAt: command.expires_at,
    deliveredAt: command.delivered_at,
    appliedAt: command.applied_at,
    acknowledgedAt: command.acknowledged_at,
    deviceFingerprint: command.executing_device_fingerprint,
    deviceName: command.executing_device_name,
    errorMessage: command.error_message,
  }
}

/** The newest command comes first. */
export function listCompanyCommands(companyId: string, limit = 20): RemoteCommand[] {
  return centralDb.all(
    'SELECT * FROM company_remote_commands WHERE company_id = ? ORDER BY created_at DESC, rowid DESC LIMIT ?',
    companyId,
    limit,
  )
}
