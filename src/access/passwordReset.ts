/** Lets users who have forgotten their password choose a new one by a link, from an e-mail or the console of the server. */
import { PRIMARY_ADMIN_ID } from '../../core/administrators.ts'
import { normalizeLogin, textOf } from '../../core/text.ts'
import { logAudit } from '../audit/recorder.ts'
import { type Db, db, onBothFiles } from '../db/connections.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import { Refusal } from '../http/refusal.ts'
import { findAccount, inPlatformFile } from './accounts.ts'
import { isRecent } from './lockout.ts'
import { type Addressee, resetLink, sendResetLink } from './mail.ts'
import { generateId, generateToken, passwordColumns, sha256, withNewHash } from './passwords.ts'
import { endSessions, fileOfUser } from './sessions.ts'
import { primaryAdminNames } from './signIn.ts'

const WINDOW_MS = 15 * 60_000
const MAX_REQUESTS = 3
const MIN_PASSWORD_LENGTH = 8
/** Mail addresses are never longer. */
const MAX_ADDRESS_LENGTH = 254

/**
 * The times of recent requests by client and mail address. The entry without a request for the longest time
 * comes first.
 */
const requests = new Map<string, number[]>()

/**
 * Sends a link for a new password to the owner of a mail address. The answer does not reveal whether there is
 * an account.
 */
export function requestPasswordReset(email: unknown, { ip }: { ip?: string } = {}): { success: true } {
  const address = normalizeLogin(email)
  if (address && address.length <= MAX_ADDRESS_LENGTH) {
    if (countRequest(`${ip || 'global'}_${address}`)) issueLinks(address)
    else console.warn(`[Security] Password reset rate limit exceeded for: ${address}`)
  }
  return { success: true }
}

/** Counts a request. Returns false if there were too many of late. */
function countRequest(key: string): boolean {
  const now = Date.now()
  const isCounted = (instant: number) => isRecent(instant, WINDOW_MS, now)
  for (const [silent, instants] of requests) {
    if (instants.some(isCounted)) break
    requests.delete(silent)
  }
  const recent = (requests.get(key) ?? []).filter(isCounted)
  if (recent.length >= MAX_REQUESTS) return false
  requests.delete(key)
  requests.set(key, [...recent, now])
  return true
}

interface Holder extends Addressee {
  id: string
  username: string | null
  status: string
  companyEmail: string | null
  is_super_admin: number
}

/**
 * A user may have accounts in several companies, so each account gets a link. The company file may lack platform
 * administrators.
 */
function accountsWhere(condition: string, ...params: string[]): Holder[] {
  const findIn = (file: Db) =>
    file.all<Holder>(
      `SELECT u.id, u.name, u.email, u.username, u.status, u.is_super_admin, c.name AS company, c.email AS companyEmail
       FROM users u LEFT JOIN companies c ON c.id = u.company_id WHERE ${condition}`,
      ...params,
    )
  const accounts = findIn(db)
  const isMissing = ({ id }: Holder) => accounts.every((account) => account.id !== id)
  const others = inPlatformFile(findIn)?.filter((other) => other.is_super_admin && isMissing(other))
  return [...accounts, ...(others ?? [])]
}

function issueLinks(address: string): void {
  const accounts = accountsWhere("u.email = ? COLLATE NOCASE AND c.status IS NOT 'DELETED'", address)
  for (const account of accounts) issueLink(account)
}

function issueLink(user: Holder): void {
  const token = createToken(user.id)
  // Send it after the response, so that the response time does not reveal who has an account. Log only the
  // code of an error, because its message may contain the address.
  setImmediate(() => {
    sendResetLink(user, token).catch(({ code }: { code?: string }) =>
      console.warn('[Security] Password reset mail could not be sent:', code ?? 'unknown error'),
    )
  })
}

/** Creates the token of a link, which replaces earlier links of the user. */
function createToken(userId: string): string {
  const token = generateToken()
  const file = fileOfUser(userId)
  file.transaction(() => {
    file.run(
      `UPDATE password_resets SET used_at = datetime('now') WHERE user_id = ? AND used_at IS NULL`,
      userId,
    )
    const expires_at = new Date(Date.now() + WINDOW_MS).toISOString()
    insertRow(
      'password_resets',
      { id: generateId(), user_id: userId, token: sha256(token), expires_at },
      file,
    )
  })
  return token
}

/**
 * A line for each account with this user name, mail address or id: the names with which its user signs in, a status that
 * forbids it, and a link. For the console of the server, whose user can read and change all data anyway.
 */
export function resetLinksFor(name: string): string[] {
  const id = primaryAdminNames().includes(normalizeLogin(name)) ? PRIMARY_ADMIN_ID : name
  const isNamed = 'u.id = ? OR u.username = ? COLLATE NOCASE OR u.email = ? COLLATE NOCASE'
  return accountsWhere(isNamed, id, name, name).map((account) => {
    const { username, status, company, companyEmail } = account
    const names = [company, companyEmail, username, status === 'ACTIVE' ? null : status]
    return `${names.filter(Boolean).join(', ')}: ${resetLink(createToken(account.id))}`
  })
}

/**
 * Like `resetPassword`, but derives the key in the background, so that other requests are answered meanwhile.
 */
export function resetPasswordInBackground(
  token: unknown,
  newPassword: unknown,
  from: string,
): Promise<{ success: true }> {
  const assertAllowed = () => readReset(token, newPassword)
  return withNewHash(newPassword, () => resetPassword(token, newPassword), { from, assertAllowed })
}

/** Sets a new password with a valid link, and ends all sessions of the account. */
export function resetPassword(token: unknown, newPassword: unknown): { success: true } {
  const { file, reset, password } = readReset(token, newPassword)
  const changes = passwordColumns(password)
  db.transaction(() => {
    onBothFiles((each) => updateRow('users', reset.user_id, changes, each), file)
    file.run(`UPDATE password_resets SET used_at = datetime('now') WHERE id = ?`, reset.id)
    endSessions({ userId: reset.user_id })
  })
  logAudit({
    companyId: reset.company_id,
    userId: reset.user_id,
    userName: reset.name,
    action: 'PASSWORD_RESET',
    module: 'AUTH',
    entityType: 'User',
    entityId: reset.user_id,
  })
  return { success: true }
}

/** Checks the link and the new password. */
function readReset(token: unknown, newPassword: unknown) {
  const given = textOf(token)
  if (!given || typeof newPassword !== 'string' || newPassword.length < MIN_PASSWORD_LENGTH)
    throw new Refusal('Token and a password of at least 8 characters are required.')

  const found = findAccount((file) =>
    file.get<{
      id: string
      user_id: string
      company_id: string | null
      name: string
      is_super_admin: number
    }>(
      `SELECT r.id, r.user_id, u.company_id, u.name, u.is_super_admin
       FROM password_resets r JOIN users u ON u.id = r.user_id
       WHERE r.token = ? AND r.used_at IS NULL AND datetime(r.expires_at) > datetime('now')`,
      sha256(given),
    ),
  )
  if (!found) throw new Refusal('Invalid or expired password reset link. Please request a new one.')
  return { file: found.file, reset: found.row, password: newPassword }
}
