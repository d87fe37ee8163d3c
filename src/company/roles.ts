import { textOf } from '../../core/text.ts'
import { isInstallationAdmin } from '../access/installation.ts'
import { VISIBLE_KEYS } from '../access/rights.ts'
import { REGISTERED_COMPANY } from '../access/signIn.ts'
import type { Role } from '../access/types.ts'
import { auditChange } from '../audit/changes.ts'
import { auditBy } from '../audit/recorder.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import type { Permission } from '../db/permissionCatalogue.ts'
import { insertRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'
import { deleteObsoleteCopies, grantedKeys, readKeys, replaceGrants, visiblePermissions } from './grants.ts'

/** A role that a company can assign: one of its own, or a system role, which has no company. */
export interface CompanyRole extends Role {
  company_id: string | null
}

export interface RoleWithKeys extends CompanyRole {
  permissions: string[]
}

const OF_COMPANY = '(company_id IS NULL OR company_id = ?)'
const ROLES = `SELECT id, name, code, description, is_system, company_id FROM roles WHERE ${OF_COMPANY}`

/** The data of the permissions matrix. */
export interface RolesAnswer {
  roles: RoleWithKeys[]
  allPermissions: Permission[]
  /** The reason why system roles are read-only, or null. */
  systemRolesLock: string | null
}

export const getRoles = (ctx: Ctx): RolesAnswer => ({
  roles: getCompanyRoles(ctx.user.company_id),
  allPermissions: visiblePermissions(),
  systemRolesLock: systemRolesLock(ctx),
})

export function findRole(companyId: string | null, id: unknown): CompanyRole | undefined {
  return db.get<CompanyRole>(`${ROLES} AND id = ?`, companyId, textOf(id))
}

export function getCompanyRoles(companyId: string | null): RoleWithKeys[] {
  const grants = db.all<{ role_id: string; permission_id: string }>(
    `SELECT role_id, permission_id FROM role_permissions
     WHERE permission_id IN (${VISIBLE_KEYS}) AND role_id IN (SELECT id FROM roles WHERE ${OF_COMPANY})`,
    companyId,
  )
  const byRole = Map.groupBy(grants, ({ role_id }) => role_id)
  return db.all<CompanyRole>(`${ROLES} ORDER BY is_system DESC, name`, companyId).map((role) => ({
    ...role,
    permissions: (byRole.get(role.id) ?? []).map(({ permission_id }) => permission_id),
  }))
}

export function createCustomRole(ctx: Ctx, data: RequestData) {
  const { companyId } = ctx
  const name = textOf(data.name)
  if (!name) throw new Refusal('Role name is required.')
  const keys = readKeys(data.permissions ?? [])
  const id = newRowId('role_cust_', 'roles', 10)
  // The prefix keeps the code different from those of system roles.
  const code = `CUSTOM_${name.toUpperCase().replace(/[^A-Z0-9]/g, '_')}`
  db.transaction(() => {
    const description = textOf(data.description)
    insertRow('roles', { id, company_id: companyId, name, code, description, is_system: 0 })
    replaceGrants({ role_id: id }, keys)
  })
  record(ctx, 'CREATE_ROLE', id, { name, code, permissionsCount: keys.length })
  return { id, name, code }
}

/** Replaces all permissions of a role, for every user who has it. */
export function updateRolePermissions(ctx: Ctx, roleId: string, permissions: unknown): { success: true } {
  const role = findRole(ctx.user.company_id, roleId)
  if (!role) throw new Refusal('Role not found.')
  if (role.code === 'SUPER_ADMIN') throw new Refusal('Cannot modify Super Admin role permissions.')
  const lock = role.company_id ? null : systemRolesLock(ctx)
  if (lock) throw new Refusal(lock)
  const keys = readKeys(permissions)
  const change = {
    action: 'UPDATE_ROLE_PERMISSIONS',
    module: 'ROLES',
    entityType: 'Role',
    entityId: role.id,
    readRelated: () => ({ permissions: grantedKeys({ role_id: role.id }) }),
  }
  auditChange(ctx, change, () => {
    replaceGrants({ role_id: role.id }, keys)
    deleteObsoleteCopies({ sql: 'SELECT user_id FROM user_roles WHERE role_id = ?', params: [role.id] })
  })
  return { success: true }
}

/**
 * The reason why system roles cannot be changed, or null. All companies in the file share them, so only the
 * owner of the server may change them as soon as there are other companies.
 */
function systemRolesLock(ctx: Ctx): string | null {
  const otherCompaniesSql = `SELECT 1 FROM companies c WHERE c.id IS NOT ? AND ${REGISTERED_COMPANY}`
  if (isInstallationAdmin(ctx) || !db.get(otherCompaniesSql, ctx.user.company_id)) return null
  return 'هذا الدور النظامي مشترك بين جميع المنشآت على هذا الخادم ولا يمكن تعديل صلاحياته. يرجى إنشاء دور مخصص لمنشأتك.'
}

function record(ctx: Ctx, action: string, entityId: string, newValues: object): void {
  auditBy(ctx, { action, module: 'ROLES', entityType: 'Role', entityId, newValues })
}
