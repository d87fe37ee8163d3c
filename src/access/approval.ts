import { auditBy } from '../audit/recorder.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import { afterFailure, minutesLeft } from './lockout.ts'
import { verifyPassword } from './passwords.ts'

/** What is to be approved. The service names it; a request never does. */
export interface ProtectedAct {
  /** In upper snake case, as it is recorded. */
  action: string
  entityType: string
  entityId: string | null
}

export interface Authorization {
  authorized: true
  method: 'PROTECTION_DISABLED' | 'INTERNAL_BYPASS' | 'GLOBAL_MANAGER_PROTECTION_PASSWORD'
  protectionEnabled: boolean
  /** Whose own password approved the act; null when it was the company's protection password. */
  managerUser: null
}

/**
 * Handed on by an operation that is approved already to the steps that follow from it, such as the reversal of
 * a voided document. Only server code can make one: nothing that a request carries ever becomes an instance.
 */
export class InternalApproval {}

const ENABLED = 'tx_protection_enabled'
const PASSWORD_HASH = 'tx_protection_password_hash'
const FAILED_ATTEMPTS = 'tx_protection_failed_attempts'
const LOCKED_UNTIL = 'tx_protection_locked_until'

/** Lets a sensitive operation pass, or refuses it: while a company protects them, a manager has to consent. */
export function requireApproval(ctx: Ctx, act: ProtectedAct, internal?: InternalApproval): Authorization {
  if (!ctx.session) throw new Refusal('غير مصرح: يجب تسجيل الدخول للمتابعة.')
  const companyId = ctx.user.company_id
  const protection = companyId ? settings.read(companyId, [ENABLED, PASSWORD_HASH, LOCKED_UNTIL]) : undefined
  if (!companyId || !protection || !['true', '1'].includes(protection[ENABLED] ?? ''))
    return authorization('PROTECTION_DISABLED', false)
  if (internal instanceof InternalApproval) return authorization('INTERNAL_BYPASS')

  const minutes = minutesLeft(protection[LOCKED_UNTIL], Date.now())
  if (minutes > 0) {
    throw new Refusal(
      `تم قفل عمليات التحقق مؤقتاً لحماية النظام بعد 5 محاولات خاطئة. يرجى الانتظار لمدة ${minutes} دقيقة.`,
    )
  }
  const password = ctx.approval.password?.trim()
  if (!password) {
    throw new Refusal('هذا الإجراء محمي بكلمة مرور المدير. يرجى إدخال كلمة مرور حماية العمليات للمتابعة.')
  }
  if (!verifyPassword(password, protection[PASSWORD_HASH])) {
    remember(() => countFailure(ctx, companyId, act))
    throw new Refusal('كلمة مرور حماية العمليات غير صحيحة.')
  }

  const method = 'GLOBAL_MANAGER_PROTECTION_PASSWORD'
  remember(() => {
    settings.write(companyId, FAILED_ATTEMPTS, '0', 'security')
    settings.remove(companyId, LOCKED_UNTIL)
    record(ctx, 'MANAGER_AUTH_SUCCESS', act, { method, authorizedByManager: 'ConfiguredProtectionPassword' })
  })
  return authorization(method)
}

/** An attempt stays on record also when the operation that asked for it is undone with all that it wrote. */
function remember(write: () => void): void {
  write()
  db.afterRollback(write)
}

const authorization = (method: Authorization['method'], protectionEnabled = true): Authorization => ({
  authorized: true,
  method,
  protectionEnabled,
  managerUser: null,
})

function countFailure(ctx: Ctx, companyId: string, act: ProtectedAct): void {
  const before = Number.parseInt(settings.read(companyId, FAILED_ATTEMPTS) ?? '', 10) || 0
  const { count, lockedUntil } = afterFailure(before, Date.now())
  settings.write(companyId, FAILED_ATTEMPTS, String(Math.min(count, 5)), 'security')
  if (lockedUntil) settings.write(companyId, LOCKED_UNTIL, lockedUntil, 'security')
  record(ctx, 'MANAGER_AUTH_FAILED', act, { reason: 'INVALID_PASSWORD', attempts: count })
}

function record(ctx: Ctx, action: string, act: ProtectedAct, facts: object): void {
  const { entityType, entityId } = act
  auditBy(ctx, {
    action,
    module: 'SECURITY',
    entityType,
    entityId,
    newValues: { action: act.action, ...facts },
  })
}
