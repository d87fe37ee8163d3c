import { db } from '../db/connections.ts'
import { Refusal } from '../http/refusal.ts'
import { inEitherFile } from './accounts.ts'
import { deletedCompany, hasDeletionRecord, isDeleted } from './deletedCompanies.ts'
import { CLOSED_COMPANY } from './sessions.ts'
import { REGISTERED_COMPANY } from './signIn.ts'
import type { Company } from './types.ts'

/**
 * The company with a mail address or a slug, wherever it is known, if people may work there. Of two with one name it
 * is the older: whoever comes later must not shut the others out.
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
  if (!company) throw noCompanyNamed(name)
  assertCompanyOpen(company)
  return company
}

/**
 * The record that the platform's administrators have entered for a company, if it has this mail address and nobody has
 * worked there yet: it waits for its owner. A company that has lost its people keeps its books to itself.
 */
export function companyAwaitingOwner(email: string): Company | undefined {
  const company = inEitherFile((file) =>
    file.get<Company>("SELECT * FROM companies WHERE email = ? COLLATE NOCASE AND status = 'ACTIVE'", email),
  )
  return company && !hasBegun(company.id) ? company : undefined
}

/** Whether a company is more than a record that the platform's administrators have entered. */
export const hasBegun = (companyId: string): boolean =>
  ['users', 'branches', 'journal_entries'].some((table) =>
    inEitherFile((file) => file.get(`SELECT 1 FROM ${table} WHERE company_id = ?`, companyId)),
  )

/** Refuses a mail address under which the people of another company sign in. */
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

/** Refuses a company that the platform has deleted or closed, whatever is left of it in its own file. */
export function assertCompanyOpen({ id, status }: Pick<Company, 'id' | 'status'>): void {
  if (isDeleted(id)) throw deletedCompany()
  if (CLOSED_COMPANY.includes(status)) {
    throw new Refusal('تم إيقاف حساب المؤسسة من قبل إدارة النظام. يرجى التواصل مع الدعم الفني.', {
      code: 'COMPANY_SUSPENDED',
    })
  }
}

function noCompanyNamed(name: string): Refusal {
  if (hasDeletionRecord('company_email = ? COLLATE NOCASE OR company_slug = ?', name, name))
    return deletedCompany()
  if (db.get(`SELECT 1 FROM companies c WHERE ${REGISTERED_COMPANY}`))
    return new Refusal('بيانات الدخول غير صحيحة (البريد الإلكتروني للشركة غير مسجل).', {
      code: 'COMPANY_NOT_FOUND',
    })
  return new Refusal('لم يتم تسجيل أي شركة في النظام حتى الآن. يرجى البدء بمعالج إعداد الشركة أولاً.', {
    code: 'NO_COMPANY_REGISTERED',
  })
}
