import { decodedId, type Route } from '../../http/routes.ts'
import { listCompanyCommands } from '../../platform/commands/commands.ts'
import { officeRoute } from '../frame.ts'
import { deleteCompany } from './deletion/deletion.ts'
import { getCompanyDeletionPreview } from './deletion/preview.ts'
import { getCompanyDeletionTombstones } from './deletion/records.ts'
import { getPlatformStats } from './figures.ts'
import { createCompany, updateCompany } from './profile.ts'
import { getCompanyDetails, listCompanies } from './reading.ts'
import { keysForStatus, statusMessage, updateCompanyStatus } from './status.ts'

const NO_ACCESS = 'Access Denied: ليس لديك تصريح للوصول إلى بيانات هذه المنشأة.'
const NO_EDIT_ACCESS = 'Access Denied: ليس لديك تصريح لتعديل هذه المنشأة.'

const deletion = {
  keys: ['companies:delete'],
  denied: 'صلاحيات غير كافية: ليس لديك صلاحية حذف الشركات.',
  deniedCode: 'INSUFFICIENT_PERMISSIONS',
} as const

/** Checks access to the company whose id is in the path. */
const companyInPath = (denied: string, deniedCode?: string) => ({ of: decodedId, denied, deniedCode })

export const companyRoutes: Route[] = [
  officeRoute('GET', 'stats', { run: getPlatformStats }),
  officeRoute('GET', 'companies', {
    keys: ['companies:view_all', 'companies:view_assigned'],
    denied: 'Access Denied: ليس لديك صلاحية استعراض الشركات.',
    run: listCompanies,
  }),
  officeRoute('POST', 'companies', {
    keys: ['companies:create'],
    denied: 'Access Denied: ليس لديك صلاحية إنشاء شركات جديدة.',
    run: createCompany,
    message: 'تم إنشاء الشركة بنجاح.',
  }),
  officeRoute('GET', 'companies/tombstones/?', {
    keys: ['companies:delete', 'audit:view_logs'],
    denied: 'Access Denied: ليس لديك صلاحية استعراض سجلات الحذف.',
    run: getCompanyDeletionTombstones,
  }),
  officeRoute(
    'GET',
    [
      'companies/:id/(deletion-preview|check-deletion|deletion-check|preflight|deletion-preflight)/?',
      'companies/:id/delete/?',
    ],
    {
      ...deletion,
      company: companyInPath(
        'صلاحيات غير كافية: ليس لديك تصريح للوصول إلى بيانات هذه المنشأة.',
        deletion.deniedCode,
      ),
      run: (ctx) => getCompanyDeletionPreview(decodedId(ctx)),
      message: 'تم تجهيز بيانات فحص الحذف بنجاح.',
    },
  ),
  ...[
    { methods: ['POST', 'DELETE'], path: 'companies/:id/delete/?' },
    { methods: ['DELETE'], path: 'companies/:id/?' },
  ].map(({ methods, path }) =>
    officeRoute(methods, path, {
      ...deletion,
      company: companyInPath('صلاحيات غير كافية: ليس لديك تصريح لحذف هذه المنشأة.', deletion.deniedCode),
      run: (ctx) => deleteCompany(ctx, decodedId(ctx)),
      message: 'تم حذف الشركة نهائياً ومسح جميع سجلاتها بنجاح.',
      onWholeFile: true,
    }),
  ),
  officeRoute('GET', 'companies/:id/?', {
    keys: ['companies:view_details'],
    denied: 'Access Denied: ليس لديك صلاحية استعراض تفاصيل الشركة.',
    company: companyInPath(NO_ACCESS),
    run: (ctx) => getCompanyDetails(decodedId(ctx)),
  }),
  officeRoute('PUT', 'companies/:id/?', {
    keys: ['companies:edit'],
    denied: 'Access Denied: ليس لديك صلاحية تعديل بيانات الشركات.',
    company: companyInPath(NO_EDIT_ACCESS),
    run: (ctx) => updateCompany(ctx, decodedId(ctx)),
    message: 'تم تحديث بيانات الشركة بنجاح.',
  }),
  officeRoute(['PUT', 'POST'], 'companies/:id/status', {
    keys: keysForStatus,
    denied: 'Access Denied: ليس لديك صلاحية تغيير حالة الشركة.',
    company: { of: ({ params }) => params.id, denied: NO_EDIT_ACCESS },
    run: (ctx) => updateCompanyStatus(ctx, ctx.params.id),
    message: statusMessage,
  }),
  officeRoute('GET', 'companies/:id/remote-commands', {
    company: { of: ({ params }) => params.id, denied: NO_ACCESS },
    run: ({ params }) => ({ commands: listCompanyCommands(params.id) }),
  }),
]
