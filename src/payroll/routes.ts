import type { Route } from '../http/routes.ts'
import { getEmployeeAdvance, getEmployeeAdvances, MISSING_ADVANCE } from './advances/advances.ts'
import { approveEmployeeAdvance, rejectEmployeeAdvance } from './advances/decisions.ts'
import { disburseEmployeeAdvance } from './advances/disbursement.ts'
import { overrideAdvanceInstallment, reviewAdvanceInstallmentForPayroll } from './advances/installments.ts'
import { recordAdvanceRepayment } from './advances/repayment.ts'
import { createEmployeeAdvance } from './advances/requests.ts'
import { reverseEmployeeAdvance } from './advances/reversal.ts'
import { getEmployeeSalaryComponents } from './assignments/assignments.ts'
import {
  assignEmployeeSalaryComponent,
  deactivateEmployeeSalaryComponent,
  overrideEmployeeSalaryComponent,
} from './assignments/maintenance.ts'
import { getCompensationAuditLogs } from './auditLog.ts'
import { getSalaryComponent, getSalaryComponents, MISSING_COMPONENT } from './components/components.ts'
import {
  createSalaryComponent,
  deleteSalaryComponent,
  toggleSalaryComponentStatus,
  updateSalaryComponent,
} from './components/maintenance.ts'
import { actionRoute, creationRoute, filtersOf, readingRoute, recordRoute } from './rows.ts'
import { runRoutes } from './runs/routes.ts'

const componentRoutes: Route[] = [
  readingRoute('components', (ctx) => getSalaryComponents(ctx, ctx.query)),
  creationRoute('components', createSalaryComponent, 'تم إضافة مكون الراتب بنجاح.'),
  recordRoute('components', getSalaryComponent, MISSING_COMPONENT),
  actionRoute('components/:id', updateSalaryComponent, 'تم تحديث مكون الراتب بنجاح.', 'PUT'),
  actionRoute('components/:id', deleteSalaryComponent, ({ message }) => message, 'DELETE'),
  actionRoute('components/:id/toggle', toggleSalaryComponentStatus, ({ is_active }) =>
    is_active ? 'تم تفعيل مكون الراتب.' : 'تم تعطيل مكون الراتب.',
  ),
]

const assignmentRoutes: Route[] = [
  readingRoute('assignments', (ctx) => getEmployeeSalaryComponents(ctx, filtersOf(ctx))),
  creationRoute('assignments', assignEmployeeSalaryComponent, 'تم تخصيص بند الراتب للموظف بنجاح.'),
  actionRoute(
    'assignments/:id/override',
    overrideEmployeeSalaryComponent,
    'تم حفظ الاستثناء وتوثيقه في سجل المراجعة بنجاح.',
  ),
  actionRoute(
    'assignments/:id/deactivate',
    deactivateEmployeeSalaryComponent,
    'تم إيقاف / عكس تخصيص بند الراتب مع حفظ السجل التاريخي.',
  ),
]

const advanceRoutes: Route[] = [
  readingRoute('advances', (ctx) => getEmployeeAdvances(ctx, filtersOf(ctx))),
  creationRoute('advances', createEmployeeAdvance, 'تم تسجيل طلب السلفة وإنشاء جدول الأقساط بنجاح.', {
    hasOwnDateMessage: true,
  }),
  recordRoute('advances', getEmployeeAdvance, MISSING_ADVANCE),
  actionRoute('advances/:id/approve', approveEmployeeAdvance, 'تم اعتماد السلفة بنجاح.'),
  actionRoute('advances/:id/reject', rejectEmployeeAdvance, 'تم رفض طلب السلفة.'),
  actionRoute(
    'advances/:id/disburse',
    disburseEmployeeAdvance,
    'تم تفعيل صرف السلفة وتحديث رصيدها القائم بنجاح.',
  ),
  actionRoute(
    'advances/:id/repay',
    recordAdvanceRepayment,
    'تم تسجيل السداد وتحديث جدول الأقساط والرصيد المتبقي بنجاح.',
  ),
  actionRoute('advances/:id/reverse', reverseEmployeeAdvance, 'تم عكس / إلغاء السلفة مع حفظ السجل التاريخي.'),
  actionRoute(
    'installments/:id/override',
    overrideAdvanceInstallment,
    'تم تعديل / تأجيل قسط السلفة وتوثيق الاستثناء بنجاح.',
  ),
  actionRoute(
    'installments/:id/review',
    reviewAdvanceInstallmentForPayroll,
    'تم تحديث حالة مراجعة القسط لمسير الرواتب.',
  ),
]

export const payrollRoutes: Route[] = [
  ...componentRoutes,
  ...assignmentRoutes,
  ...advanceRoutes,
  readingRoute('audit', (ctx) => getCompensationAuditLogs(ctx, filtersOf(ctx))),
  ...runRoutes,
]
