import { PRIMARY_ADMIN_ID } from '../../../core/administrators.ts'
import { normalizeLogin } from '../../../core/text.ts'
import { primaryAdminNames } from '../../access/signIn.ts'
import type { SessionUser } from '../../access/types.ts'
import { centralDb } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'

export interface FailedSignIn {
  id: string
  ip_address: string
  username: string | null
  attempt_time: string
  success: 0
}

/** The latest refused sign-ins to the back office, under any user name. */
export const getRecentFailedLogins = (): FailedSignIn[] =>
  centralDb.all(
    `SELECT id, ip_address, username, attempt_time, success FROM admin_login_attempts
     WHERE success = 0 ORDER BY datetime(attempt_time) DESC, rowid DESC LIMIT 10`,
  )

export interface LastSignIn {
  ip_address: string
  attempt_time: string
}

/**
 * Considers only sign-ins under the account's own names. A colleague's later sign-in would otherwise hide
 * that of an intruder.
 */
export function lastSignInOf({ id, username, email, last_login_at }: SessionUser): LastSignIn | null {
  const builtIn = id === PRIMARY_ADMIN_ID ? primaryAdminNames() : []
  const named = inList('username', [username, email, ...builtIn].map(normalizeLogin).filter(Boolean))
  const last = centralDb.get<LastSignIn>(
    `SELECT ip_address, attempt_time FROM admin_login_attempts
     WHERE success = 1 AND ${named.sql} ORDER BY datetime(attempt_time) DESC, rowid DESC LIMIT 1`,
    ...named.params,
  )
  return last ?? (last_login_at ? { ip_address: '127.0.0.1', attempt_time: last_login_at } : null)
}
