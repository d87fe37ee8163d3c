import { isMailAddress } from '../../core/text.ts'
import { db } from '../db/connections.ts'
import { Refusal } from '../http/refusal.ts'
import { inEitherFile } from './accounts.ts'
import { deletedCompanyRefusal, hasDeletionRecord, isDeleted } from './deletedCompanies.ts'
import { CLOSED_COMPANY } from './sessions.ts'
import { REGISTERED_COMPANY } from './signIn.ts'
import type { Company } from './types.ts'

/**
 * Finds the company with a mail address or slug in either file, and refuses it if it is closed. Of two
 * companies with the same name it finds the older one, so that a later company cannot lock out the users of
 * the first.
 */
export function openCompanyNamed(name: string): Company {
  const company = inEitherFile((file) =>
    file.get<Company>(
      `SELECT * FROM companies WHERE (email = ? COLLATE NOCASE OR slug = ?) AND status <> 'DELETED'
       ORDER BY datetime(created_at), rowid LIMIT 1`,
      name,
      name,
    ),
  )
  if (!company) throw unknownCompanyRefusal(name)
  assertCompanyOpen(company)
  return company
}

/**
 * Finds a company that a platform administrator has entered with this mail address, as long as no user has
 * worked there. Its owner can then take it over. A company whose users are gone is not found, because its
 * books are confidential.
 */
export function companyAwaitingOwner(email: string): Company | undefined {
  const company = inEitherFile((file) =>
    file.get<Company>("SELECT * FROM companies WHERE email = ? COLLATE NOCASE AND status = 'ACTIVE'", email),
  )
  return company && !hasData(company.id) ? company : undefined
}

/** Whether a company has data, and not only the record that a platform administrator has entered. */
export const hasData = (companyId: string): boolean =>
  ['users', 'branches', 'journal_entries'].some((table) =>
    inEitherFile((file) => file.get(`SELECT 1 FROM ${table} WHERE company_id = ?`, companyId)),
  )

/** Refuses a mail address that users of another company need for signing in. */
export function assertCompanyNameFree(name: string, companyId: string): void {
  const taken = inEitherFile((file) =>
    file.get(
      `SELECT 1 FROM companies WHERE (email = ? COLLATE NOCASE OR slug = ? COLLATE NOCASE)
         AND id <> ? AND status <> 'DELETED'`,
      name,
      name,
      companyId,
    ),
  )
  if (taken) throw new Refusal('هذا البريد الإلكتروني مستخدم لمنشأة أخرى. يرجى إدخال بريد آخر.')
}

/** Refuses an address that the sign-in page does not accept. Without a valid one, no user could sign in any more. */
export function assertCompanyAddress(email: string | null): void {
  if (!isMailAddress(email ?? ''))
    throw new Refusal('يسجل مستخدمو الشركة الدخول ببريدها الإلكتروني. يرجى إدخال بريد صالح.')
}

/** Refuses a company that the platform has deleted or closed, even if the company file still contains it. */
export function assertCompanyOpen({ id, status }: Pick<Company, 'id' | 'status'>): void {
  if (isDeleted(id)) throw deletedCompanyRefusal()
  if (CLOSED_COMPANY.includes(status)) {
    throw new Refusal('تم إيقاف حساب المؤسسة من قبل إدارة النظام. يرجى التواصل مع الدعم الفني.', {
      code: 'COMPANY_SUSPENDED',
    })
  }
}

function unknownCompanyRefusal(name: string): Refusal {
  if (hasDeletionRecord('company_email = ? COLLATE NOCASE OR company_slug = ?', name, name))
    return deletedCompanyRefusal()
  if (db.get(`SELECT 1 FROM companies c WHERE ${REGISTERED_COMPANY}`))
    return new Refusal('بيانات الدخول غير صحيحة (البريد الإلكتروني للشركة غير مسجل).', {
      code: 'COMPANY_NOT_FOUND',
    })
  return new Refusal('لم يتم تسجيل أي شركة في النظام حتى الآن. يرجى البدء بمعالج إعداد الشركة أولاً.', {
    code: 'NO_COMPANY_REGISTERED',
  })
}
