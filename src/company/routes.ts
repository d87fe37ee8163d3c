import { textOf } from '../../core/text.ts'
import { confirmManager } from '../access/confirmation.ts'
import { withKeys, withNewHash } from '../access/passwords.ts'
import { getProtectionConfig } from '../access/protection.ts'
import type { Ctx } from '../http/context.ts'
import { endpoint } from '../http/endpoint.ts'
import { can, requireAuth, requireCompanyAdmin } from '../http/guards.ts'
import { type Route, row } from '../http/routes.ts'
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

export const companyRows: Route[] = [
  row(
    'GET',
    'profile',
    requireAuth,
    endpoint(({ companyId }) => getCompanyProfile(companyId), { missing: 'Company not found.' }),
  ),
  row(
    'PUT',
    'profile',
    requireCompanyAdmin,
    endpoint((ctx) => updateCompanyProfile(ctx, ctx.body), {
      message: 'Company profile updated successfully.',
    }),
  ),
  row(
    'GET',
    'settings',
    requireAuth,
    endpoint(({ companyId }) => getCompanySettings(companyId)),
  ),
  row(
    'PUT',
    'settings',
    requireCompanyAdmin,
    endpoint((ctx) => updateCompanySettings(ctx, ctx.body), {
      message: 'Company settings saved successfully.',
    }),
  ),

  row(
    'GET',
    'users',
    can('settings.users.view'),
    endpoint(({ companyId }) => getCompanyUsers(companyId)),
  ),
  row(
    'GET',
    'users/:id',
    can('settings.users.view'),
    endpoint(({ companyId, params }) => getCompanyUsers(companyId).find(({ id }) => id === params.id), {
      missing: 'المستخدم غير موجود.',
    }),
  ),
  row(
    'POST',
    'users',
    requireCompanyAdmin,
    endpoint((ctx) => withNewHash(ctx.body.password, () => createCompanyUser(ctx, ctx.body)), {
      status: 201,
      message: 'User created successfully.',
    }),
  ),
  row(
    'PUT',
    'users/:id',
    requireCompanyAdmin,
    endpoint((ctx) => withNewHash(ctx.body.password, () => updateCompanyUser(ctx, ctx.params.id, ctx.body)), {
      message: 'User updated successfully.',
    }),
  ),

  row('GET', 'roles', canViewRoles, endpoint(getRoles)),
  row(
    'POST',
    'roles',
    requireCompanyAdmin,
    endpoint((ctx) => createCustomRole(ctx, ctx.body), {
      status: 201,
      message: 'Custom role created successfully.',
    }),
  ),
  row(
    'PUT',
    'roles/:id/permissions',
    requireCompanyAdmin,
    endpoint((ctx) => updateRolePermissions(ctx, ctx.params.id, ctx.body.permissions), {
      message: 'Role permissions updated successfully.',
    }),
  ),
  row('GET', 'all-permissions', canViewRoles, endpoint(visiblePermissions)),

  row(
    'GET',
    'branches',
    requireAuth,
    endpoint(({ companyId }) => getBranches(companyId)),
  ),
  row(
    'POST',
    'branches',
    requireCompanyAdmin,
    endpoint((ctx) => createBranch(ctx, ctx.body), { status: 201, message: 'Branch added successfully.' }),
  ),
  row('GET', 'audit-logs', requireAuth, endpoint(getAuditLogs)),
  row(
    'GET',
    'audit-logs/:id',
    can('settings.company.view'),
    endpoint(getAuditLog, { missing: 'العملية غير موجودة في سجل التدقيق.' }),
  ),

  row('GET', 'user/menu-preferences', requireAuth, endpoint(getUserMenuPreferences)),
  row(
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
  row(
    'DELETE',
    'user/menu-preferences',
    requireAuth,
    endpoint(resetUserMenuPreferences, {
      message: 'تمت استعادة الإعدادات الافتراضية للقائمة الجانبية بنجاح.',
    }),
  ),

  row(
    'GET',
    'transaction-security',
    requireCompanyAdmin,
    endpoint(({ companyId }) => getProtectionConfig(companyId)),
  ),
  row(
    'POST',
    'transaction-security',
    requireCompanyAdmin,
    endpoint(changeProtection, {
      message: 'تم حفظ إعدادات كلمة مرور تعديل وحذف الحركات بنجاح.',
    }),
  ),
  row(
    'GET',
    'transaction-security/status',
    requireAuth,
    endpoint(({ companyId }) => getTransactionSecurityStatus(companyId)),
  ),
  row(
    'POST',
    'transaction-security/verify',
    requireAuth,
    endpoint((ctx) => verifyTransactionPassword(ctx, ctx.body.password || ctx.body.tx_password), {
      message: 'تم التحقق بنجاح من كلمة مرور الحركات.',
      refusal: FORBIDDEN,
    }),
  ),
  row(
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
