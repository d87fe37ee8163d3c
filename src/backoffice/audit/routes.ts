import type { Route } from '../../http/routes.ts'
import { officeRoute } from '../frame.ts'
import { resetCentralAuditLogs } from './archive.ts'
import { getAuditLogDetails, getGlobalAuditLogs } from './log.ts'

export const auditRoutes: Route[] = [
  officeRoute('GET', 'audit-logs/:id', {
    keys: ['audit:view_logs'],
    denied: 'Access Denied: ليس لديك صلاحية استعراض تفاصيل سجل التدقيق.',
    run: getAuditLogDetails,
  }),
  officeRoute('POST', 'audit-logs/reset', {
    primaryOnly: true,
    denied: 'Access Denied: إعادة ضبط سجل التدقيق المركزي مقتصرة حصرياً على المشرف العام للمنصة.',
    run: resetCentralAuditLogs,
    message: ({ message }) => message,
    onWholeFile: true,
  }),
  officeRoute('GET', 'audit-logs', {
    keys: ['audit:view_logs'],
    denied: 'Access Denied: ليس لديك صلاحية استعراض سجلات التدقيق.',
    run: getGlobalAuditLogs,
  }),
]
