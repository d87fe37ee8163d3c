import { hasAnyKey, isCompanyAdmin } from '../../core/permissions.ts'
import { logAudit } from '../audit/recorder.ts'
import type { PermissionKey } from '../db/permissionCatalogue.ts'
import type { Ctx } from './context.ts'
import { sendError, sendForbidden, sendJson, sendUnauthorized } from './envelope.ts'
import { databaseReplacedRefusal } from './unchanged.ts'

/** Returns true if the request may proceed. Otherwise it sends the refusal and returns false. */
export interface Guard {
  (ctx: Ctx): boolean
  /** The module that this guard protects, as named in the audit log. */
  module?: string
}

export function runGuards(ctx: Ctx, guards: readonly Guard[]): boolean {
  return guards.every((guard) => guard(ctx) && !ctx.res.writableEnded)
}

/**
 * Responds to a request without a session. After a restore all sessions are gone, and a page opened before it
 * gets an explanation instead of a request to sign in.
 */
function refuseWithoutSession(ctx: Ctx, message: string, code?: string): void {
  const refusal = databaseReplacedRefusal(ctx)
  if (refusal) sendError(ctx.res, refusal.message, refusal.status, refusal.code)
  else sendUnauthorized(ctx.res, message, code)
}

export const requireAuth: Guard = (ctx) => {
  const { session, authError, res } = ctx
  if (session) return true
  if (authError) {
    const { statusCode, code, message } = authError
    sendJson(res, statusCode, { success: false, code, message }, { 'Content-Type': 'application/json' })
  } else {
    refuseWithoutSession(
      ctx,
      'جلسة غير مصرح بها. يرجى تسجيل الدخول للوصول إلى النظام. (Authentication required)',
      'UNAUTHORIZED_SESSION',
    )
  }
  return false
}

export const requireSuperAdmin: Guard = ({ session, res }) => {
  if (session?.user.is_super_admin) return true
  sendForbidden(
    res,
    'صلاحيات غير كافية: يتطلب هذا الإجراء امتيازات المشرف العام للمنصة. (Super Admin privileges required)',
    'INSUFFICIENT_PERMISSIONS',
  )
  return false
}

export const requireCompanyAdmin: Guard = (ctx) => {
  const { session, res } = ctx
  if (!session) refuseWithoutSession(ctx, 'يرجى تسجيل الدخول أولاً.')
  else if (isCompanyAdmin(session.user, session.roles)) return true
  else sendForbidden(res, 'غير مصرح: هذا الإجراء مقصور على مدير الشركة حصراً.')
  return false
}
requireCompanyAdmin.module = 'settings'

/** Requires at least one of the permissions. Without any keys, it refuses all users but administrators. */
export function requirePermission(...keys: (PermissionKey | readonly PermissionKey[])[]): Guard {
  const required = keys.flat()
  const guard = (ctx: Ctx) => {
    const { session } = ctx
    if (!session) {
      refuseWithoutSession(ctx, 'يرجى تسجيل الدخول أولاً.', 'UNAUTHORIZED')
      return false
    }
    return hasAnyKey(session, required) || refuse(ctx, required)
  }
  return Object.assign(guard, { module: required[0]?.split('.', 1)[0] })
}

/** Refuses a user without the required permissions, and records the attempt in the audit log. */
export function refuse(ctx: Ctx, required: readonly string[]): false {
  recordRefusal(ctx, required)
  sendForbidden(ctx.res, 'عذرًا، لا تمتلك الصلاحية اللازمة لتنفيذ هذه العملية. يرجى مراجعة مسؤول النظام.', {
    code: 'FORBIDDEN',
    requiredPermissions: required,
  })
  return false
}

/** Short name of `requirePermission` for route rows. */
export const can = requirePermission

function recordRefusal(
  { user, permissions, path, method, ipAddress, userAgent }: Ctx,
  required: readonly string[],
) {
  logAudit({
    companyId: user.company_id,
    userId: user.id,
    userName: user.username || user.name || 'مستخدم',
    action: 'UNAUTHORIZED_ATTEMPT',
    module: 'SECURITY',
    entityType: 'PermissionCheck',
    entityId: required.join(','),
    newValues: { required_permissions: required, user_permissions: permissions, endpoint: path, method },
    ipAddress,
    userAgent,
  })
}
