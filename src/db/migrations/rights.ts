/** Lets migrations add the permissions that a new version has introduced. */
import type { Connection } from '../connection.ts'
import type { PermissionKey } from '../permissionCatalogue.ts'
import { insertIfMissing } from '../schema.ts'
import { inList } from '../sql.ts'

/** Permission keys with their descriptions. */
export type NewRights = Partial<Record<PermissionKey, string>>

export const ADMINISTRATOR = 'role_company_admin'
export const GENERAL_MANAGER = 'role_general_manager'
export const HR = 'role_hr'
export const PRODUCTION = 'role_production'

/**
 * Adds permissions and grants them to those of the given roles that exist, and to their users. A new database
 * has no roles yet. The seed creates them after the migrations and grants them all permissions they need.
 */
export function addRights(connection: Connection, rights: NewRights, roles: readonly string[]): void {
  for (const [id, description] of Object.entries(rights)) {
    const [module = '', resource = '', action = ''] = id.split('.')
    const name = `${action.toUpperCase()} ${resource.toUpperCase()} in ${module.toUpperCase()}`
    insertIfMissing(connection, 'permissions', { id, module, resource, action, name, description })
  }
  const keys = Object.keys(rights)
  for (const role_id of roles.filter((id) => connection.get('SELECT 1 FROM roles WHERE id = ?', id)))
    for (const key of keys)
      insertIfMissing(connection, 'role_permissions', {
        id: `rp_${role_id}_${key}`,
        role_id,
        permission_id: key,
      })
  copyToUsers(connection, keys)
}

/**
 * Copies the grants to the users of the roles. An error is only logged, because users have the permissions
 * of their roles anyway.
 */
function copyToUsers(connection: Connection, keys: readonly string[]): void {
  const { sql, params } = inList('granted.permission_id', keys)
  try {
    // The prefix "up_" marks copies, in contrast to permissions that an administrator has granted.
    connection.run(
      `INSERT OR IGNORE INTO user_permissions (id, company_id, user_id, permission_id)
       SELECT 'up_' || LOWER(HEX(RANDOMBLOB(6))), users.company_id, users.id, granted.permission_id
       FROM users
       JOIN user_roles held ON held.user_id = users.id
       JOIN role_permissions granted ON granted.role_id = held.role_id
       WHERE ${sql}`,
      ...params,
    )
  } catch (error) {
    console.error('Error syncing user permissions:', (error as Error).message)
  }
}
