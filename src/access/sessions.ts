import { centralDb, type Db, db, onBothFiles } from '../db/connections.ts'
import { closeInvalidStreams } from '../http/events.ts'
import { type Account, findAccount, inEitherFile } from './accounts.ts'
import { isOnlyCopy } from './companyCopies.ts'
import { generateId, generateToken } from './passwords.ts'
import { backOfficeRights, permissionsOf, rolesOf } from './rights.ts'
import type { Company, DisabledSession, SessionDetails, SessionUser } from './types.ts'

/** Cookies with the session token: one for the application, one for the back office. */
export const SESSION_COOKIE = 'reduveroz_oveva'
export const ADMIN_SESSION_COOKIE = 'qorvelium_superadmin_session'

export const ACCOUNT_DISABLED = 'تم تعطيل هذا الحساب من قبل إدارة المنصة المركزية. يرجى مراجعة المسؤول العام.'

/** Company statuses in which only platform administrators can work there. */
export const CLOSED_COMPANY = ['SUSPENDED', 'DISABLED', 'ARCHIVED']

/**
 * The time after which an unused session expires: 30 days if the user asked to be remembered, otherwise one
 * day. Sessions of the back office have a lifetime in minutes, which is counted from the sign-in.
 */
type Lifetime = { days: 1 | 30; minutes?: never } | { minutes: number; days?: never }

export type NewSession = Lifetime & {
  id?: string
  user: Pick<SessionUser, 'id' | 'company_id'>
  ipAddress?: string | null
  userAgent?: string | null
}

/** Opens a session in the file that is authoritative for the user. Its token is the only credential. */
export function openSession({ id = generateId(), user, ipAddress, userAgent, ...lifetime }: NewSession): {
  token: string
  expiresAt: string
} {
  const token = generateToken()
  const minutes = lifetime.minutes ?? lifetime.days * 1440
  const expiresAt = new Date(Date.now() + minutes * 60_000).toISOString()
  fileOfUser(user.id).run(
    `INSERT INTO sessions (id, user_id, company_id, token, ip_address, user_agent, expires_at, last_active_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, datetime('now'))`,
    id,
    user.id,
    user.company_id,
    token,
    ipAddress,
    userAgent,
    expiresAt,
  )
  return { token, expiresAt }
}

/** Selects sessions by exactly one of the three. */
type SessionOwner =
  | { token: string; userId?: never; companyId?: never }
  | { userId: string; except?: string | null; token?: never; companyId?: never }
  | { companyId: string; token?: never; userId?: never }

/**
 * Ends a session, or all sessions of a user or a company, in both files. `except` keeps one session of the
 * user.
 */
export function endSessions({ token, userId, companyId, ...kept }: SessionOwner): void {
  const except = 'except' in kept ? (kept.except ?? '') : ''
  const end = (column: string, value: string, deciding?: Db) =>
    onBothFiles(
      (file) => file.run(`DELETE FROM sessions WHERE ${column} = ? AND token <> ?`, value, except),
      deciding,
    )
  if (token) end('token', token, findSession(token)?.file)
  else if (userId) end('user_id', userId, fileOfUser(userId))
  else if (companyId) end('company_id', companyId, centralDb)
  closeInvalidStreams()
}

/** The file that is authoritative for a user. */
export function fileOfUser(id: string): Db {
  return findUser(id)?.file ?? db
}

interface Session {
  user_id: string
  company_id: string | null
  is_super_admin: number
  /** Minutes since the session was last extended. */
  minutes: number
}

/** An SQL expression for the last recorded use of a session. Not every use is recorded. */
const LAST_USE = "COALESCE(NULLIF(last_active_at, ''), created_at)"

/** Sessions are extended at most this often, so that not every request has to write. */
const RENEWAL_MINUTES = 60

/** Finds a session that has not expired, in the file that is authoritative for its user. */
function findSession(token: string): Account<Session> | undefined {
  return findAccount((file) =>
    file.get(
      `SELECT user_id, company_id, (SELECT is_super_admin FROM users WHERE id = user_id) AS is_super_admin,
         (julianday('now') - julianday(${LAST_USE})) * 1440 AS minutes
       FROM sessions WHERE token = ? AND datetime(expires_at) > datetime('now')`,
      token,
    ),
  )
}

/** Whether a session has ended because it was not used, and not because a user or a restore has ended it. */
export const hasExpired = (token: string | undefined): boolean =>
  inEitherFile((file) =>
    file.get("SELECT 1 FROM sessions WHERE token = ? AND datetime(expires_at) <= datetime('now')", token),
  ) !== undefined

/** Whether a token is still valid. Unlike `getSession`, this does not count as activity of the user. */
export function isSessionOpen(token: string | null | undefined): boolean {
  const session = token ? findSession(token) : undefined
  const user = session && findUser(session.row.user_id)
  if (user?.row.status !== 'ACTIVE') return false
  const { company_id } = user.row
  const company = company_id && user.file.get('SELECT status FROM companies WHERE id = ?', company_id)
  return !company || !CLOSED_COMPANY.includes(String(company.status))
}

