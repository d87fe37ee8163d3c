import type { Route } from '../../http/routes.ts'
import { act, create, filtersOf, read, readOne } from '../rows.ts'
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

export const runRows: Route[] = [
  read('runs', (ctx) => getPayrollRuns(ctx, filtersOf(ctx))),
  create('runs', createPayrollRun, 'تم إنشاء مسير الرواتب بنجاح.'),
  readOne('runs', getPayrollRun, MISSING_RUN),
  act('runs/:id/calculate', calculatePayrollRun, 'تم احتساب مسير الرواتب بنجاح.'),
  act('runs/:id/recalculate', recalculatePayrollRun, 'تمت إعادة احتساب مسير الرواتب بنجاح.'),
  act('runs/:id/approve', approvePayrollRun, 'تم اعتماد مسير الرواتب من الإدارة بنجاح.'),
  act('runs/:id/post', postPayrollRun, 'تم ترحيل مسير الرواتب للأستاذ العام وإثبات الاستحقاقات بنجاح.'),
  act('runs/:id/settle', settlePayrollRun, 'تم إثبات صرف وسداد الرواتب بنجاح.'),
  act('runs/:id/reverse', reversePayrollRun, 'تم عكس وإلغاء مسير الرواتب والقيود المرتبطة بنجاح.'),
  read('runs/:id/print', (ctx) => getPayrollRunPrintData(ctx, ctx.params.id)),
  act('records/:id/adjust', adjustPayrollRecord, 'تم تسجيل تسوية الراتب للموظف بنجاح.'),
  read('records/:id/payslip', (ctx) => getEmployeePayslipData(ctx, ctx.params.id)),

  read('single', (ctx) => getPayrollRecords(ctx, ctx.query)),
  create('single', createPayrollRecord, 'تم تسجيل مسير الراتب بنجاح.'),
  act('single/:id/post', postPayrollRecord, 'تم ترحيل مسير الراتب وإثبات الاستحقاق في حساب الموظف بنجاح.'),

  read('preview', (ctx) => getEmployeeCompensationPreview(ctx, filtersOf(ctx))),
  read('integrity', (ctx) => reconcilePayrollAccountingIntegrity(ctx, ctx.query.run_id || ctx.query.runId)),
  read('print/components', (ctx) => getSalaryComponentsPrintData(ctx, filtersOf(ctx))),
  read('print/advances', (ctx) => getAdvanceStatementPrintData(ctx, filtersOf(ctx))),
]
