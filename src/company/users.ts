import { VISIBLE_KEYS } from '../access/rights.ts'
import { db } from '../db/connections.ts'
import { OWN_GRANTS } from './grants.ts'

interface UserRow {
  id: string
  name: string
  username: string | null
  email: string | null
  phone: string | null
  avatar: string | null
  status: string
  last_login_at: string | null
  created_at: string
  is_super_admin: number
  role_id: string | null
  role_name: string | null
  role_code: string | null
}

export interface CompanyUser extends UserRow {
  is_company_admin: 0 | 1
  /** Permissions that are granted directly to the user. */
  direct_permissions: string[]
  /** All permissions of the user. */
  permissions: string[]
  permissions_count: number
}

interface Grant {
  user_id: string
  permission_id: string
}

/**
 * The users of a company, the oldest account first. A user with several roles is listed with that of an
 * administrator, or else with the first one.
 */
export function getCompanyUsers(companyId: string): CompanyUser[] {
  const rows = db.all<UserRow>(
    `SELECT user.id, user.name, user.username, user.email, user.phone, user.avatar, user.status,
       user.last_login_at, user.created_at, user.is_super_admin,
       role.id AS role_id, role.name AS role_name, role.code AS role_code
     FROM users user
     LEFT JOIN user_roles held ON held.user_id = user.id
     LEFT JOIN roles role ON role.id = held.role_id
     WHERE user.company_id = ?
     ORDER BY datetime(user.created_at), user.rowid, role.code IS 'COMPANY_ADMIN' DESC, held.rowid`,
    companyId,
  )
  const visible = db.all<{ id: string }>(VISIBLE_KEYS).map(({ id }) => id)
  const direct = keysByUser(companyId, OWN_GRANTS)
  const byRole = keysByUser(
    companyId,
    `SELECT held.user_id, granted.permission_id
     FROM user_roles held JOIN role_permissions granted ON granted.role_id = held.role_id`,
  )
  return firstRowOfEachUser(rows).map((user) => {
    const isCompanyAdmin = user.role_code === 'COMPANY_ADMIN'
    const directKeys = direct.get(user.id) ?? []
    const permissions =
      user.is_super_admin || isCompanyAdmin
        ? visible
        : [...new Set([...directKeys, ...(byRole.get(user.id) ?? [])])]
    return {
      ...user,
      is_company_admin: isCompanyAdmin ? 1 : 0,
      direct_permissions: directKeys,
      permissions,
      permissions_count: permissions.length,
    }
  })
}

function keysByUser(companyId: string, grants: string): Map<string, string[]> {
  const rows = db.all<Grant>(
    `SELECT user_id, permission_id FROM (${grants})
     WHERE user_id IN (SELECT id FROM users WHERE company_id = ?) AND permission_id IN (${VISIBLE_KEYS})`,
    companyId,
  )
  const keys = Map.groupBy(rows, ({ user_id }) => user_id)
  return new Map([...keys].map(([userId, held]) => [userId, held.map(({ permission_id }) => permission_id)]))
}

function firstRowOfEachUser(rows: UserRow[]): UserRow[] {
  return [...Map.groupBy(rows, ({ id }) => id).values()].flatMap(([first]) => first ?? [])
}

/** The id, if the user exists in the company's database. Platform users may be missing there. */
export function existingUserId(id: string | null | undefined): string | undefined {
  return db.cachedInTransaction(`user ${id}`, () =>
    db.get<{ id: string }>('SELECT id FROM users WHERE id = ?', id),
  )?.id
}
