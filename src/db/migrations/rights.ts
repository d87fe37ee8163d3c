import type { Connection } from '../connection.ts'
import type { PermissionKey } from '../permissionCatalogue.ts'
import { insertIfMissing } from '../schema.ts'
import { inList } from '../sql.ts'

/** New rights: the key of each and what it permits. */
export type NewRights = Partial<Record<PermissionKey, string>>

export const ADMINISTRATOR = 'role_company_admin'
export const GENERAL_MANAGER = 'role_general_manager'
export const HR = 'role_hr'
export const PRODUCTION = 'role_production'

/**
 * Adds rights and grants them to those of the roles that exist, and to their users. A new file has no roles yet:
 * the seed, which makes them after the migrations, grants them all.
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

/** Users have the rights of their roles in any case, so an upgrade does not fail for want of the copies. */
function copyToUsers(connection: Connection, keys: readonly string[]): void {
  const { sql, params } = inList('granted.permission_id', keys)
  try {
    // An id that begins with "up_" tells a copy from a right that an administrator gave.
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
