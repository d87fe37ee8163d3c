import { normalizeLogin } from '../../core/text.ts'
import { newRowId } from '../db/codes.ts'
import { type Db, db } from '../db/connections.ts'
import { Refusal } from '../http/refusal.ts'
import { type Account, BLOCKED_STATUSES, inPlatformFile, platformStatusOf } from './accounts.ts'
import { openCompanyNamed } from './companies.ts'
import { copySession, ensureInBothFiles, isOnlyCopy } from './companyCopies.ts'
import { assertNotGuessing, recordWrongPassword } from './guessing.ts'
import { getInstallation } from './installation.ts'
import { MAX_FAILURES, minutesLeft } from './lockout.ts'
import { verifyPassword, withKeys } from './passwords.ts'
import { ALL_KEYS, permissionsOf } from './rights.ts'
import { ACCOUNT_DISABLED, getUserSessionDetails, openSession } from './sessions.ts'
import { countFailure, recordSignIn } from './signIn.ts'
import type { Company, SessionDetails } from './types.ts'

export const WRONG_CREDENTIALS = 'اسم المستخدم أو كلمة المرور غير صحيحة.'

/** The unchecked input of the sign-in page. */
export interface DesktopSignIn {
  companyEmail?: unknown
  username?: unknown
  password?: unknown
  clientIp: string
}

export interface DesktopSession {
  success: true
  token: string
  user: {
    id: string
    username: string | null
    email: string | null
    name: string
    role: string | null
    roleName: string | null
    permissions: string[]
  }
  company: Pick<Company, 'id' | 'name' | 'email' | 'slug' | 'currency'>
}

/** The columns that are needed to test a password. */
export interface PasswordHolder {
  id: string
  password_hash: string | null
  failed_login_attempts: number
  locked_until: string | null
}

interface UserRow extends PasswordHolder {
  company_id: string
  status: string
}

/**
 * Like `authenticateDesktopUser`, but derives the keys for the password in the background, so that other
 * requests are answered meanwhile.
 */
export function authenticateDesktopUserInBackground(request: DesktopSignIn): Promise<DesktopSession> {
  const hashes = passwordHashesAt(normalizeLogin(request.companyEmail), normalizeLogin(request.username))
  return withKeys(request.password, hashes, () => authenticateDesktopUser(request), {
    from: request.clientIp,
    assertAllowed: () => requireSignInUser(request),
  })
}

/** Signs in a user who also names his company, so that no user of the same name elsewhere can be meant. */
export function authenticateDesktopUser(request: DesktopSignIn): DesktopSession {
  const { company, account } = requireSignInUser(request)
  assertPassword(account, request.password, (left) => {
    recordWrongPassword(request.clientIp)
    return refusal('INVALID_PASSWORD', `${WRONG_CREDENTIALS} (متبقي ${left} محاولات قبل قفل الحساب)`)
  })
  recordSignIn(account)
  const { row: user } = account
  if (user.status !== 'ACTIVE') throw new Refusal('تم إيقاف حساب هذا المستخدم. يرجى مراجعة مسؤول الشركة.')

  const { token } = openSession({
    id: newRowId('sess_', 'sessions', 16),
    user,
    days: 30,
    ipAddress: request.clientIp,
    userAgent: 'Qorvelium Desktop Application',
  })
  copySession(token)
  return answerFor(token, company, getUserSessionDetails(user.id) as SessionDetails)
}

/** Finds the user whose password is to be tested. Throws if he is refused regardless of the password. */
function requireSignInUser(request: DesktopSignIn): { company: Company; account: Account<UserRow> } {
  const companyName = normalizeLogin(request.companyEmail)
  const userName = normalizeLogin(request.username)
  const { password } = request
  if (!companyName || !userName || typeof password !== 'string' || !password) {
    throw refusal('MISSING_FIELDS', 'يرجى إدخال البريد الإلكتروني للشركة واسم المستخدم وكلمة المرور.')
  }
  assertNotGuessing(request.clientIp)
  const company = openCompanyNamed(companyName)
  if (isOnlyCopy(company.id)) throw inOtherFolder()
  const account = userNamed(company.id, userName)
  ensureInBothFiles(company, account.row.id)
  assertNotDisabled(account.row)
  assertNotLocked(account.row)
  return { company, account }
}

const refusal = (code: string, message: string): Refusal => new Refusal(message, { code })

