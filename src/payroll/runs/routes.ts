import type { Route } from '../../http/routes.ts'
import { actionRoute, creationRoute, filtersOf, readingRoute, recordRoute } from '../rows.ts'
import { adjustPayrollRecord } from './adjustment.ts'
import { calculatePayrollRun, recalculatePayrollRun } from './calculation.ts'
import { createPayrollRun } from './creation.ts'
import { reconcilePayrollAccountingIntegrity } from './integrity.ts'
import { approvePayrollRun, postPayrollRun } from './posting.ts'
import { getEmployeeCompensationPreview } from './preview.ts'
import {
  getAdvanceStatementPrintData,
  getEmployeePayslipData,
  getPayrollRunPrintData,
  getSalaryComponentsPrintData,
} from './printing.ts'
import { reversePayrollRun } from './reversal.ts'
import { getPayrollRun, getPayrollRuns, MISSING_RUN } from './runs.ts'
import { settlePayrollRun } from './settlement.ts'
import { createPayrollRecord, getPayrollRecords, postPayrollRecord } from './single.ts'

export const runRoutes: Route[] = [
  readingRoute('runs', (ctx) => getPayrollRuns(ctx, filtersOf(ctx))),
  creationRoute('runs', createPayrollRun, 'تم إنشاء مسير الرواتب بنجاح.'),
  recordRoute('runs', getPayrollRun, MISSING_RUN),
  actionRoute('runs/:id/calculate', calculatePayrollRun, 'تم احتساب مسير الرواتب بنجاح.'),
  actionRoute('runs/:id/recalculate', recalculatePayrollRun, 'تمت إعادة احتساب مسير الرواتب بنجاح.'),
  actionRoute('runs/:id/approve', approvePayrollRun, 'تم اعتماد مسير الرواتب من الإدارة بنجاح.'),
  actionRoute(
    'runs/:id/post',
    postPayrollRun,
    'تم ترحيل مسير الرواتب للأستاذ العام وإثبات الاستحقاقات بنجاح.',
  ),
  actionRoute('runs/:id/settle', settlePayrollRun, 'تم إثبات صرف وسداد الرواتب بنجاح.'),
  actionRoute('runs/:id/reverse', reversePayrollRun, 'تم عكس وإلغاء مسير الرواتب والقيود المرتبطة بنجاح.'),
  readingRoute('runs/:id/print', (ctx) => getPayrollRunPrintData(ctx, ctx.params.id)),
  actionRoute('records/:id/adjust', adjustPayrollRecord, 'تم تسجيل تسوية الراتب للموظف بنجاح.'),
  readingRoute('records/:id/payslip', (ctx) => getEmployeePayslipData(ctx, ctx.params.id)),

  readingRoute('single', (ctx) => getPayrollRecords(ctx, ctx.query)),
  creationRoute('single', createPayrollRecord, 'تم تسجيل مسير الراتب بنجاح.'),
  actionRoute(
    'single/:id/post',
    postPayrollRecord,
    'تم ترحيل مسير الراتب وإثبات الاستحقاق في حساب الموظف بنجاح.',
  ),

  readingRoute('preview', (ctx) => getEmployeeCompensationPreview(ctx, filtersOf(ctx))),
  readingRoute('integrity', (ctx) =>
    reconcilePayrollAccountingIntegrity(ctx, ctx.query.run_id || ctx.query.runId),
  ),
  readingRoute('print/components', (ctx) => getSalaryComponentsPrintData(ctx, filtersOf(ctx))),
  readingRoute('print/advances', (ctx) => getAdvanceStatementPrintData(ctx, filtersOf(ctx))),
]
