import { randomBytes } from 'node:crypto'
import type { Db } from './connections.ts'
import { holdsKey, PERMISSIONS, SYSTEM_ROLES } from './permissionCatalogue.ts'
import { insertIfMissing } from './schema.ts'

/** The company file through `db`, or any file through its connection. */
type DbFile = Pick<Db, 'all' | 'run' | 'savepoint'>

/**
 * Adds the rights and system roles that a file lacks, and gives a company without an administrator one. It never
 * raises; within a transaction it fails alone.
 */
export function ensureRolesAndPermissions(file: DbFile): void {
  try {
    file.savepoint(() => addMissing(file))
  } catch (error) {
    console.warn('[PermissionsSeed] Warning while ensuring roles and permissions:', (error as Error).message)
    return
  }
  try {
    file.savepoint(() => appointAdministrators(file))
  } catch (error) {
    console.warn('[PermissionsSeed] Note in ensureAdminUserRoles:', (error as Error).message)
  }
}

function addMissing(file: DbFile): void {
  const knownKeys = idsOf(file, 'permissions')
  const knownRoles = idsOf(file, 'roles')
  for (const { id, module, resource, action } of PERMISSIONS) {
    if (knownKeys.has(id)) continue
    const name = `${action.toUpperCase()} ${resource.toUpperCase()} in ${module.toUpperCase()}`
    const description = `Grants permission to ${action} ${resource} within ${module}`
    insertIfMissing(file, 'permissions', { id, module, resource, action, name, description })
  }

  const keys = [...idsOf(file, 'permissions')]
  for (const role of SYSTEM_ROLES) {
    const { code, name, description, tag } = role
    const role_id = `role_${code.toLowerCase()}`
    const isNew = !knownRoles.has(role_id)
    if (isNew) insertIfMissing(file, 'roles', { id: role_id, code, name, description, is_system: 1 })
    // Between a role and a right that were both there, a missing grant is one that somebody has taken back.
    for (const key of keys) {
      if ((isNew || !knownKeys.has(key)) && holdsKey(role, key)) {
        insertIfMissing(file, 'role_permissions', { id: `rp_${tag}_${key}`, role_id, permission_id: key })
      }
    }
  }
}

function idsOf(file: DbFile, table: 'permissions' | 'roles'): Set<string> {
  return new Set(file.all<{ id: string }>(`SELECT id FROM ${table}`).map(({ id }) => id))
}

/**
 * Where nobody has ever been put in charge of a company, its oldest active user is, if nothing else was meant for
 * that user. Whoever else has no rights has none on purpose.
 */
function appointAdministrators(file: DbFile): void {
  const users = file.all<{ id: string; username: string | null }>(
    `SELECT id, username FROM (
       SELECT *, ROW_NUMBER() OVER (PARTITION BY company_id ORDER BY created_at, id) AS seniority
       FROM users
       WHERE company_id IS NOT NULL AND status = 'ACTIVE' AND COALESCE(is_super_admin, 0) = 0)
     WHERE seniority = 1
       AND id NOT IN (SELECT user_id FROM user_roles)
       AND id NOT IN (SELECT user_id FROM user_permissions)
       AND company_id NOT IN (
         SELECT holder.company_id FROM users holder
         JOIN user_roles held ON held.user_id = holder.id
         JOIN roles ON roles.id = held.role_id
         WHERE roles.code = 'COMPANY_ADMIN' AND holder.company_id IS NOT NULL)`,
  )
  for (const { id, username } of users) {
    const { changes } = file.run(
      `INSERT INTO user_roles (id, user_id, role_id)
       SELECT ?, ?, id FROM roles WHERE code = 'COMPANY_ADMIN' AND company_id IS NULL LIMIT 1`,
      `ur_${Date.now().toString(36)}_${randomBytes(2).toString('hex')}`,
      id,
    )
    if (changes > 0)
      console.log(`[PermissionsSeed] Assigned COMPANY_ADMIN to unassigned company user ${username} (${id})`)
  }
}
