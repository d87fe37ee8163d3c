import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { Route } from '../../http/routes.ts'
import {
  deleteInquiry,
  getInquiryStats,
  listInquiries,
  requireInquiry,
  updateInquiryStatus,
} from '../../platform/inquiries/inbox.ts'
import { officeRoute } from '../frame.ts'

/** Inquiries that visitors sent from the public pages. */
export const inquiryRoutes: Route[] = [
  officeRoute('GET', 'inquiries', {
    keys: ['inquiries:view'],
    denied: 'Access Denied: غير مصرح لك باستعراض استفسارات العملاء.',
    run: ({ query }) => listInquiries(query),
  }),
  officeRoute('GET', 'inquiries/stats', {
    keys: ['inquiries:view'],
    denied: 'Access Denied: غير مصرح لك باستعراض إحصائيات الاستفسارات.',
    run: getInquiryStats,
  }),
  officeRoute('GET', 'inquiries/:id', {
    keys: ['inquiries:view'],
    denied: 'Access Denied: غير مصرح لك باستعراض تفاصيل الاستفسار.',
    check: assertId,
    run: ({ params }) => requireInquiry(params.id),
  }),
  officeRoute('PUT', 'inquiries/:id/status', {
    keys: ['inquiries:update_status'],
    denied: 'Access Denied: غير مصرح لك بتحديث حالة الاستفسارات.',
    check: assertId,
    run: ({ params, body, user }) => {
      const adminNotes = 'admin_notes' in body ? body.admin_notes : body.adminNotes
      return updateInquiryStatus(params.id, { status: body.status, adminNotes }, user)
    },
    message: 'تم تحديث حالة الاستفسار بنجاح.',
  }),
  officeRoute('DELETE', 'inquiries/:id', {
    keys: ['inquiries:delete'],
    denied: 'Access Denied: غير مصرح لك بحذف استفسارات العملاء.',
    check: assertId,
    run: ({ params, user }) => deleteInquiry(params.id, user),
    message: ({ message }) => message,
  }),
]

function assertId({ params }: Ctx): void {
  if (!/^[\w-]{1,64}$/.test(params.id)) throw new Refusal('معرف الاستفسار غير صالح أو مفقود.')
}
