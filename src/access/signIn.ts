/**
 * Sign-in by a user name or mail address alone (`auth/login`). The sign-in page also asks for the company: see
 * `desktopSignIn.ts`. Both count and lock accounts by the functions in this file.
 */
import { PRIMARY_ADMIN_ID } from '../../core/administrators.ts'
import { normalizeLogin, textOf } from '../../core/text.ts'
import { logAudit } from '../audit/recorder.ts'
import { type Db, db } from '../db/connections.ts'
import { Refusal } from '../http/refusal.ts'
import { type Account, BLOCKED_STATUSES, effectiveStatus, findAccount, inPlatformFile } from './accounts.ts'
import { isOnlyCopy } from './companyCopies.ts'
import { deletedCompanyRefusal, isDeleted } from './deletedCompanies.ts'
import { assertNotGuessing, recordWrongPassword } from './guessing.ts'
import { afterFailure, type FailureCount, minutesLeft } from './lockout.ts'
import { verifyPassword, withKeys } from './passwords.ts'
import { ACCOUNT_DISABLED, endSessions, getUserSessionDetails, openSession } from './sessions.ts'
import type { SessionDetails } from './types.ts'

const INCOMPLETE = 'Email or username and password are required.'
const WRONG_PASSWORD = 'Invalid email or password.'

/** Each account with the same user name costs a key derivation. */
const MAX_ACCOUNTS_WITH_NAME = 10

/** The unchecked input of a sign-in, with the client's address and browser. */
export interface SignInRequest {
  username?: unknown
  email?: unknown
  identifier?: unknown
  password?: unknown
  rememberMe?: unknown
  ipAddress?: string | null
  userAgent?: string | null
}

export interface SignInResult extends SessionDetails {
  token: string
  expiresAt: string
}

/** The columns of an account that signing in needs. */
export interface UserRow {
  id: string
  company_id: string | null
  name: string
  status: string
  is_super_admin: number
  password_hash: string | null
  failed_login_attempts: number
  locked_until: string | null
}

/**
 * Like `login`, but derives the keys for the password in the background, so that other requests are answered
 * meanwhile.
 */
export function loginInBackground(request: SignInRequest): Promise<SignInResult> {
  const hashes = accountsNamed(nameIn(request)).map(({ row }) => row.password_hash)
  return withKeys(request.password, hashes, () => login(request), {
    from: request.ipAddress,
    assertAllowed: () => accountsToTry(request),
  })
}

/**
 * The accounts on which the password may be tried. Throws if the user is refused regardless of the password.
 */
function accountsToTry(request: SignInRequest): Account<UserRow>[] {
  const name = nameIn(request)
  if (!name) throw new Refusal(INCOMPLETE)
  assertNotGuessing(request.ipAddress)
  const accounts = accountsNamed(name)
  const [only, ...namesakes] = accounts
  if (only && namesakes.length === 0) assertUsable(only.row)
  return accounts
}

const nameIn = ({ username, email, identifier }: SignInRequest): string =>
  textOf(username || email || identifier)

export function login(request: SignInRequest): SignInResult {
  const { password, ipAddress, userAgent } = request
  if (typeof password !== 'string' || !password) throw new Refusal(INCOMPLETE)
  const account = verifiedAccount(accountsToTry(request), password, ipAddress)
  const { row: user } = account
  assertCompanyOpen(account)
  recordSignIn(account)
  const session = openSession({ user, days: request.rememberMe === true ? 30 : 1, ipAddress, userAgent })
  logAudit({
    companyId: user.company_id,
    userId: user.id,
    userName: user.name,
    action: 'LOGIN',
    module: 'AUTH',
    entityType: 'User',
    entityId: user.id,
    ipAddress,
    userAgent,
  })
  return { ...session, ...(getUserSessionDetails(user.id) as SessionDetails) }
}

export function recordSignIn({ file, row }: Account<{ id: string }>): void {
  file.run(
    `UPDATE users SET last_login_at = datetime('now'), updated_at = datetime('now'),
       failed_login_attempts = 0, locked_until = NULL
     WHERE id = ?`,
    row.id,
  )
}

