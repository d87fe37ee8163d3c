import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Db } from './connections.ts'
import type { PermissionsData } from './permissionCatalogue.ts'
import { insertIfMissing } from './schema.ts'

/** Accepts `db` and the connection of any file. */
type DbFile = Pick<Db, 'all' | 'run' | 'savepoint'>

let data: PermissionsData | undefined

function readData(): PermissionsData {
  data ??= JSON.parse(
    readFileSync(join(import.meta.dirname, 'permissionsData.json'), 'utf8'),
  ) as PermissionsData
  return data
}

/**
 * Adds missing permissions and system roles, and appoints an administrator in companies that have none.
 * Errors are logged and only undo the failed step.
 */
export function ensureRolesAndPermissions(file: DbFile): void {
  const wanted = readData()
  try {
    file.savepoint(() => addMissing(file, wanted))
  } catch (error) {
    console.warn('[Permissions] Warning while ensuring roles and permissions:', (error as Error).message)
    return
  }
  try {
    file.savepoint(() => appointAdministrators(file))
  } catch (error) {
    console.warn('[Permissions] Note in ensureAdminUserRoles:', (error as Error).message)
  }
}

function addMissing(file: DbFile, { permissions, roles, rolePermissions }: PermissionsData): void {
  const newKeys = permissions.filter((row) => insertIfMissing(file, 'permissions', { ...row }))
  const newRoles = roles.filter((row) => insertIfMissing(file, 'roles', { ...row }))
  const added = new Set([...newKeys, ...newRoles].map(({ id }) => id))
  // If role and permission both existed before, a missing grant was revoked by a user.
  for (const grant of rolePermissions)
    if (added.has(grant.role_id) || added.has(grant.permission_id))
      insertIfMissing(file, 'role_permissions', { ...grant })
}

/**
 * Makes the oldest active user without any rights the administrator of each company that has none. Other
 * users without rights are left as they are.
 */
function appointAdministrators(file: DbFile): void {
  const users = file.all<{ id: string; username: string | null }>(
    `SELECT id, username FROM (
       SELECT *, ROW_NUMBER() OVER (PARTITION BY company_id ORDER BY created_at, id) AS seniority
       FROM users
       WHERE company_id IS NOT NULL AND status = 'ACTIVE' AND COALESCE(is_super_admin, 0) = 0
         AND id NOT IN (SELECT user_id FROM user_roles)
         AND id NOT IN (SELECT user_id FROM user_permissions)
         AND company_id NOT IN (
           SELECT holder.company_id FROM users holder
           JOIN user_roles held ON held.user_id = holder.id
           JOIN roles ON roles.id = held.role_id
           WHERE roles.code = 'COMPANY_ADMIN' AND holder.company_id IS NOT NULL))
     WHERE seniority = 1`,
  )
  for (const { id, username } of users) {
    const { changes } = file.run(
      `INSERT INTO user_roles (id, user_id, role_id)
       SELECT ?, ?, id FROM roles WHERE code = 'COMPANY_ADMIN' AND company_id IS NULL LIMIT 1`,
      `ur_${Date.now().toString(36)}_${randomBytes(2).toString('hex')}`,
      id,
    )
    if (changes > 0)
      console.log(`[Permissions] Assigned COMPANY_ADMIN to unassigned company user ${username} (${id})`)
  }
}
