import { nowUtc } from '../../core/dates.ts'
import { isMailAddress, normalizeLogin, textOf } from '../../core/text.ts'
import { mapToIanaTimezone } from '../../core/timezones.ts'
import { assertCompanyNameFree, companyAwaitingOwner } from '../access/companies.ts'
import { copySession, healTenantToCentral } from '../access/companyCopies.ts'
import { isDeletedFromPlatform } from '../access/deletedCompanies.ts'
import { generateId, withNewHash } from '../access/passwords.ts'
import { openSession } from '../access/sessions.ts'
import { recordSignIn } from '../access/signIn.ts'
import type { Company } from '../access/types.ts'
import { logSuperAdminAudit } from '../audit/backOffice.ts'
import { logAudit } from '../audit/recorder.ts'
import { freeSlug, slugOf } from '../company/slugs.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { ensureRolesAndPermissions } from '../db/permissions.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'
import { DEFAULT_SETTINGS, type NewCompany, type Setting, writeCompany } from './company.ts'
import type { Caller } from './requests.ts'
import { assertMaySignUp, recordSignUp } from './signUpLimit.ts'
import type { SignUpResult } from './types.ts'

const SETTINGS: readonly Setting[] = [
  ['fiscal_year_start', '01-01', 'fiscal'],
  ['date_format', 'DD/MM/YYYY', 'localization'],
  ['thousand_separator', ',', 'numbers'],
  ...DEFAULT_SETTINGS,
]

/**
 * Like `registerTenant`, but derives the key for the password in the background, so that other requests are
 * answered meanwhile. Each client address can create only a few companies within a certain time.
 */
export async function registerTenantInBackground(sent: RequestData, caller: Caller): Promise<SignUpResult> {
  const from = caller.ipAddress
  const assertAllowed = () => {
    assertMaySignUp(from)
    readSignUp(sent)
  }
  const result = await withNewHash(sent.password, () => registerTenant(sent, caller), { from, assertAllowed })
  recordSignUp(from)
  return result
}

/** Creates the company of a new customer, and signs him in as its administrator. */
export function registerTenant(sent: RequestData, caller: Caller): SignUpResult {
  const { company, admin, entered } = readSignUp(sent)
  ensureRolesAndPermissions(db)
  db.transaction(() => {
    writeCompany({ company, admin, settings: SETTINGS })
    addWelcomeNotification(company.id, admin.id)
  })
  const { id, name, slug, currency, country } = company
  logAudit({
    companyId: id,
    userId: admin.id,
    userName: admin.name,
    action: 'TENANT_SIGNUP',
    module: 'SAAS',
    entityType: 'Company',
    entityId: id,
    newValues: { companyName: name, currency },
    ...caller,
  })
  const session = openSession({ user: { id: admin.id, company_id: id }, days: 1, ...caller })
  recordSignIn({ file: db, row: admin })
  healTenantToCentral(id)
  copySession(session.token)
  if (entered)
    logSuperAdminAudit({
      companyId: id,
      userId: admin.id,
      userName: admin.name,
      action: 'COMPANY_CLAIMED',
      entityType: 'Company',
      entityId: id,
      oldValues: { name: entered.name },
      newValues: { name, email: company.email },
      ...caller,
    })
  return {
    ...session,
    company: { id, name, slug, currency, country, status: 'ACTIVE' },
    user: { id: admin.id, name: admin.name, email: admin.email, status: 'ACTIVE' },
  }
}

/**
 * Checks the input. `entered` is the record that a platform administrator has already created for the
 * company, if there is one.
 */
function readSignUp(sent: RequestData): Pick<NewCompany, 'company' | 'admin'> & { entered?: Company } {
  const fullName = textOf(sent.fullName)
  const email = normalizeLogin(sent.email)
  const password = typeof sent.password === 'string' ? sent.password : ''
  const name = textOf(sent.companyName)
  releaseAddress(email)
  if (!fullName) throw new Refusal('الاسم الكامل مطلوب.')
  if (!email) throw new Refusal('البريد الإلكتروني مطلوب.')
  if (!isMailAddress(email)) throw new Refusal('يرجى إدخال بريد إلكتروني صالح ومكتمل.')
  if (password.length < 8) throw new Refusal('يجب ألا تقل كلمة المرور عن 8 أحرف.')
  if (!name) throw new Refusal('اسم المنشأة مطلوب.')
  if (hasAccount(email))
    throw new Refusal('يوجد حساب مسجل بالفعل بهذا البريد الإلكتروني. يرجى تسجيل الدخول بدلاً من ذلك.')

  const entered = companyAwaitingOwner(email)
  const id = entered?.id ?? newRowId('comp_', 'companies')
  assertCompanyNameFree(email, id)
  const timezone = textOf(sent.timezone)
  return {
    entered,
    company: {
      id,
      name,
      legal_name: name,
      slug: freeSlug(db, slugOf(name), id),
      email,
      phone: textOf(sent.phone) || (entered?.phone ?? ''),
      address: textOf(sent.address) || (entered?.address ?? ''),
      tax_number: textOf(sent.taxNumber) || (entered?.tax_number ?? ''),
      company_type: textOf(sent.companyType) || 'Commercial Enterprise',
      country: textOf(sent.country) || 'Egypt',
      currency: textOf(sent.currency) || 'EGP',
      timezone: mapToIanaTimezone(timezone) ?? (timezone || 'Africa/Cairo'),
      storage_used_mb: 0.5,
    },
    admin: {
      id: newRowId('usr_', 'users'),
      name: fullName,
      username: userNameOf(sent.username, email),
      email,
      password,
    },
  }
}

/**
 * Frees the mail address of a company that the platform has deleted, so that its owner can sign up again,
 * although its books are still in this file.
 */
function releaseAddress(email: string): void {
  const holders = db.all<{ id: string }>(
    `SELECT id FROM companies WHERE status <> 'DELETED'
       AND (email = ? COLLATE NOCASE OR id IN (SELECT company_id FROM users WHERE email = ? COLLATE NOCASE))`,
    email,
    email,
  )
  for (const { id } of holders)
    if (isDeletedFromPlatform(id)) updateRow('companies', id, { status: 'DELETED' })
}

const hasAccount = (email: string): boolean =>
  db
    .all<{ company_id: string | null }>('SELECT company_id FROM users WHERE email = ? COLLATE NOCASE', email)
    .some(({ company_id }) => !isDeletedFromPlatform(company_id))

/** The user name that was entered, or else the beginning of the mail address. */
function userNameOf(given: unknown, email: string): string {
  const derived = given ? normalizeLogin(given) : email.replace(/@.*/, '').replace(/[^a-z0-9_.-]/g, '')
  return derived || 'admin'
}

function addWelcomeNotification(company_id: string, user_id: string): void {
  insertRow('notifications', {
    id: generateId(),
    company_id,
    user_id,
    type: 'SYSTEM',
    title: 'مرحباً بك في VUVIDAZUR AZE!',
    message: 'تم تفعيل حسابك بنجاح، ولك جميع الصلاحيات في منشأتك.',
    link: '/app/dashboard',
    created_at: nowUtc(),
  })
}
