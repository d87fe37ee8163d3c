import { nowUtc } from '../../core/dates.ts'
import { CHOOSING_KEYS } from '../../core/permissions.ts'
import { endpoint } from '../http/endpoint.ts'
import { can } from '../http/guards.ts'
import { type Route, route } from '../http/routes.ts'
import { ensureEmployeeAccount } from '../ledger/chart/linked.ts'
import {
  actionOf,
  recordCheckInOut,
  reverseAttendanceRecord,
  updateAttendanceRecord,
} from './attendance/changes.ts'
import { createAttendanceRecord, importAttendanceExternalBatch } from './attendance/creation.ts'
import { getAttendanceAuditLogs } from './attendance/history.ts'
import { attendanceList, getAttendancePrintData, getAttendanceRecord } from './attendance/records.ts'
import { nextCode } from './codes.ts'
import { getEmployee, getEmployeeChoices, getEmployeePrintData, getEmployees } from './employees/employees.ts'
import {
  createEmployee,
  deleteEmployee,
  toggleEmployeeActive,
  updateEmployee,
} from './employees/maintenance.ts'
import { leaveRoutes } from './leave/routes.ts'
import { DEPARTMENTS, type MasterList, POSITIONS } from './organisation/lists.ts'
import {
  createMaster,
  deleteMaster,
  getMaster,
  getMasters,
  toggleMaster,
  updateMaster,
} from './organisation/masters.ts'
import {
  createWorkShift,
  deleteWorkShift,
  toggleWorkShiftStatus,
  updateWorkShift,
} from './shifts/maintenance.ts'
import { getWorkShift, getWorkShifts } from './shifts/shifts.ts'

function masterRoutes(list: MasterList): Route[] {
  const { table, permission, messages } = list
  const view = can(`${permission}.view`)
  const edit = can(`${permission}.edit`)
  return [
    route(
      'GET',
      [`${table}/next-code`, `${table}/next_code`],
      can(`${permission}.view`, `${permission}.create`),
      endpoint(({ companyId }) => nextCode(companyId, table)),
    ),
    route(
      'GET',
      table,
      can(CHOOSING_KEYS[table]),
      endpoint(({ companyId, query }) => getMasters(companyId, list, query)),
    ),
    route(
      'POST',
      table,
      can(`${permission}.create`),
      endpoint((ctx) => createMaster(ctx, list, ctx.body), { status: 201, message: messages.saved }),
    ),
    route(
      'PUT',
      `${table}/:id/toggle-status`,
      edit,
      endpoint((ctx) => toggleMaster(ctx, list, ctx.params.id), {
        message: ({ is_active }) => messages.toggled(is_active === 1),
      }),
    ),
    route(
      'GET',
      `${table}/:id`,
      view,
      endpoint(({ companyId, params }) => getMaster(companyId, list, params.id), {
        missing: messages.missing,
      }),
    ),
    route(
      ['PUT', 'POST'],
      `${table}/:id`,
      edit,
      endpoint((ctx) => updateMaster(ctx, list, ctx.params.id, ctx.body), { message: messages.updated }),
    ),
    route(
      'DELETE',
      `${table}/:id`,
      can(`${permission}.delete`),
      endpoint((ctx) => deleteMaster(ctx, list, ctx.params.id), { message: messages.deleted }),
    ),
  ]
}

const employeeRoutes: Route[] = [
  route(
    'GET',
    ['employees/next-code', 'employees/next_code'],
    can('hr.employee.view', 'hr.employee.create'),
    endpoint(({ companyId }) => nextCode(companyId, 'employees')),
  ),
  route(
    'GET',
    'employees/print',
    can('hr.employee.print'),
    endpoint(({ companyId, company, query }) => ({
      company: company ?? {},
      employees: getEmployees(companyId, query.search),
      generatedAt: nowUtc(),
    })),
  ),
  route(
    'GET',
    'employees/choices',
    can(CHOOSING_KEYS.employees),
    endpoint(({ companyId }) => getEmployeeChoices(companyId)),
  ),
  route(
    'GET',
    'employees',
    can('hr.employee.view'),
    endpoint(({ companyId, query }) => getEmployees(companyId, query.search)),
  ),
  route(
    'GET',
    'employees/:id/print',
    can('hr.employee.print'),
    endpoint((ctx) => getEmployeePrintData(ctx, ctx.params.id)),
  ),
  route(
    'GET',
    'employees/:id/account',
    can('hr.employee.view'),
    endpoint(({ companyId, params }) => ensureEmployeeAccount(companyId, params.id), {
      missing: 'الموظف أو الحساب المالي غير موجود.',
    }),
  ),
  route(
    ['PUT', 'POST'],
    'employees/:id/toggle-active',
    can('hr.employee.edit'),
    endpoint((ctx) => toggleEmployeeActive(ctx, ctx.params.id), {
      message: ({ status }) => `تم تحديث حالة الموظف بنجاح (${status}).`,
    }),
  ),
  route(
    'GET',
    'employees/:id',
    can('hr.employee.view'),
    endpoint(({ companyId, params }) => getEmployee(companyId, params.id), { missing: 'الموظف غير موجود.' }),
  ),
  route(
    'PUT',
    'employees/:id',
    can('hr.employee.edit'),
    endpoint((ctx) => updateEmployee(ctx, ctx.params.id, ctx.body), {
      message: 'تم تحديث بيانات الموظف ومزامنة الحساب المالي بنجاح.',
    }),
  ),
  route(
    'DELETE',
    'employees/:id',
    can('hr.employee.delete'),
    endpoint((ctx) => deleteEmployee(ctx, ctx.params.id), { message: ({ message }) => message }),
  ),
  route(
    'POST',
    'employees',
    can('hr.employee.create'),
    endpoint((ctx) => createEmployee(ctx, ctx.body), {
      status: 201,
      message: 'تمت إضافة الموظف وإنشاء حسابه المالي الفرعي بنجاح.',
    }),
  ),
]

