import { CHOOSING_KEYS } from '../../../core/permissions.ts'
import type { Ctx } from '../../http/context.ts'
import { endpoint } from '../../http/endpoint.ts'
import { can } from '../../http/guards.ts'
import { readTextField } from '../../http/requestFields.ts'
import { type Route, route } from '../../http/routes.ts'
import { getEmployeeLeaveBalances, getLeaveYears } from './balances.ts'
import { approveLeaveRequest, rejectLeaveRequest, reverseLeaveRequest } from './decisions.ts'
import { runLeaveAccrual, upsertEmployeeLeaveBalance } from './grants.ts'
import { createLeaveRequest, getLeaveRequest, leaveRequestList } from './requests.ts'
import { getLeaveStatementPrintData } from './statement.ts'
import { createLeaveType, deleteLeaveType, updateLeaveType } from './typeMaintenance.ts'
import { getLeaveType, getLeaveTypes } from './types.ts'

const withHrPath = (path: string) => [path, `hr/${path}`]
const types = (rest = '') => withHrPath(`leave-types${rest}`)
const balances = (rest = '') => withHrPath(`leave-balances${rest}`)
const requests = (rest = '') => withHrPath(`leave-requests${rest}`)

/** Accepts filter names in snake case and in camel case. */
const filtersOf = ({ query }: Ctx): Ctx['query'] => ({
  ...query,
  employee_id: readTextField(query, 'employeeId'),
  department_id: readTextField(query, 'departmentId'),
  leave_type_id: readTextField(query, 'leaveTypeId'),
  date_from: readTextField(query, 'dateFrom'),
  date_to: readTextField(query, 'dateTo'),
})

/** The section to print: the one named in the query, otherwise that of the path. */
function sectionOf({ path, query }: Ctx): string | undefined {
  if (query.section || query.type) return query.section || query.type
  if (path.includes('leave-requests')) return 'REQUESTS'
  return path.includes('leave-balances') ? 'BALANCES' : undefined
}

const reverse = endpoint((ctx) => reverseLeaveRequest(ctx, ctx.params.id, ctx.body), {
  message: 'تم إلغاء / عكس طلب الإجازة واستعادة الرصيد مع حفظ السجل التاريخي.',
})

export const leaveRoutes: Route[] = [
  route(
    'GET',
    types(),
    can(CHOOSING_KEYS.leaveTypes),
    endpoint((ctx) => getLeaveTypes(ctx, ctx.query)),
  ),
  route(
    'POST',
    types(),
    can('hr.leave.create'),
    endpoint((ctx) => createLeaveType(ctx, ctx.body), {
      status: 201,
      message: 'تم إضافة نوع الإجازة وسياسة الاستحقاق بنجاح.',
    }),
  ),
  route(
    'GET',
    types('/:id'),
    can('hr.leave.view'),
    endpoint(({ companyId, params }) => getLeaveType(companyId, params.id), {
      missing: 'نوع الإجازة غير موجود.',
    }),
  ),
  route(
    'PUT',
    types('/:id'),
    can('hr.leave.edit'),
    endpoint((ctx) => updateLeaveType(ctx, ctx.params.id, ctx.body), {
      message: 'تم تحديث سياسة نوع الإجازة بنجاح.',
    }),
  ),
  route(
    'DELETE',
    types('/:id'),
    can('hr.leave.delete'),
    endpoint((ctx) => deleteLeaveType(ctx, ctx.params.id), { message: ({ message }) => message }),
  ),
  route(
    'GET',
    balances(),
    can('hr.leave.view'),
    endpoint((ctx) => getEmployeeLeaveBalances(ctx, filtersOf(ctx))),
  ),
  route('GET', balances('/years'), can('hr.leave.view'), endpoint(getLeaveYears)),
  route(
    'POST',
    balances(),
    can('hr.leave.edit'),
    endpoint((ctx) => upsertEmployeeLeaveBalance(ctx, ctx.body), {
      message: 'تم حفظ وتحديث رصيد إجازات الموظف بنجاح.',
    }),
  ),
  route(
    'POST',
    balances('/accrue'),
    can('hr.leave.edit'),
    endpoint((ctx) => runLeaveAccrual(ctx, ctx.body), {
      message: ({ updatedCount }) => `تم احتساب وتحديث استحقاقات الإجازات لعدد (${updatedCount}) سجل بنجاح.`,
    }),
  ),
  route(
    'GET',
    [...requests('/print'), ...balances('/print'), 'hr/leaves/print'],
    can('hr.leave.print'),
    endpoint((ctx) => getLeaveStatementPrintData(ctx, { ...filtersOf(ctx), section: sectionOf(ctx) })),
  ),
  route(
    'GET',
    requests(),
    can('hr.leave.view'),
    endpoint((ctx) => leaveRequestList(ctx, filtersOf(ctx))),
  ),
  route(
    'POST',
    requests(),
    can('hr.leave.create'),
    endpoint((ctx) => createLeaveRequest(ctx, ctx.body), {
      status: 201,
      message: 'تم تقديم طلب الإجازة بنجاح وهو قيد الاعتماد.',
      hasOwnDateMessage: true,
    }),
  ),
  route(
    'POST',
    requests('/:id/approve'),
    can('hr.leave.approve'),
    endpoint((ctx) => approveLeaveRequest(ctx, ctx.params.id, ctx.body), {
      message: 'تم اعتماد طلب الإجازة وخصمه من الرصيد المتاح بنجاح.',
    }),
  ),
  route(
    'POST',
    requests('/:id/reject'),
    can('hr.leave.approve'),
    endpoint((ctx) => rejectLeaveRequest(ctx, ctx.params.id, ctx.body), {
      message: 'تم رفض طلب الإجازة وتحرير الرصيد المعلق.',
    }),
  ),
  route('POST', requests('/:id/reverse'), can('hr.leave.delete'), reverse),
  route(
    'GET',
    requests('/:id'),
    can('hr.leave.view'),
    endpoint((ctx) => getLeaveRequest(ctx, ctx.params.id), { missing: 'طلب الإجازة غير موجود.' }),
  ),
  route('DELETE', requests('/:id'), can('hr.leave.delete'), reverse),
]
