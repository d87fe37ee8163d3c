/**
 * The sign-in to the administrators' console. Repeated failures block the address from which they come and
 * lock the account that was named last.
 */
import { normalizeLogin } from '../../../core/text.ts'
import type { Account } from '../../access/accounts.ts'
import { minutesLeft } from '../../access/lockout.ts'
import { verifyPassword, withKeys } from '../../access/passwords.ts'
import { backOfficeSetting, endSessions, getUserSessionDetails, openSession } from '../../access/sessions.ts'
import type { UserRow } from '../../access/signIn.ts'
import { countFailure, recordSignIn } from '../../access/signIn.ts'
import type { SessionDetails, SessionUser } from '../../access/types.ts'
import { logSuperAdminAudit } from '../../audit/backOffice.ts'
import { newRowId } from '../../db/codes.ts'
import { centralDb, type Db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { findAdministratorByLogin } from './administrators.ts'
import {
  type Attempt,
  hasSignedInFrom,
  MAX_FAILURES_OF_ADDRESS,
  recentFailures,
  recordFailure,
  recordSuccess,
} from './attempts.ts'

const DEFAULT_SESSION_MINUTES = 1440

export type SignedInAdministrator = Pick<
  SessionUser,
  | 'id'
  | 'name'
  | 'email'
  | 'username'
  | 'is_super_admin'
  | 'is_primary_super_admin'
  | 'company_access_scope'
  | 'admin_permissions'
  | 'assigned_company_ids'
>

export interface AdministratorSession {
  token: string
  expiresAt: string
  timeoutMinutes: number
  user: SignedInAdministrator
}

/** Like `loginAdmin`, but other requests are served while the password is checked. */
export async function loginAdminInBackground(ctx: Ctx): Promise<AdministratorSession> {
  const name = readLoginName(ctx)
  const administrator = findAdministratorByLogin(name)
  const hashes = administrator ? [administrator.row.password_hash] : hashesOfCompanyUsers(name)
  const whoAndWhere = `${JSON.stringify(name.slice(0, 100))} from ${ctx.ipAddress}`
  try {
    const session = await withKeys(ctx.body.password, hashes, () => loginAdmin(ctx), {
      from: ctx.ipAddress,
      assertAllowed: () => checkAttempt(ctx),
    })
    console.log(`[BackOffice] Signed in: ${whoAndWhere}`)
    return session
  } catch (error) {
    console.warn(`[BackOffice] Sign-in refused: ${whoAndWhere}, ${(error as Refusal).code}`)
    throw error
  }
}

const readLoginName = ({ body }: Ctx): string =>
  [body.username, body.email, body.identifier].map(normalizeLogin).find(Boolean) ?? ''

/**
 * Checks everything but the password: missing fields, too many failures from the address, a locked or
 * inactive account. The account is undefined if no administrator has the name.
 */
function checkAttempt(ctx: Ctx) {
  const { password } = ctx.body
  const attempt: Attempt = { address: ctx.ipAddress, name: readLoginName(ctx) }
  if (!attempt.name || typeof password !== 'string' || !password)
    throw refusal(401, 'MISSING_FIELDS', 'اسم المستخدم/البريد الإلكتروني وكلمة المرور مطلوبة.')

  const failures = recentFailures(attempt.address)
  if (failures >= MAX_FAILURES_OF_ADDRESS)
    throw refusal(
      429,
      'RATE_LIMIT_EXCEEDED',
      'تم تجاوز الحد الأقصى لمحاولات تسجيل الدخول الخاطئة (5 محاولات). تم تفعيل الحظر المؤقت لمدة 15 دقيقة.',
    )
  const account = findAdministratorByLogin(attempt.name)
  if (account) assertUsable(account, attempt)
  return { attempt, password, failures, account }
}

export function loginAdmin(ctx: Ctx): AdministratorSession {
  const { attempt, password, failures, account } = checkAttempt(ctx)
  if (!account) throw refuseNonAdministrator(attempt, password, failures)
  if (!verifyPassword(password, account.row.password_hash)) {
    recordFailure(attempt)
    countFailure(account, failures)
    throw wrongPassword(failures)
  }
  recordSuccess(attempt)
  return openAdministratorSession(account, ctx)
}

const refusal = (status: number, code: string, message: string) => new Refusal(message, { status, code })

function wrongPassword(earlierFailures: number): Refusal {
  const left = MAX_FAILURES_OF_ADDRESS - earlierFailures - 1
  const notice = left > 0 ? ` (متبقي ${left} محاولات قبل الإيقاف المؤقت)` : ''
  return refusal(401, 'INVALID_CREDENTIALS', `بيانات تسجيل الدخول غير صحيحة.${notice}`)
}

/**
 * A company user with the right password is told that his account has no access here. Others get the usual
 * refusal.
 */
function refuseNonAdministrator(attempt: Attempt, password: string, failures: number): Refusal {
  const isKnown = hashesOfCompanyUsers(attempt.name).some((hash) => verifyPassword(password, hash))
  recordFailure(attempt)
  return isKnown
    ? refusal(403, 'UNAUTHORIZED_ACCOUNT', 'هذا الحساب غير مصرح له بالدخول إلى لوحة الإدارة المركزية.')
    : wrongPassword(failures)
}

/** At most five hashes, because many companies have an "admin" and each check costs a key derivation. */
function hashesOfCompanyUsers(name: string): (string | null)[] {
  return centralDb
    .all<{ password_hash: string | null }>(
      `SELECT password_hash FROM users
       WHERE COALESCE(is_super_admin, 0) = 0 AND (username = ? COLLATE NOCASE OR email = ? COLLATE NOCASE)
       ORDER BY email = ? COLLATE NOCASE DESC LIMIT 5`,
      name,
      name,
      name,
    )
    .map(({ password_hash }) => password_hash)
}

/**
 * A locked account still admits its owner at addresses where he has signed in before. Otherwise a stranger
 * could lock him out by guessing.
 */
function assertUsable({ file, row: { id, locked_until, status } }: Account<UserRow>, attempt: Attempt): void {
  const minutes = minutesLeft(locked_until, Date.now())
  if (minutes > 0 && !hasSignedInFrom(attempt.address, [attempt.name, ...namesOf(file, id)]))
    throw refusal(
      429,
      'ACCOUNT_LOCKED',
      `تم إيقاف الحساب مؤقتاً لأسباب أمنية. يرجى المحاولة بعد ${minutes} دقيقة.`,
    )
  if (status !== 'ACTIVE')
    throw refusal(401, 'ACCOUNT_DISABLED', 'حساب المسؤول الرئيسي غير نشط أو تم تعطيله.')
}

function namesOf(file: Db, id: string): string[] {
  const names = file.get<{ username: string | null; email: string | null }>(
    'SELECT username, email FROM users WHERE id = ?',
    id,
  )
  return [names?.username, names?.email].map(normalizeLogin)
}

function openAdministratorSession(
  account: Account<UserRow>,
  { ipAddress, clientTimezone }: Ctx,
): AdministratorSession {
  const { file, row } = account
  recordSignIn(account)
  const set = Number.parseInt(backOfficeSetting(file, row.id, 'session_timeout_minutes') ?? '', 10)
  const minutes = set > 0 ? set : DEFAULT_SESSION_MINUTES
  const session = openSession({
    id: newRowId('sess_', 'sessions', 16),
    user: { id: row.id, company_id: null },
    minutes,
    ipAddress,
  })
  logSuperAdminAudit({
    userId: row.id,
    userName: row.name,
    action: 'SUPER_ADMIN_LOGIN',
    module: 'SUPER_ADMIN',
    entityType: 'User',
    entityId: row.id,
    newValues: { ipAddress },
    actorTimezone: clientTimezone,
  })
  return { ...session, timeoutMinutes: minutes, user: describeAdministrator(row.id) }
}

function describeAdministrator(id: string): SignedInAdministrator {
  const { user } = getUserSessionDetails(id) as SessionDetails
  return {
    id,
    name: user.name,
    email: user.email,
    username: user.username,
    is_super_admin: 1,
    is_primary_super_admin: user.is_primary_super_admin,
    company_access_scope: user.company_access_scope || 'ALL',
    admin_permissions: user.admin_permissions,
    assigned_company_ids: user.assigned_company_ids,
  }
}

/** Ends the session of the request, even if it belongs to a company user. Succeeds without a session too. */
export function logoutAdmin({ session, token }: Ctx): { success: true; message: string } {
  if (session && token) {
    const { id, name, is_super_admin } = session.user
    endSessions({ token })
    logSuperAdminAudit({
      userId: id,
      userName: name,
      action: is_super_admin ? 'SUPER_ADMIN_LOGOUT' : 'ADMIN_LOGOUT',
      module: 'SUPER_ADMIN',
      entityType: 'User',
      entityId: id,
    })
  }
  return { success: true, message: 'تم تسجيل الخروج بنجاح.' }
}
