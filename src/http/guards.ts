import { hasAnyKey, isCompanyAdmin } from '../../core/permissions.ts'
import { logAudit } from '../audit/recorder.ts'
import type { PermissionKey } from '../db/permissionCatalogue.ts'
import type { Ctx } from './context.ts'
import { sendForbidden, sendJson, sendUnauthorized } from './envelope.ts'

/** Lets a request pass, or answers it with the refusal and gives false. */
export type Guard = (ctx: Ctx) => boolean

export function runGuards(ctx: Ctx, guards: readonly Guard[]): boolean {
  return guards.every((guard) => guard(ctx) && !ctx.res.writableEnded)
}

export const requireAuth: Guard = ({ session, authError, res }) => {
  if (session) return true
  if (authError) {
    const { statusCode, code, message } = authError
    sendJson(res, statusCode, { success: false, code, message }, { 'Content-Type': 'application/json' })
  } else {
    sendUnauthorized(
      res,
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

export const requireCompanyAdmin: Guard = ({ session, res }) => {
  if (!session) sendUnauthorized(res, 'يرجى تسجيل الدخول أولاً.')
  else if (isCompanyAdmin(session.user, session.roles)) return true
  else sendForbidden(res, 'غير مصرح: هذا الإجراء مقصور على مدير الشركة حصراً.')
  return false
}

/** Passes whoever holds any of the keys. Nobody is let in for want of a rule: no keys, no entry. */
export function requirePermission(...keys: (PermissionKey | readonly PermissionKey[])[]): Guard {
  const required = keys.flat()
  return (ctx) => {
    const { session, res } = ctx
    if (!session) {
      sendUnauthorized(res, 'يرجى تسجيل الدخول أولاً.', 'UNAUTHORIZED')
      return false
    }
    return hasAnyKey(session, required) || refuse(ctx, required)
  }
}

/** Refuses a user who holds none of the keys that would let him in, and notes that he has tried. */
export function refuse(ctx: Ctx, required: readonly string[]): false {
  recordRefusal(ctx, required)
  sendForbidden(ctx.res, 'عذرًا، لا تمتلك الصلاحية اللازمة لتنفيذ هذه العملية. يرجى مراجعة مسؤول النظام.', {
    code: 'FORBIDDEN',
    requiredPermissions: required,
  })
  return false
}

/** `requirePermission`, as route rows say it. */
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
