import { normalizeLogin, textOf } from '../../core/text.ts'
import { isOnlyCopy } from '../access/companyCopies.ts'
import type { Company } from '../access/types.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { ensureRolesAndPermissions } from '../db/permissions.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'
import {
  type Administrator,
  authenticateAdministrator,
  companyAdministrators,
  platformAdministrators,
} from './administrators.ts'
import { writeAdmin } from './company.ts'
import { completeSetup } from './completion.ts'
import { type Caller, recordOf } from './requests.ts'
import { getSetupStatus } from './status.ts'
import type { ResumeResult } from './types.ts'

/** Lets an administrator continue with the company of this installation, and marks its setup as complete. */
export function resumeExistingSetup(sent: RequestData, caller: Caller, missingStatus = 404): ResumeResult {
  const { company: known } = getSetupStatus()
  const company = known && db.get<Company>('SELECT * FROM companies WHERE id = ?', known.id)
  if (!company)
    throw new Refusal('لا توجد منشأة مسجلة مسبقاً لاستئناف بيئة العمل الخاصة بها.', {
      status: missingStatus,
    })
  if (isOnlyCopy(company.id))
    throw new Refusal('بيانات المنشأة في مجلد آخر. اختر "فتح منشأة موجودة من مجلدها".')

  const administrator = authenticateFor(company, recordOf(sent.admin))
  return completeResume({ company, administrator }, caller)
}

/** Finds the administrator of the company or the platform to whom the entered name and password belong. */
export function authenticateFor(company: Company, claim: RequestData): Administrator {
  if (!db.get("SELECT 1 FROM users WHERE status = 'ACTIVE'")) createAdministrator(company, claim)
  const administrators = [...companyAdministrators(company.id), ...platformAdministrators()]
  return authenticateAdministrator(administrators, claim).row
}

/** Signs in the administrator, and makes the next start open the company's folder. */
export function completeResume(setup: Parameters<typeof completeSetup>[0], caller: Caller): ResumeResult {
  const { company } = setup
  const completed = completeSetup(setup, caller)
  return {
    success: true,
    resumed: true,
    message: `تم تجهيز النظام واستئناف جلسة العمل لشركة (${company.name}) بنجاح!`,
    ...completed,
    user: { ...completed.user, role: 'مدير النظام (Admin)' },
  }
}

/**
 * Creates an administrator for a company in whose database no user can sign in any more. Does nothing if his
 * name or password is missing.
 */
function createAdministrator(company: Company, { fullName, username, email, password }: RequestData): void {
  const name = textOf(fullName)
  if (!name || typeof password !== 'string' || !password) return
  ensureRolesAndPermissions(db)
  db.transaction(() =>
    writeAdmin(
      { id: company.id, phone: '' },
      {
        id: newRowId('usr_', 'users'),
        name,
        username: normalizeLogin(username) || 'admin',
        email: normalizeLogin(email) || normalizeLogin(company.email),
        password,
      },
    ),
  )
}
