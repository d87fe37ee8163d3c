/** Which roles and permissions a user has. */
import { isPrimary } from '../../core/administrators.ts'
import { hasAnyKey, isCompanyAdmin, type Rights } from '../../core/permissions.ts'
import type { Db } from '../db/connections.ts'
import type { PermissionKey } from '../db/permissionCatalogue.ts'
import { Refusal } from '../http/refusal.ts'
import type { Role, SessionUser } from './types.ts'

/** The permissions that administrators see and sessions contain: all but those for pay and advances. */
export const VISIBLE_KEYS = `SELECT id FROM permissions
  WHERE (module = 'hr' AND resource IN ('advance', 'compensation', 'payroll')) IS NOT TRUE`

export const ALL_KEYS = 'SELECT id FROM permissions WHERE TRUE'

/** These run for every request. As nested queries they take half the time of joins. */
const ROLE_IDS = 'SELECT role_id FROM user_roles WHERE user_id = ?'
const BY_USER = 'AND id IN (SELECT permission_id FROM user_permissions WHERE user_id = ?)'
const BY_ROLE = `AND id IN (SELECT permission_id FROM role_permissions WHERE role_id IN (${ROLE_IDS}))`

export function rolesOf(file: Db, userId: string): Role[] {
  return file.all<Role>(
    `SELECT id, name, code, description, is_system FROM roles WHERE id IN (${ROLE_IDS})`,
    userId,
  )
}

/**
 * The permissions that guards test: all that `known` selects for a company's administrator, and for other users
 * those granted to them or to their roles.
 */
export function permissionsOf(file: Db, user: SessionUser, roles: Role[], known = VISIBLE_KEYS): string[] {
  const keys = (granted: string, ...params: string[]) =>
    file.all<{ id: string }>(`${known} ${granted}`, ...params).map(({ id }) => id)
  if (isCompanyAdmin(user, roles)) return keys('')
  return [...new Set([...keys(BY_USER, user.id), ...keys(BY_ROLE, user.id)])]
}

/**
 * The permissions of a platform administrator in the back office, and the companies to which he is limited.
 */
export function backOfficeRights(file: Db, user: SessionUser): Partial<SessionUser> {
  if (isPrimary(user)) {
    return {
      is_primary_super_admin: 1,
      admin_permissions: ['*'],
      assigned_company_ids: [],
      company_access_scope: 'ALL',
    }
  }
  return {
    is_primary_super_admin: 0,
    admin_permissions: file
      .all<{ permission_key: string }>(
        'SELECT permission_key FROM admin_permissions WHERE admin_id = ?',
        user.id,
      )
      .map((row) => row.permission_key),
    assigned_company_ids: file
      .all<{ company_id: string }>(
        'SELECT company_id FROM admin_company_assignments WHERE admin_id = ?',
        user.id,
      )
      .map((row) => row.company_id),
  }
}

/**
 * Refuses a user who has none of the permissions. For services whose required permission depends on the
 * content of the request, so that no guard can check it.
 */
export function assertHasAnyKey(user: Rights, keys: readonly PermissionKey[]): void {
  if (hasAnyKey(user, keys)) return
  throw new Refusal('عذرًا، لا تمتلك الصلاحية اللازمة لتنفيذ هذه العملية. يرجى مراجعة مسؤول النظام.', {
    status: 403,
    code: 'FORBIDDEN',
  })
}