function passwordHashesAt(company: string, name: string): (string | null)[] {
  const hashesIn = (file: Db) =>
    file
      .all<Pick<UserRow, 'password_hash'>>(
        `SELECT password_hash FROM users WHERE (username = ? COLLATE NOCASE OR email = ? COLLATE NOCASE)
           AND company_id IN (SELECT id FROM companies WHERE email = ? COLLATE NOCASE OR slug = ?)`,
        name,
        name,
        company,
        company,
      )
      .map(({ password_hash }) => password_hash)
  return [...new Set([...hashesIn(db), ...(inPlatformFile(hashesIn) ?? [])])]
}

/**
 * Prefers active users, because a former user may have had the same name, and then user names to mail
 * addresses.
 */
function userNamed(companyId: string, name: string): Account<UserRow> {
  const row = db.get<UserRow>(
    `SELECT id, company_id, status, password_hash, failed_login_attempts, locked_until FROM users
     WHERE company_id = ? AND (username = ? COLLATE NOCASE OR email = ? COLLATE NOCASE)
     ORDER BY status = 'ACTIVE' DESC, username = ? COLLATE NOCASE DESC LIMIT 1`,
    companyId,
    name,
    name,
    name,
  )
  if (row) return { file: db, row }
  assertBooksHere(companyId)
  throw refusal('INVALID_CREDENTIALS', WRONG_CREDENTIALS)
}

/**
 * Explains why a user is not found if the company's books are not in the open file. The platform file still lists its
 * users.
 */
function assertBooksHere(companyId: string): void {
  if (db.get('SELECT 1 FROM companies WHERE id = ?', companyId)) return
  const { company } = getInstallation()
  if (company)
    throw refusal(
      'COMPANY_ELSEWHERE',
      `يعمل هذا الخادم الآن لمنشأة "${company.name}"، وبيانات منشأتك في مجلد آخر. يستطيع مدير منشأتك فتحها من جديد من معالج الإعداد على جهاز الخادم.`,
    )
  if (inPlatformFile((file) => file.get('SELECT 1 FROM users WHERE company_id = ?', companyId)))
    throw inOtherFolder()
}

const inOtherFolder = (): Refusal =>
  refusal(
    'COMPANY_ELSEWHERE',
    'بيانات منشأتك ليست في المجلد الذي يعمل منه الخادم الآن. يرجى إبلاغ مدير الخادم ليفتحها من معالج الإعداد على جهاز الخادم، باختيار "فتح منشأة موجودة من مجلدها".',
  )

/** A status in the platform file takes precedence over that in the company file. */
function assertNotDisabled({ id, status }: UserRow): void {
  if (BLOCKED_STATUSES.includes(platformStatusOf(id) || status))
    throw refusal('USER_DISABLED', ACCOUNT_DISABLED)
}

/**
 * Tests a password. Too many wrong ones lock the account, even if they come from different clients. `wrong`
 * creates the refusal from the number of attempts left.
 */
export function assertPassword(
  { file, row }: Account<PasswordHolder>,
  password: unknown,
  wrong: (left: number) => Refusal,
): void {
  assertNotLocked(row)
  if (verifyPassword(password, row.password_hash)) return
  const { count, lockedUntil } = countFailure({ file, row })
  if (!lockedUntil) throw wrong(MAX_FAILURES - count)
  throw refusal('ACCOUNT_LOCKED', 'تم قفل الحساب مؤقتًا لمدة 15 دقيقة بسبب 5 محاولات دخول خاطئة متتالية.')
}

function assertNotLocked({ locked_until }: PasswordHolder): void {
  const minutes = minutesLeft(locked_until, Date.now())
  if (minutes > 0)
    throw refusal(
      'ACCOUNT_LOCKED',
      `تم قفل الحساب مؤقتًا بسبب تكرار المحاولات الخاطئة. يرجى المحاولة بعد ${minutes} دقيقة.`,
    )
}

function answerFor(token: string, company: Company, { user, roles }: SessionDetails): DesktopSession {
  const { id, username, email, name } = user
  const { name: companyName, email: companyEmail, slug, currency } = company
  return {
    success: true,
    token,
    user: {
      id,
      username: username || (email?.split('@')[0] ?? null),
      email,
      name,
      role: roles[0]?.id ?? null,
      roleName: roles[0]?.name ?? null,
      permissions: permissionsOf(db, user, roles, ALL_KEYS),
    },
    company: { id: company.id, name: companyName, email: companyEmail, slug, currency },
  }
}
