import { randomUUID } from 'node:crypto'
import { VISIBLE_KEYS } from '../access/rights.ts'
import { type Db, db } from '../db/connections.ts'
import type { Permission } from '../db/permissionCatalogue.ts'
import { insertRow } from '../db/rows.ts'
import type { SqlClause } from '../db/sql.ts'
import { Refusal } from '../http/refusal.ts'

/** The owner of granted permissions: a role, or a user in addition to his roles. */
export type Holder = { role_id: string } | { user_id: string; company_id: string }
type HolderId = { role_id: string } | { user_id: string }

/**
 * The permissions that administrators can see and grant. `company.settings` is left out, because granting it
 * would have no effect: only administrators may change these settings.
 */
export function visiblePermissions(): Permission[] {
  return db.all<Permission>(
    `SELECT id, module, resource, action, name, description FROM permissions
     WHERE id IN (${VISIBLE_KEYS}) AND id <> 'company.settings' ORDER BY module, resource, action`,
  )
}

/** The permission keys of a request, without duplicates. Throws if one of them is unknown. */
export function readKeys(sent: unknown): string[] {
  if (!Array.isArray(sent)) throw new Refusal('قائمة الصلاحيات غير صالحة.')
  const knownKeys = new Set(db.all<{ id: unknown }>('SELECT id FROM permissions').map(({ id }) => id))
  if (!sent.every((key) => knownKeys.has(key))) throw new Refusal('تتضمن القائمة صلاحية غير معروفة.')
  return [...new Set<string>(sent)]
}

/** The permissions that are granted directly to a role or a user. */
export function grantedKeys(holder: HolderId): string[] {
  const { table, column, id } = grantsOf(holder)
  return db
    .all<{ key: string }>(
      `SELECT permission_id AS key FROM ${table} WHERE ${column} = ? ORDER BY permission_id`,
      id,
    )
    .map(({ key }) => key)
}

const grantsOf = (holder: HolderId) =>
  'role_id' in holder
    ? ({ table: 'role_permissions', column: 'role_id', id: holder.role_id } as const)
    : ({ table: 'user_permissions', column: 'user_id', id: holder.user_id } as const)

/** Replaces all permissions that are granted directly to a role or a user. */
export function replaceGrants(holder: Holder, keys: readonly string[]): void {
  const { table, column, id } = grantsOf(holder)
  db.run(`DELETE FROM ${table} WHERE ${column} = ?`, id)
  for (const permission_id of keys) insertRow(table, { id: randomUUID(), ...holder, permission_id })
}

/**
 * The permissions that a user has by his roles. Company administrators have all permissions, even if their role
 * was changed.
 */
export function roleKeys(userId: string): Set<string> {
  const held = 'SELECT role_id FROM user_roles WHERE user_id = ?'
  const rows = db.all<{ id: string }>(
    `SELECT id FROM permissions
     WHERE id IN (SELECT permission_id FROM role_permissions WHERE role_id IN (${held}))
       OR EXISTS (SELECT 1 FROM roles WHERE code = 'COMPANY_ADMIN' AND id IN (${held}))`,
    userId,
    userId,
  )
  return new Set(rows.map(({ id }) => id))
}

/** An SQL condition: a role of the user grants the same permission. */
const GIVEN_BY_ROLE = `EXISTS (
  SELECT 1 FROM user_roles held JOIN role_permissions granted ON granted.role_id = held.role_id
  WHERE held.user_id = user_permissions.user_id AND granted.permission_id = user_permissions.permission_id)`

/**
 * The permissions that are granted directly to users. Rows whose ids begin with "up_" are copies of role
 * permissions, which do not count while a role of the user grants the same.
 */
export const OWN_GRANTS = `SELECT user_id, permission_id FROM user_permissions
  WHERE NOT (id GLOB 'up_*' AND ${GIVEN_BY_ROLE})`

/**
 * Deletes copies of role permissions that no role of the user grants any more. Permissions that an
 * administrator has granted to the user directly remain.
 */
export function deleteObsoleteCopies(users: SqlClause, file: Db = db): void {
  file.run(
    `DELETE FROM user_permissions WHERE id GLOB 'up_*' AND user_id IN (${users.sql}) AND NOT ${GIVEN_BY_ROLE}`,
    ...users.params,
  )
}
