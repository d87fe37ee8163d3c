import { PRIMARY_ADMIN_ID } from '../../../core/administrators.ts'
import { type Account, findAccount } from '../../access/accounts.ts'
import { primaryAdminNames, USER_COLUMNS, type UserRow } from '../../access/signIn.ts'

/**
 * Finds an administrator by user name or mail address. An account that has this name itself comes before the
 * built-in administrator, who also signs in under `primaryAdminNames`.
 */
export function findAdministratorByLogin(name: string): Account<UserRow> | undefined {
  const named = '(username = ? COLLATE NOCASE OR email = ? COLLATE NOCASE) IS TRUE'
  return findAccount((file) =>
    file.get<UserRow>(
      `SELECT ${USER_COLUMNS} FROM users
       WHERE is_super_admin = 1 AND (${named} OR (id = ? AND ?)) ORDER BY ${named} DESC LIMIT 1`,
      name,
      name,
      PRIMARY_ADMIN_ID,
      primaryAdminNames().includes(name),
      name,
      name,
    ),
  )
}