const shifts = (rest = '') => [`work-shifts${rest}`, `hr/shifts${rest}`]

const shiftRoutes: Route[] = [
  route(
    'GET',
    shifts(),
    can(CHOOSING_KEYS.shifts),
    endpoint((ctx) => getWorkShifts(ctx, ctx.query)),
  ),
  route(
    'POST',
    shifts(),
    can('hr.shift.create'),
    endpoint((ctx) => createWorkShift(ctx, ctx.body), {
      status: 201,
      message: 'تم إنشاء الوردية وجدول الدوام بنجاح.',
    }),
  ),
  route(
    'PUT',
    shifts('/:id/toggle-status'),
    can('hr.shift.edit'),
    endpoint((ctx) => toggleWorkShiftStatus(ctx, ctx.params.id, ctx.body), {
      message: ({ is_active }) => `تم ${is_active ? 'تنشيط' : 'تعطيل'} الوردية بنجاح.`,
    }),
  ),
  route(
    'GET',
    shifts('/:id'),
    can('hr.shift.view'),
    endpoint(({ companyId, params }) => getWorkShift(companyId, params.id), {
      missing: 'الوردية غير موجودة.',
    }),
  ),
  route(
    'PUT',
    shifts('/:id'),
    can('hr.shift.edit'),
    endpoint((ctx) => updateWorkShift(ctx, ctx.params.id, ctx.body), { message: 'تم تحديث الوردية بنجاح.' }),
  ),
  route(
    'DELETE',
    shifts('/:id'),
    can('hr.shift.delete'),
    endpoint((ctx) => deleteWorkShift(ctx, ctx.params.id), { message: ({ message }) => message }),
  ),
]

const attendance = (rest = '') => [`attendance${rest}`, `hr/attendance${rest}`]

const reverse = endpoint((ctx) => reverseAttendanceRecord(ctx, ctx.params.id, ctx.body), {
  message: 'تم عكس / إلغاء سجل الحضور مع الاحتفاظ بالسجل التاريخي.',
})

const attendanceRoutes: Route[] = [
  route(
    'GET',
    attendance('/print'),
    can('hr.attendance.print'),
    endpoint((ctx) => getAttendancePrintData(ctx, ctx.query)),
  ),
  route('POST', attendance('/check-in-out'), can('hr.attendance.create'), (ctx) =>
    endpoint(() => recordCheckInOut(ctx, ctx.body), {
      message: actionOf(ctx.body) === 'CHECK_OUT' ? 'تم تسجيل الانصراف بنجاح.' : 'تم تسجيل الحضور بنجاح.',
    })(ctx),
  ),
  route(
    'POST',
    attendance('/import'),
    can('hr.attendance.create'),
    endpoint(importAttendanceExternalBatch, {
      message: ({ importedCount }) => `تم استيراد (${importedCount}) سجل حضور بنجاح.`,
      hasOwnDateMessage: true,
    }),
  ),
  route(
    'GET',
    attendance(),
    can('hr.attendance.view'),
    endpoint((ctx) => attendanceList(ctx, ctx.query)),
  ),
  route(
    'POST',
    attendance(),
    can('hr.attendance.create'),
    endpoint((ctx) => createAttendanceRecord(ctx, ctx.body), {
      status: 201,
      message: 'تم تسجيل الحضور والانصراف بنجاح.',
      hasOwnDateMessage: true,
    }),
  ),
  route(
    'GET',
    attendance('/:id/audit-logs'),
    can('hr.attendance.view'),
    endpoint((ctx) => getAttendanceAuditLogs(ctx, ctx.params.id)),
  ),
  route('POST', attendance('/:id/reverse'), can('hr.attendance.delete', 'hr.attendance.edit'), reverse),
  route(
    'GET',
    attendance('/:id'),
    can('hr.attendance.view'),
    endpoint((ctx) => getAttendanceRecord(ctx, ctx.params.id), { missing: 'سجل الحضور غير موجود.' }),
  ),
  route(
    'PUT',
    attendance('/:id'),
    can('hr.attendance.edit'),
    endpoint((ctx) => updateAttendanceRecord(ctx, ctx.params.id, ctx.body), {
      message: 'تم تعديل سجل الحضور وتوثيق التعديل في سجل المراجعة.',
      hasOwnDateMessage: true,
    }),
  ),
  route('DELETE', attendance('/:id'), can('hr.attendance.delete'), reverse),
]

export const hrRoutes: Route[] = [
  ...masterRoutes(DEPARTMENTS),
  ...masterRoutes(POSITIONS),
  ...employeeRoutes,
  ...shiftRoutes,
  ...attendanceRoutes,
  ...leaveRoutes,
]
