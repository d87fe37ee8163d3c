import { textOf } from '../../core/text.ts'
import { requireApproval } from '../access/approval.ts'
import { assertNotGuessing, recordWrongPassword } from '../access/guessing.ts'
import { passwordHashOf } from '../access/managers.ts'
import { verifyPassword } from '../access/passwords.ts'
import {
  getProtectionConfig,
  type ProtectionConfig,
  protectionHash,
  setProtectionPassword,
  switchProtection,
} from '../access/protection.ts'
import { auditBy } from '../audit/recorder.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'

const MIN_PASSWORD_LENGTH = 4

export type ProtectionStatus = Omit<ProtectionConfig, 'failedAttempts'>

/** The part that every user may see, because ordinary screens ask for the password. */
export function getTransactionSecurityStatus(companyId: string): ProtectionStatus {
  const { failedAttempts, ...status } = getProtectionConfig(companyId)
  return status
}

/** Changes the password for sensitive operations, switches the protection on or off, or both. */
export function updateTransactionSecurityConfig(ctx: Ctx, data: RequestData): ProtectionConfig {
  const { companyId } = ctx
  const { enabled, hasPassword } = getProtectionConfig(companyId)
  // An empty value switches the protection off. Only a missing one leaves it unchanged.
  const newEnabled = data.enabled === undefined ? undefined : Boolean(data.enabled)
  if (hasPassword && (data.newPassword || newEnabled !== undefined))
    assertCurrentPassword(ctx, data.currentPassword)
  const password = newPassword(data)
  if (newEnabled && !password && !hasPassword)
    throw new Refusal('يجب تعيين كلمة مرور الحركات قبل تفعيل الحماية.')

  db.transaction(() => {
    if (password) setProtectionPassword(companyId, password)
    if (newEnabled !== undefined) switchProtection(companyId, newEnabled)
  })
  auditBy(ctx, {
    action: 'UPDATE_TX_SECURITY_CONFIG',
    module: 'SECURITY',
    entityType: 'CompanySettings',
    entityId: companyId,
    oldValues: { enabled, passwordUpdated: false },
    newValues: { enabled: newEnabled ?? enabled, passwordUpdated: Boolean(password) },
  })
  return getProtectionConfig(companyId)
}

/** Tests a password in the same way as a sensitive operation, so a wrong one counts towards the lock. */
export function verifyTransactionPassword(ctx: Ctx, password: unknown) {
  const { companyId } = ctx
  const act = { action: 'SECURITY_TEST', entityType: 'CompanySettings', entityId: companyId }
  const { protectionEnabled } = requireApproval(ctx, act, undefined, { password: textOf(password) })
  return { valid: true, required: protectionEnabled }
}

/** The hashes of the passwords with which an administrator can change the protection. */
export const hashesForChange = ({ companyId, user }: Ctx) => [
  protectionHash(companyId),
  passwordHashOf(user.id),
]

/**
 * Administrators can also enter their own password, as at every protected operation. Otherwise a forgotten
 * protection password could never be replaced.
 */
function assertCurrentPassword(ctx: Ctx, password: unknown): void {
  if (!password) throw new Refusal('يرجى إدخال كلمة المرور الحالية لتعديل إعدادات حماية الحركات.')
  assertNotGuessing(ctx.user.id)
  if (hashesForChange(ctx).some((hash) => verifyPassword(password, hash))) return
  recordWrongPassword(ctx.user.id)
  throw new Refusal('كلمة المرور الحالية غير صحيحة.')
}

/** Empty if no new password was entered. */
function newPassword(data: RequestData): string {
  const password = textOf(data.newPassword)
  if (password && password.length < MIN_PASSWORD_LENGTH)
    throw new Refusal('كلمة مرور الحركات يجب أن تتكون من 4 خانات على الأقل.')
  if (password && password !== textOf(data.confirmPassword))
    throw new Refusal('كلمة المرور الجديدة وتأكيدها غير متطابقين.')
  return password
}
