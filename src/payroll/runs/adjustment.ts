import { storedNow } from '../../../core/dates.ts'
import { bookDecimals } from '../../company/localization.ts'
import { newRowId } from '../../db/codes.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readTextField } from '../../http/requestFields.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import { readAmount } from '../fields.ts'
import { dueInstallments } from '../inputs.ts'
import { actorName, hrOperation } from '../operation.ts'
import { applyAdjustments, isAdjustmentType, type PayrollAdjustment, type PayrollRecord } from './records.ts'
import {
  isOpen,
  type PayrollRun,
  type PayrollRunDetail,
  paidPeriod,
  readRun,
  recordsOf,
  totalsOf,
} from './runs.ts'

/** Adjusts the pay of one employee in a run that is still open. The reason is stored. */
export function adjustPayrollRecord(ctx: Ctx, id: string, data: RequestData): PayrollRunDetail {
  const approval = { action: 'ADJUST_PAYROLL_RECORD', entityType: 'PayrollRecord', entityId: id }
  return hrOperation(ctx, { operation: 'adjustPayrollRecord', approval }, () => {
    const missing = 'سجل راتب الموظف غير موجود.'
    const record = requireOwned<PayrollRecord>('payroll_records', ctx.companyId, id, missing)
    const run = openRunOf(record)
    const decimals = bookDecimals(ctx.companyId)
    const adjustment = adjustmentOf(ctx, run, record, data, decimals)
    const installments = dueInstallments(ctx.companyId, paidPeriod(run), record.employee_id)
    const changed = applyAdjustments(record, [adjustment], { installments, decimals })
    insertRow('payroll_adjustments', { ...adjustment })
    updateRow('payroll_records', id, { ...changed })
    updateRow('payroll_runs', run.id, totalsOf(recordsOf(run.id), decimals))

    const { adjustment_type: adjustmentType, amount, reason } = adjustment
    _logCompensationAudit(ctx, {
      entityType: 'PayrollRecord',
      entityId: id,
      employeeId: record.employee_id,
      action: 'ADJUST_LINE',
      oldValues: { net_salary: record.net_salary },
      newValues: { adjustmentType, amount, net_salary: changed.net_salary, reason },
      reason,
    })
    return readRun(run.id)
  })
}

function openRunOf({ company_id, payroll_run_id }: PayrollRecord): PayrollRun {
  const run = findOwned<PayrollRun>('payroll_runs', company_id, payroll_run_id)
  if (!run) throw new Refusal('مسير الرواتب الرئيسي غير موجود.')
  if (isOpen(run)) return run
  throw new Refusal(`لا يمكن تعديل استحقاقات الموظف لأن مسير الرواتب مقفل بحالته (${run.status}).`)
}

function adjustmentOf(
  ctx: Ctx,
  run: PayrollRun,
  record: PayrollRecord,
  data: RequestData,
  decimals: number,
): PayrollAdjustment {
  const adjustment_type = readTextField(data, 'adjustment_type').toUpperCase() || 'ALLOWANCE'
  if (!isAdjustmentType(adjustment_type))
    throw new Refusal('نوع التسوية غير صالح (يجب أن يكون ALLOWANCE, BONUS, DEDUCTION, أو OVERTIME).')
  const change = readAmount(data, 'amount', decimals)
  if (!change) throw new Refusal('مبلغ التسوية لا يمكن أن يكون صفراً.')
  const reason = readTextField(data, 'reason', 'override_reason')
  if (!reason) throw new Refusal('يرجى إدخال سبب تسوية الراتب لتوثيقه في سجل المراجعة.')
  return {
    id: newRowId('padj_', 'payroll_adjustments', 8),
    company_id: ctx.companyId,
    payroll_run_id: run.id,
    payroll_record_id: record.id,
    employee_id: record.employee_id,
    adjustment_type,
    amount: change,
    reason,
    authorized_by: ctx.user.id,
    authorized_by_name: actorName(ctx),
    created_at: storedNow(),
  }
}
