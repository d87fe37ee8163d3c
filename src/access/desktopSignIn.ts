import { normalizeLogin } from '../../core/text.ts'
import { db } from '../db/connections.ts'
import { Refusal } from '../http/refusal.ts'
import { minutesLeft } from './lockout.ts'
import { verifyPassword } from './passwords.ts'
import { ACCOUNT_DISABLED, getUserSessionDetails, openSession } from './sessions.ts'
import { countFailure, noteSignIn } from './signIn.ts'
import type { Company, SessionDetails } from './types.ts'

const WRONG = 'اسم المستخدم أو كلمة المرور غير صحيحة.'
const MOST_FAILURES = 5

/** What somebody typed on the sign-in page, as it came with the request. */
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

interface UserRow {
  id: string
  company_id: string
  status: string
  password_hash: string | null
  failed_login_attempts: number
  locked_until: string | null
}

/** Signs somebody in who names his company, so that no namesake elsewhere can be meant. */
export function authenticateDesktopUser(request: DesktopSignIn): DesktopSession {
  const companyName = normalizeLogin(request.companyEmail)
  const userName = normalizeLogin(request.username)
  const { password } = request
  if (!companyName || !userName || typeof password !== 'string' || !password) {
    throw refusal('MISSING_FIELDS', 'يرجى إدخال البريد الإلكتروني للشركة واسم المستخدم وكلمة المرور.')
  }
  const company = companyNamed(companyName)
  const user = userNamed(company.id, userName)
  assertPassword(user, password)
  noteSignIn({ file: db, row: user })
  const { token } = openSession({
    user,
    days: 30,
    ipAddress: request.clientIp,
    userAgent: 'Qorvelium Desktop Application',
  })
  return answerFor(token, company, getUserSessionDetails(user.id) as SessionDetails)
}

const refusal = (code: string, message: string): Refusal => new Refusal(message, { code })

function companyNamed(name: string): Company {
  const company = db.get<Company>(
    `SELECT * FROM companies WHERE (email = ? COLLATE NOCASE OR slug = ?) AND status <> 'DELETED'
     ORDER BY created_at DESC`,
    name,
    name,
  )
  if (!company)
    throw refusal('COMPANY_NOT_FOUND', 'بيانات الدخول غير صحيحة (البريد الإلكتروني للشركة غير مسجل).')
  if (company.status === 'ACTIVE') return company
  throw refusal(
    'COMPANY_SUSPENDED',
    'تم إيقاف حساب المؤسسة من قبل إدارة النظام. يرجى التواصل مع الدعم الفني.',
  )
}

function userNamed(companyId: string, name: string): UserRow {
  const user = db.get<UserRow>(
    `SELECT id, company_id, status, password_hash, failed_login_attempts, locked_until FROM users
     WHERE company_id = ? AND (username = ? COLLATE NOCASE OR email = ? COLLATE NOCASE)`,
    companyId,
    name,
    name,
  )
  if (!user) throw refusal('INVALID_CREDENTIALS', WRONG)
  if (user.status !== 'ACTIVE') throw refusal('USER_DISABLED', ACCOUNT_DISABLED)
  return user
}

function assertPassword(user: UserRow, password: string): void {
  const minutes = minutesLeft(user.locked_until, Date.now())
  if (minutes > 0) {
    throw refusal(
      'ACCOUNT_LOCKED',
      `تم قفل الحساب مؤقتًا بسبب تكرار المحاولات الخاطئة. يرجى المحاولة بعد ${minutes} دقيقة.`,
    )
  }
  if (verifyPassword(password, user.password_hash)) return
  const { count, lockedUntil } = countFailure({ file: db, row: user })
  if (lockedUntil) {
    throw refusal('ACCOUNT_LOCKED', 'تم قفل الحساب مؤقتًا لمدة 15 دقيقة بسبب 5 محاولات دخول خاطئة متتالية.')
  }
  throw refusal('INVALID_PASSWORD', `${WRONG} (متبقي ${MOST_FAILURES - count} محاولات قبل قفل الحساب)`)
}

function answerFor(
  token: string,
  company: Company,
  { user, roles, permissions }: SessionDetails,
): DesktopSession {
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
      permissions,
    },
    company: { id: company.id, name: companyName, email: companyEmail, slug, currency },
  }
}
