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
import { act, create, filtersOf, read, readOne } from './rows.ts'
import { runRows } from './runs/routes.ts'

const componentRows: Route[] = [
  read('components', (ctx) => getSalaryComponents(ctx, ctx.query)),
  create('components', createSalaryComponent, 'تم إضافة مكون الراتب بنجاح.'),
  readOne('components', getSalaryComponent, MISSING_COMPONENT),
  act('components/:id', updateSalaryComponent, 'تم تحديث مكون الراتب بنجاح.', 'PUT'),
  act('components/:id', deleteSalaryComponent, ({ message }) => message, 'DELETE'),
  act('components/:id/toggle', toggleSalaryComponentStatus, ({ is_active }) =>
    is_active ? 'تم تفعيل مكون الراتب.' : 'تم تعطيل مكون الراتب.',
  ),
]

const assignmentRows: Route[] = [
  read('assignments', (ctx) => getEmployeeSalaryComponents(ctx, filtersOf(ctx))),
  create('assignments', assignEmployeeSalaryComponent, 'تم تخصيص بند الراتب للموظف بنجاح.'),
  act(
    'assignments/:id/override',
    overrideEmployeeSalaryComponent,
    'تم حفظ الاستثناء وتوثيقه في سجل المراجعة بنجاح.',
  ),
  act(
    'assignments/:id/deactivate',
    deactivateEmployeeSalaryComponent,
    'تم إيقاف / عكس تخصيص بند الراتب مع حفظ السجل التاريخي.',
  ),
]

const advanceRows: Route[] = [
  read('advances', (ctx) => getEmployeeAdvances(ctx, filtersOf(ctx))),
  create('advances', createEmployeeAdvance, 'تم تسجيل طلب السلفة وإنشاء جدول الأقساط بنجاح.', {
    hasDateWords: true,
  }),
  readOne('advances', getEmployeeAdvance, MISSING_ADVANCE),
  act('advances/:id/approve', approveEmployeeAdvance, 'تم اعتماد السلفة بنجاح.'),
  act('advances/:id/reject', rejectEmployeeAdvance, 'تم رفض طلب السلفة.'),
  act('advances/:id/disburse', disburseEmployeeAdvance, 'تم تفعيل صرف السلفة وتحديث رصيدها القائم بنجاح.'),
  act(
    'advances/:id/repay',
    recordAdvanceRepayment,
    'تم تسجيل السداد وتحديث جدول الأقساط والرصيد المتبقي بنجاح.',
  ),
  act('advances/:id/reverse', reverseEmployeeAdvance, 'تم عكس / إلغاء السلفة مع حفظ السجل التاريخي.'),
  act(
    'installments/:id/override',
    overrideAdvanceInstallment,
    'تم تعديل / تأجيل قسط السلفة وتوثيق الاستثناء بنجاح.',
  ),
  act(
    'installments/:id/review',
    reviewAdvanceInstallmentForPayroll,
    'تم تحديث حالة مراجعة القسط لمسير الرواتب.',
  ),
]

export const payrollRows: Route[] = [
  ...componentRows,
  ...assignmentRows,
  ...advanceRows,
  read('audit', (ctx) => getCompensationAuditLogs(ctx, filtersOf(ctx))),
  ...runRows,
]
