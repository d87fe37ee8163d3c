import type { Ctx } from '../http/context.ts'
import { sendNotFound } from '../http/envelope.ts'
import { requireAuth, requireSuperAdmin } from '../http/guards.ts'
import type { Route, Section } from '../http/routes.ts'
import { auditRows } from './audit/routes.ts'
import { companyRows } from './companies/routes.ts'
import { forbidCaching } from './frame.ts'
import { inquiryRows } from './inquiries/routes.ts'
import { peopleRows } from './people/routes.ts'
import { ownSessionRows, sessionRows } from './session/routes.ts'
import { settingsRows } from './settings/routes.ts'

const prefix = '/api/superadmin/'

const rows: Route[] = [
  ...ownSessionRows,
  ...companyRows,
  ...peopleRows,
  ...settingsRows,
  ...auditRows,
  ...inquiryRows,
]

/**
 * The API of the administrators' console. Its responses contain data of all companies, so browsers may not
 * cache them.
 */
export const backOfficeSections: Section[] = [
  { prefix, rows: sessionRows },
  { prefix, rows, guards: [forbidCaching, requireAuth, requireSuperAdmin], missing: answerMissing },
]

function answerMissing({ method, path, res }: Ctx): void {
  console.warn(`[BackOffice] Unregistered endpoint requested: ${method} ${path}`)
  const message = 'نقطة نهاية واجهة برمجة تطبيقات المشرف العام غير مسجلة أو المسار غير موجود.'
  sendNotFound(res, message, { code: 'ENDPOINT_NOT_REGISTERED', method, path })
}
