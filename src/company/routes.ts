import { textOf } from '../../core/text.ts'
import { confirmManager } from '../access/confirmation.ts'
import { withKeys, withNewHash } from '../access/passwords.ts'
import { getProtectionConfig } from '../access/protection.ts'
import type { Ctx } from '../http/context.ts'
import { endpoint } from '../http/endpoint.ts'
import { can, requireAuth, requireCompanyAdmin } from '../http/guards.ts'
import { type Route, route } from '../http/routes.ts'
import { getAuditLog, getAuditLogs } from './auditLog.ts'
import { createBranch, getBranches } from './branches.ts'
import { getCompanySettings, updateCompanySettings } from './companySettings.ts'
import { visiblePermissions } from './grants.ts'
import {
  getUserMenuPreferences,
  resetUserMenuPreferences,
  saveUserMenuPreferences,
} from './menuPreferences.ts'
import { getCompanyProfile, updateCompanyProfile } from './profile.ts'
import { createCustomRole, getRoles, updateRolePermissions } from './roles.ts'
import {
  getTransactionSecurityStatus,
  hashesForChange,
  updateTransactionSecurityConfig,
  verifyTransactionPassword,
} from './transactionSecurity.ts'
import { createCompanyUser, updateCompanyUser } from './userMaintenance.ts'
import { getCompanyUsers } from './users.ts'

const canViewRoles = can('settings.roles.view')
const FORBIDDEN = { status: 403 }

export const companyRoutes: Route[] = [
  route(
    'GET',
    'profile',
    requireAuth,
    endpoint(({ companyId }) => getCompanyProfile(companyId), { missing: 'Company not found.' }),
  ),
  route(
    'PUT',
    'profile',
    requireCompanyAdmin,
    endpoint((ctx) => updateCompanyProfile(ctx, ctx.body), {
      message: 'Company profile updated successfully.',
    }),
  ),
  route(
    'GET',
    'settings',
    requireAuth,
    endpoint(({ companyId }) => getCompanySettings(companyId)),
  ),
  route(
    'PUT',
    'settings',
    requireCompanyAdmin,
    endpoint((ctx) => updateCompanySettings(ctx, ctx.body), {
      message: 'Company settings saved successfully.',
    }),
  ),

  route(
    'GET',
    'users',
    can('settings.users.view'),
    endpoint(({ companyId }) => getCompanyUsers(companyId)),
  ),
  route(
    'GET',
    'users/:id',
    can('settings.users.view'),
    endpoint(({ companyId, params }) => getCompanyUsers(companyId).find(({ id }) => id === params.id), {
      missing: 'المستخدم غير موجود.',
    }),
  ),
  route(
    'POST',
    'users',
    requireCompanyAdmin,
    endpoint((ctx) => withNewHash(ctx.body.password, () => createCompanyUser(ctx, ctx.body)), {
      status: 201,
      message: 'User created successfully.',
    }),
  ),
  route(
    'PUT',
    'users/:id',
    requireCompanyAdmin,
    endpoint((ctx) => withNewHash(ctx.body.password, () => updateCompanyUser(ctx, ctx.params.id, ctx.body)), {
      message: 'User updated successfully.',
    }),
  ),

  route('GET', 'roles', canViewRoles, endpoint(getRoles)),
  route(
    'POST',
    'roles',
    requireCompanyAdmin,
    endpoint((ctx) => createCustomRole(ctx, ctx.body), {
      status: 201,
      message: 'Custom role created successfully.',
    }),
  ),
  route(
    'PUT',
    'roles/:id/permissions',
    requireCompanyAdmin,
    endpoint((ctx) => updateRolePermissions(ctx, ctx.params.id, ctx.body.permissions), {
      message: 'Role permissions updated successfully.',
    }),
  ),
  route('GET', 'all-permissions', canViewRoles, endpoint(visiblePermissions)),

  route(
    'GET',
    'branches',
    requireAuth,
    endpoint(({ companyId }) => getBranches(companyId)),
  ),
  route(
    'POST',
    'branches',
    requireCompanyAdmin,
    endpoint((ctx) => createBranch(ctx, ctx.body), { status: 201, message: 'Branch added successfully.' }),
  ),
  route('GET', 'audit-logs', requireAuth, endpoint(getAuditLogs)),
  route(
    'GET',
    'audit-logs/:id',
    can('settings.company.view'),
    endpoint(getAuditLog, { missing: 'العملية غير موجودة في سجل التدقيق.' }),
  ),

  route('GET', 'user/menu-preferences', requireAuth, endpoint(getUserMenuPreferences)),
  route(
    'PUT',
    'user/menu-preferences',
    requireAuth,
    endpoint(
      (ctx) => {
        const { hiddenItems } = ctx.body
        return saveUserMenuPreferences(ctx, Array.isArray(hiddenItems) ? hiddenItems : (ctx.bodyList ?? []))
      },
      { message: 'تم حفظ تخصيص القائمة الجانبية بنجاح.' },
    ),
  ),
  route(
    'DELETE',
    'user/menu-preferences',
    requireAuth,
    endpoint(resetUserMenuPreferences, {
      message: 'تمت استعادة الإعدادات الافتراضية للقائمة الجانبية بنجاح.',
    }),
  ),

  route(
    'GET',
    'transaction-security',
    requireCompanyAdmin,
    endpoint(({ companyId }) => getProtectionConfig(companyId)),
  ),
  route(
    'POST',
    'transaction-security',
    requireCompanyAdmin,
    endpoint(changeProtection, {
      message: 'تم حفظ إعدادات كلمة مرور تعديل وحذف الحركات بنجاح.',
    }),
  ),
  route(
    'GET',
    'transaction-security/status',
    requireAuth,
    endpoint(({ companyId }) => getTransactionSecurityStatus(companyId)),
  ),
  route(
    'POST',
    'transaction-security/verify',
    requireAuth,
    endpoint((ctx) => verifyTransactionPassword(ctx, ctx.body.password || ctx.body.tx_password), {
      message: 'تم التحقق بنجاح من كلمة مرور الحركات.',
      refusal: FORBIDDEN,
    }),
  ),
  route(
    'POST',
    'confirm-manager',
    requireAuth,
    endpoint(confirmManager, {
      message: 'تم اعتماد صلاحية مدير النظام بنجاح.',
      refusal: FORBIDDEN,
    }),
  ),
]

/** Derives the keys for both the current and the new password in the background. */
function changeProtection(ctx: Ctx) {
  const { currentPassword, newPassword } = ctx.body
  return withKeys(currentPassword, hashesForChange(ctx), () =>
    withNewHash(textOf(newPassword), () => updateTransactionSecurityConfig(ctx, ctx.body)),
  )
}
