import { normalizeLogin } from '../../core/text.ts'
import { type Account, inPlatformFile } from '../access/accounts.ts'
import { assertPassword, type PasswordHolder, WRONG_CREDENTIALS } from '../access/desktopSignIn.ts'
import { type Db, db } from '../db/connections.ts'
import { Refusal } from '../http/refusal.ts'

/**
 * An active administrator of the installation's company or of the platform. Both may set up the installation.
 */
export interface Administrator extends PasswordHolder {
  company_id: string | null
  name: string
  username: string | null
  email: string | null
  is_super_admin: number
}

/** The name and password that a user has entered. Without a name, the oldest administrator is meant. */
export interface Credentials {
  username?: unknown
  email?: unknown
  password?: unknown
}

/**
 * Finds the administrator to whom the name and the password belong. Wrong passwords lock the account as they
 * do at the sign-in.
 */
export function authenticateAdministrator(
  administrators: readonly Account<Administrator>[],
  claim: Credentials,
): Account<Administrator> {
  const wrong = () => new Refusal(WRONG_CREDENTIALS, { code: 'INVALID_CREDENTIALS' })
  const account = findByName(administrators, claim)
  if (!account || !claim.password) throw wrong()
  assertPassword(account, claim.password, wrong)
  return account
}

function findByName(administrators: readonly Account<Administrator>[], { username, email }: Credentials) {
  const name = normalizeLogin(username)
  const address = normalizeLogin(email)
  if (!name && !address) return administrators[0]
  const has = (column: 'username' | 'email', value: string) =>
    value ? administrators.find(({ row }) => normalizeLogin(row[column]) === value) : undefined
  // As at the sign-in, a user can enter his mail address as his name.
  return has('username', name) ?? has('email', address || name)
}

/** The oldest one comes first. */
export function companyAdministrators(companyId: string): Account<Administrator>[] {
  const holders = `SELECT held.user_id FROM user_roles held JOIN roles ON roles.id = held.role_id
    WHERE roles.code = 'COMPANY_ADMIN'`
  return administratorsIn(db, `company_id = ? AND is_super_admin IS NOT 1 AND id IN (${holders})`, companyId)
}

/** They are read from the platform file, if that is a separate file. */
export function platformAdministrators(): Account<Administrator>[] {
  const findIn = (file: Db) => administratorsIn(file, 'is_super_admin = 1')
  return inPlatformFile(findIn) ?? findIn(db)
}

function administratorsIn(file: Db, condition: string, ...params: string[]): Account<Administrator>[] {
  const rows = file.all<Administrator>(
    `SELECT id, company_id, name, username, email, is_super_admin, password_hash, failed_login_attempts, locked_until
     FROM users WHERE status = 'ACTIVE' AND ${condition} ORDER BY created_at`,
    ...params,
  )
  return rows.map((row) => ({ file, row }))
}
