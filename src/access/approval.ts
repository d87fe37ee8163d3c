/**
 * Approval of sensitive operations by a manager. `http/approval.ts` reads the approval from the request,
 * `protection.ts` stores the company's password for it, `managers.ts` finds the managers, and `confirmation.ts`
 * lets a manager approve an operation in advance.
 */
import { hasAnyKey } from '../../core/permissions.ts'
import { auditBy } from '../audit/recorder.ts'
import { db } from '../db/connections.ts'
import type { PermissionKey } from '../db/permissionCatalogue.ts'
import type { Approval } from '../http/approval.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import { verifyConfirmationToken } from './confirmationToken.ts'
import { assertNotGuessing, recordWrongPassword } from './guessing.ts'
import { isEligibleManager, type Manager, managerHashes, managerWithPassword } from './managers.ts'
import { withKeys } from './passwords.ts'
import {
  countWrongPassword,
  forgetWrongPasswords,
  getProtectionConfig,
  isProtectionPassword,
  protectionHash,
} from './protection.ts'

/** The operation that needs approval. The service sets it; it is never taken from a request. */
export interface ProtectedAct {
  /** In upper snake case, as in the audit log. */
  action: string
  entityType: string
  entityId: string | null
  /** A permission that the user needs himself. A manager's password does not replace it. */
  requiredPermission?: PermissionKey
}

export interface Authorization {
  authorized: true
  method:
    | 'PROTECTION_DISABLED'
    | 'INTERNAL_BYPASS'
    | 'TOKEN'
    | 'GLOBAL_MANAGER_PROTECTION_PASSWORD'
    | 'ADMIN_CREDENTIAL_VERIFICATION'
  protectionEnabled: boolean
  /**
   * The manager who approved the operation; null if none was needed, or if the company's protection password
   * was used.
   */
  managerUser: Manager | null
}

/**
 * Passed by an approved operation to the steps that follow from it, such as the reversal of a voided
 * document, so that they need no approval of their own. Only server code can create one: request data never
 * becomes an instance.
 */
export class InternalApproval {}

interface Attempt {
  ctx: Ctx
  companyId: string
  act: ProtectedAct
  approval: Approval
}

/**
 * Runs `work` after deriving the keys for the password of an approval in the background, so that the server
 * can answer other requests meanwhile. No key is derived if the password will not be needed.
 */
export function withApproval<T>(ctx: Ctx, work: () => Promise<T>): Promise<T> {
  const companyId = ctx.session?.user.company_id
  const { password, username, email } = ctx.approval
  if (!companyId || !password) return work()
  const { enabled, isLocked } = getProtectionConfig(companyId)
  if (!enabled || isLocked) return work()
  const hashes = [protectionHash(companyId), ...managerHashes(companyId, username || email)]
  return withKeys(password.trim(), hashes, work, { from: ctx.user.id })
}

/**
 * Checks the approval of a sensitive operation. Throws if the company protects such operations and no manager
 * has approved this one.
 */
export function requireApproval(
  ctx: Ctx,
  act: ProtectedAct,
  internal?: InternalApproval,
  approval: Approval = ctx.approval,
): Authorization {
  if (!ctx.session) throw new Refusal('غير مصرح: يجب تسجيل الدخول للمتابعة.')
  assertOwnPermission(ctx, act)
  const companyId = ctx.user.company_id
  const protection = getProtectionConfig(companyId)
  if (!companyId || !protection.enabled) return authorization('PROTECTION_DISABLED', null, false)
  if (internal instanceof InternalApproval) return authorization('INTERNAL_BYPASS')
  if (protection.isLocked) {
    const minutes = Math.ceil(protection.remainingLockSeconds / 60)
    throw new Refusal(
      `تم قفل عمليات التحقق مؤقتاً لحماية النظام بعد 5 محاولات خاطئة. يرجى الانتظار لمدة ${minutes} دقيقة.`,
    )
  }
  assertNotGuessing(ctx.user.id)
  const attempt = { ctx, companyId, act, approval }
  return approvalByToken(attempt) ?? approvalByPassword(attempt)
}

function assertOwnPermission(ctx: Ctx, act: ProtectedAct): void {
  const { requiredPermission: key } = act
  if (!key || isEligibleManager(ctx.user, ctx.roles) || hasAnyKey(ctx, [key])) return
  // Sessions do not contain all permissions.
  const granted = 'SELECT 1 FROM user_permissions WHERE user_id = ? AND permission_id = ?'
  if (db.get(granted, ctx.user.id, key)) return
  const facts = { requiredPermission: key, reason: 'LACKS_USER_PERMISSION' }
  writeInSpiteOfRollback(() => record(ctx, 'UNAUTHORIZED_ATTEMPT', act, facts))
  throw new Refusal('غير مصرح: ليس لديك الصلاحية المطلوبة لتنفيذ هذا الإجراء.')
}

function approvalByToken({ ctx, companyId, act, approval }: Attempt): Authorization | undefined {
  const consent = verifyConfirmationToken(approval.token, act.action, act.entityId)
  if (!consent || (consent.companyId ?? companyId) !== companyId) return undefined
  const { id, name } = consent.manager
  const facts = { method: 'TOKEN', authorizedByManagerId: id, authorizedByManagerName: name }
  writeInSpiteOfRollback(() => record(ctx, 'MANAGER_AUTH_SUCCESS', act, facts))
  return authorization('TOKEN', consent.manager)
}

function approvalByPassword(attempt: Attempt): Authorization {
  const { ctx, companyId, act, approval } = attempt
  const password = approval.password?.trim()
  if (!password) {
    throw new Refusal('هذا الإجراء محمي بكلمة مرور المدير. يرجى إدخال كلمة مرور حماية العمليات للمتابعة.', {
      code: 'APPROVAL_REQUIRED',
    })
  }
  if (isProtectionPassword(companyId, password)) return recordApproval(attempt, null)
  const manager = managerWithPassword(companyId, password, approval.username || approval.email)
  if (manager) return recordApproval(attempt, manager)

  recordWrongPassword(ctx.user.id)
  writeInSpiteOfRollback(() => {
    const attempts = countWrongPassword(companyId)
    record(ctx, 'MANAGER_AUTH_FAILED', act, { reason: 'INVALID_PASSWORD', attempts })
  })
  throw new Refusal('كلمة مرور حماية العمليات غير صحيحة.')
}

function recordApproval({ ctx, companyId, act }: Attempt, manager: Manager | null): Authorization {
  const method = manager ? 'ADMIN_CREDENTIAL_VERIFICATION' : 'GLOBAL_MANAGER_PROTECTION_PASSWORD'
  const authorizedByManager = manager ? manager.name : 'ConfiguredProtectionPassword'
  writeInSpiteOfRollback(() => {
    forgetWrongPasswords(companyId)
    record(ctx, 'MANAGER_AUTH_SUCCESS', act, { method, authorizedByManager })
  })
  return authorization(method, manager)
}

/**
 * Writes an attempt again after a rollback, so that it stays on record even if the operation around it fails.
 */
function writeInSpiteOfRollback(write: () => void): void {
  write()
  db.afterRollback(write)
}

const authorization = (
  method: Authorization['method'],
  managerUser: Manager | null = null,
  protectionEnabled = true,
): Authorization => ({ authorized: true, method, protectionEnabled, managerUser })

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