/**
 * Finds the signed-in user of a token. Null if the token is invalid. If the account was disabled, it ends the
 * session and returns the reason.
 */
export function getSession(token: string | null | undefined): SessionDetails | DisabledSession | null {
  if (!token) return null
  const session = findSession(token)
  const account = session && findUser(session.row.user_id)
  // Ignore a copy that still exists after the original session has ended in the authoritative file.
  if (!account || account.file !== session?.file) return null

  const { file, row: user } = account
  if (user.status !== 'ACTIVE') {
    endSessions({ token })
    return { disabled: true, message: ACCOUNT_DISABLED }
  }
  if (user.is_super_admin) return endIfIdle(file, user.id, token) ? null : detailsOf(account)
  const details = detailsOf(account)
  if (CLOSED_COMPANY.includes(details.company?.status ?? '')) return null
  if (user.company_id && isOnlyCopy(user.company_id)) return null
  if (session.row.minutes > RENEWAL_MINUTES) renew(file, token)
  return details
}

/** Extends a session by its original lifetime. */
function renew(file: Db, token: string): void {
  try {
    const lifetime = `julianday(expires_at) - julianday(${LAST_USE})`
    const end = `strftime('%Y-%m-%dT%H:%M:%fZ', julianday(datetime('now')) + ${lifetime})`
    const sql = `UPDATE sessions SET expires_at = ${end}, last_active_at = datetime('now') WHERE token = ?`
    onBothFiles((each) => each.run(sql, token), file)
  } catch (error) {
    // The next request tries again. The current one continues normally.
    console.warn('[Sessions] A session was not renewed:', (error as Error).message)
  }
}

export function getUserSessionDetails(userId: string): SessionDetails | null {
  const account = findUser(userId)
  return account ? detailsOf(account) : null
}

function findUser(id: string): Account<SessionUser> | undefined {
  return findAccount((file) =>
    file.get<SessionUser>(
      `SELECT id, company_id, name, username, email, phone, avatar, status, is_super_admin,
         is_primary_super_admin, company_access_scope, last_login_at, created_at
       FROM users WHERE id = ?`,
      id,
    ),
  )
}

function detailsOf({ file, row: user }: Account<SessionUser>): SessionDetails {
  const company = user.company_id
    ? file.get<Company>('SELECT * FROM companies WHERE id = ?', user.company_id)
    : undefined
  const roles = rolesOf(file, user.id)
  const permissions = permissionsOf(file, user, roles)
  Object.assign(user, user.is_super_admin ? backOfficeRights(file, user) : {}, { roles, permissions })
  return { user, company: company ?? null, roles, permissions }
}

/**
 * Ends the session of a platform administrator after too long without activity. Otherwise records his
 * activity.
 */
function endIfIdle(file: Db, userId: string, token: string): boolean {
  try {
    const idle = file.get<{ minutes: number | null }>(
      `SELECT (julianday('now') - julianday(${LAST_USE})) * 1440 AS minutes FROM sessions WHERE token = ?`,
      token,
    )
    if ((idle?.minutes ?? 0) > idleLimit(file, userId)) {
      endSessions({ token })
      return true
    }
    file.run(`UPDATE sessions SET last_active_at = datetime('now') WHERE token = ?`, token)
  } catch {
    // An error here must not lock administrators out of the platform.
  }
  return false
}

/** The minutes without a request after which a platform administrator is signed out. */
function idleLimit(file: Db, userId: string): number {
  if (backOfficeSetting(file, userId, 'inactivity_logout_enabled') !== '1') return Infinity
  const minutes = Number.parseInt(backOfficeSetting(file, userId, 'inactivity_timeout_minutes') || '30', 10)
  return minutes > 0 ? minutes : Infinity
}

/** A platform administrator's own setting, or else that of the primary administrator. */
export function backOfficeSetting(file: Db, userId: string, key: string): string | null | undefined {
  return file.get<{ setting_value: string | null }>(
    `SELECT setting_value FROM superadmin_settings
     WHERE setting_key = ? AND user_id IN (?, 'user_superadmin') ORDER BY user_id = ? DESC LIMIT 1`,
    key,
    userId,
    userId,
  )?.setting_value
}

/** The text of a Set-Cookie header. An empty token with a `maxAge` of 0 deletes the cookie. */
export function sessionCookie(
  name: string,
  token: string,
  { maxAge, secure }: { maxAge?: number; secure?: boolean } = {},
): string {
  const age = maxAge === undefined ? '' : `; Max-Age=${maxAge}`
  return `${name}=${encodeURIComponent(token)}; Path=/${age}; HttpOnly; SameSite=Lax${secure ? '; Secure' : ''}`
}