/** Names of the built-in primary administrator. They stay valid after his account is renamed. */
export const primaryAdminNames = (): string[] =>
  ['superadmin', ...(process.env.QORVELIUM_SUPERADMIN_ALIASES ?? '').split(',')]
    .map(normalizeLogin)
    .filter(Boolean)

/**
 * Finds the accounts that a sign-in name may mean. A mail address means its owner. User names are unique only
 * within a company, so several users may be called "admin"; if there are too many, they have to sign in with
 * their mail address.
 */
function accountsNamed(name: string): Account<UserRow>[] {
  const accountIdsIn = (file: Db) => {
    return file.all<{ id: string; is_super_admin: number; by_email: number }>(
      `SELECT id, is_super_admin, email = ? COLLATE NOCASE AND email LIKE '%@%' AS by_email FROM users
       WHERE email = ? COLLATE NOCASE OR username = ? COLLATE NOCASE OR (id = ? AND ?)
       ORDER BY id = ?`,
      name,
      name,
      name,
      PRIMARY_ADMIN_ID,
      primaryAdminNames().includes(normalizeLogin(name)),
      PRIMARY_ADMIN_ID,
    )
  }
  // Users of the company come from its own file. A platform administrator may have the same name.
  const companyRows = accountIdsIn(db)
  const platformRows = (inPlatformFile(accountIdsIn) ?? []).filter(
    (other) =>
      (companyRows.length === 0 || other.is_super_admin) && !companyRows.some(({ id }) => id === other.id),
  )
  const rows = [...companyRows, ...platformRows]
  const byEmail = rows.filter((row) => row.by_email)
  const matching = byEmail.length > 0 ? byEmail : rows.slice(0, MAX_ACCOUNTS_WITH_NAME)
  return matching.flatMap(({ id }) => findUserRow(id) ?? [])
}

/** The columns of a `UserRow`. */
export const USER_COLUMNS =
  'id, company_id, name, status, is_super_admin, password_hash, failed_login_attempts, locked_until'

function findUserRow(id: string): Account<UserRow> | undefined {
  const account = findAccount((file) =>
    file.get<UserRow>(`SELECT ${USER_COLUMNS} FROM users WHERE id = ?`, id),
  )
  return account && { ...account, row: { ...account.row, status: effectiveStatus(account.row) } }
}

/**
 * Finds the account to which the password belongs. A wrong password counts against every account on which it
 * was tried, and against the client's address, so that an account with the same name cannot hide attempts to
 * guess another one's password.
 */
function verifiedAccount(
  accounts: Account<UserRow>[],
  password: string,
  ipAddress: string | null | undefined,
): Account<UserRow> {
  const opens = ({ row }: Account<UserRow>) => verifyPassword(password, row.password_hash)
  const isUnlocked = ({ row }: Account<UserRow>) => minutesLeft(row.locked_until, Date.now()) === 0
  const tried = accounts.length > 1 ? accounts.filter(isUnlocked) : accounts
  const [only] = accounts.length === 1 ? accounts : []
  const account = only ?? tried.filter(isActive).find(opens) ?? tried.find(opens)
  if (account) {
    assertUsable(account.row)
    if (!only || opens(account)) return account
  }
  recordWrongPassword(ipAddress)
  const locks = tried.map((one) => countFailure(one).lockedUntil)
  const locked = 'تم قفل الحساب مؤقتاً لمدة 15 دقيقة بعد 5 محاولات دخول خاطئة.'
  throw new Refusal(only && locks[0] ? locked : WRONG_PASSWORD)
}

function assertUsable({ status, locked_until }: UserRow): void {
  if (BLOCKED_STATUSES.includes(status)) throw new Refusal(ACCOUNT_DISABLED, { code: 'USER_DISABLED' })
  const minutes = minutesLeft(locked_until, Date.now())
  if (minutes > 0)
    throw new Refusal(`تم قفل الحساب مؤقتاً لكثرة المحاولات الخاطئة. يرجى المحاولة بعد ${minutes} دقيقة.`)
}

/** Two accounts can share name and password: a blocked one must not block the other. */
function isActive({ file, row: { status, company_id } }: Account<UserRow>): boolean {
  const sql = "SELECT 1 FROM companies WHERE id = ? AND status = 'ACTIVE'"
  return status === 'ACTIVE' && (!company_id || file.get(sql, company_id) !== undefined)
}

