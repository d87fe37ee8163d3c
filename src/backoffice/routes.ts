import type { Ctx } from '../http/context.ts'
import { sendNotFound } from '../http/envelope.ts'
import { requireAuth, requireSuperAdmin } from '../http/guards.ts'
import type { Route, Section } from '../http/routes.ts'
import { auditRoutes } from './audit/routes.ts'
import { companyRoutes } from './companies/routes.ts'
import { forbidCaching } from './frame.ts'
import { inquiryRoutes } from './inquiries/routes.ts'
import { peopleRoutes } from './people/routes.ts'
import { ownSessionRoutes, sessionRoutes } from './session/routes.ts'
import { settingsRoutes } from './settings/routes.ts'

const prefix = '/api/superadmin/'

const routes: Route[] = [
  ...ownSessionRoutes,
  ...companyRoutes,
  ...peopleRoutes,
  ...settingsRoutes,
  ...auditRoutes,
  ...inquiryRoutes,
]

/**
 * The API of the administrators' console. Its responses contain data of all companies, so browsers may not
 * cache them.
 */
export const backOfficeSections: Section[] = [
  { prefix, routes: sessionRoutes },
  { prefix, routes, guards: [forbidCaching, requireAuth, requireSuperAdmin], missing: answerMissing },
]

function answerMissing({ method, path, res }: Ctx): void {
  console.warn(`[BackOffice] Unregistered endpoint requested: ${method} ${path}`)
  const message = 'نقطة نهاية واجهة برمجة تطبيقات المشرف العام غير مسجلة أو المسار غير موجود.'
  sendNotFound(res, message, { code: 'ENDPOINT_NOT_REGISTERED', method, path })
}