/**
 * Counts a wrong password against an account, and locks it after too many. Failures of the same caller on
 * other accounts count towards the lock too.
 */
export function countFailure(
  { file, row }: Account<Pick<UserRow, 'id' | 'failed_login_attempts'>>,
  otherFailuresOfCaller = 0,
): FailureCount {
  const now = Date.now()
  const failure = {
    ...afterFailure(otherFailuresOfCaller, now),
    ...afterFailure(row.failed_login_attempts, now),
  }
  file.run(
    `UPDATE users SET failed_login_attempts = ?, locked_until = COALESCE(?, locked_until),
       updated_at = datetime('now')
     WHERE id = ?`,
    failure.count,
    failure.lockedUntil,
    row.id,
  )
  return failure
}

function assertCompanyOpen({ file, row: { company_id } }: Account<UserRow>): void {
  if (!company_id) return
  if (isDeleted(company_id)) throw deletedCompanyRefusal()
  const company = file.get<{ status: string }>('SELECT status FROM companies WHERE id = ?', company_id)
  if (!company) throw new Refusal('Associated company not found.')
  if (company.status === 'SUSPENDED')
    throw new Refusal('Your organization account has been suspended by the platform administrator.')
  if (company.status === 'DISABLED' || company.status === 'ARCHIVED')
    throw new Refusal('Your organization account is inactive.')
  if (isOnlyCopy(company_id))
    throw new Refusal("Your company's data is in another folder. Open it again in the setup of this server.")
}

/** Ends a session. An unknown token is no error. */
export function logout(token: string | null): void {
  if (!token) return
  const session = findAccount((file) =>
    file.get<{ user_id: string; company_id: string | null; name: string; is_super_admin: number }>(
      `SELECT s.user_id, s.company_id, u.name, u.is_super_admin
       FROM sessions s JOIN users u ON u.id = s.user_id WHERE s.token = ?`,
      token,
    ),
  )?.row
  if (!session) return
  endSessions({ token })
  logAudit({
    companyId: session.company_id,
    userId: session.user_id,
    userName: session.name,
    action: 'LOGOUT',
    module: 'AUTH',
    entityType: 'User',
    entityId: session.user_id,
  })
}

/**
 * An SQL condition that leaves out placeholders for a company that is not set up yet. It expects the
 * companies row as c.
 */
export const REGISTERED_COMPANY = `c.id <> 'system' AND c.status <> 'DELETED' AND c.name <> 'Starter Shop'
  AND COALESCE(c.email, '') NOT LIKE 'starter_%@starter.invalid'`

export const REAL_COMPANY = `${REGISTERED_COMPANY} AND c.status = 'ACTIVE'`

export type SavedIdentity =
  | { valid: false; reason: 'MISSING_PARAMS' | 'COMPANY_NOT_FOUND' | 'USER_NOT_FOUND' }
  | { valid: true; company: { id: string; name: string; email: string | null }; username: string | null }

/** Whether the company and the user still exist that a sign-in page has remembered. */
export function validateSavedIdentity(saved: { companyEmail?: unknown; username?: unknown }): SavedIdentity {
  const companyName = normalizeLogin(saved.companyEmail)
  const userName = normalizeLogin(saved.username)
  if (!companyName || !userName) return { valid: false, reason: 'MISSING_PARAMS' }

  const company = db.get<{ id: string; name: string; email: string | null }>(
    `SELECT c.id, c.name, c.email FROM companies c
     WHERE (c.email = ? COLLATE NOCASE OR c.slug = ?) AND ${REAL_COMPANY}
     ORDER BY datetime(c.created_at), c.rowid LIMIT 1`,
    companyName,
    companyName,
  )
  if (!company) return { valid: false, reason: 'COMPANY_NOT_FOUND' }
  const user = db.get<{ username: string | null }>(
    `SELECT username FROM users
     WHERE company_id = ? AND status = 'ACTIVE' AND (username = ? COLLATE NOCASE OR email = ? COLLATE NOCASE)`,
    company.id,
    userName,
    userName,
  )
  return user ? { valid: true, company, username: user.username } : { valid: false, reason: 'USER_NOT_FOUND' }
}
