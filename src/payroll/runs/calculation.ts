import { requireApproval } from '../../access/approval.ts'
import { bookDecimals } from '../../company/localization.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Data } from '../../hr/requests.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { ensureEmployeeAccount } from '../../ledger/chart/linked.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import { ensureDefaultSalaryComponents } from '../components/components.ts'
import { computePay } from '../engine.ts'
import { loadPayInputs, overtimeMultiplier, type Payee } from '../inputs.ts'
import { hrOperation } from '../operation.ts'
import { paidByHand } from './paidByHand.ts'
import { joinNotes, type PayrollAdjustment, readBreakdown, recordedPay } from './records.ts'
import {
  isOpen,
  type PayrollRun,
  type PayrollRunDetail,
  paidPeriod,
  readRun,
  recordsOf,
  requireRun,
  totalsOf,
} from './runs.ts'
import { paidInOtherRuns, unexpectedPayNotes } from './unexpectedPay.ts'

/** Calculates the pay of all employees in a run. Earlier adjustments are deleted. */
export function calculatePayrollRun(ctx: Ctx, id: string, data: Data = {}): PayrollRunDetail {
  return hrOperation(ctx, { operation: 'createPayrollRun' }, () => {
    const run = requireRun(ctx.companyId, id)
    assertOpen(run)
    return calculate(ctx, run, { withAbsence: data.include_attendance_deductions === true })
  })
}

/**
 * Calculates a run again and keeps its adjustments. With a manager's approval this also reopens an approved
 * run that is not posted, because it would block its month otherwise.
 */
export function recalculatePayrollRun(ctx: Ctx, id: string, data: Data = {}): PayrollRunDetail {
  return hrOperation(ctx, { operation: 'createPayrollRun' }, () => {
    const run = requireRun(ctx.companyId, id)
    if (run.status === 'APPROVED' && !run.journal_entry_id)
      requireApproval(ctx, { action: 'RECALCULATE_PAYROLL_RUN', entityType: 'PayrollRun', entityId: id })
    else assertOpen(run)
    const { include_attendance_deductions: deductAbsence } = data
    // Without a choice in the form, absence is deducted if it was before, even if no one was absent then.
    const withAbsence = deductAbsence === undefined ? countsAbsence(run) : deductAbsence === true
    return calculate(ctx, run, { withAbsence, adjustments: adjustmentsIn(run) })
  })
}

/** The adjustments of a run, by employee. */
export function adjustmentsIn({ id }: PayrollRun): Map<string, PayrollAdjustment[]> {
  const adjustments = db.all<PayrollAdjustment>(
    'SELECT * FROM payroll_adjustments WHERE payroll_run_id = ? ORDER BY created_at, rowid',
    id,
  )
  return Map.groupBy(adjustments, ({ employee_id }) => employee_id)
}

export const countsAbsence = ({ id, total_absence_deductions }: PayrollRun): boolean =>
  total_absence_deductions > 0 ||
  recordsOf(id).some((record) => readBreakdown(record)?.absent_days !== undefined)

function assertOpen(run: PayrollRun): void {
  if (isOpen(run)) return
  throw new Refusal(
    `لا يمكن إعادة احتساب مسير رواتب بحالته الحالية (${run.status}). المسيرات المعتمدة والمرحلة مقفلة.`,
  )
}

interface Terms {
  /** Whether days of absence are deducted from the pay. */
  withAbsence: boolean
  /** Earlier adjustments that apply again, by employee. */
  adjustments?: ReadonlyMap<string, readonly PayrollAdjustment[]>
}

function calculate(ctx: Ctx, run: PayrollRun, { withAbsence, adjustments }: Terms): PayrollRunDetail {
  ensureDefaultSalaryComponents(ctx.companyId)
  const payees = selectPayees(run, withAbsence)
  if (payees.length === 0) throw new Refusal('لا يوجد موظفون مؤهلون في النطاق المحدد لاحتساب مسير الرواتب.')

  // The database deletes their adjustments as well.
  db.run('DELETE FROM payroll_records WHERE payroll_run_id = ?', run.id)
  const multiplier = overtimeMultiplier(ctx.companyId)
  const records = payees.map((payee) =>
    writeRecord(run, payee, multiplier, adjustments?.get(payee.employee.id) ?? []),
  )
  const unpaid = records.filter(({ net_salary }) => net_salary <= 0)
  const totals = totalsOf(records, bookDecimals(ctx.companyId))
  const employees_count = records.length
  const has_exceptions = unpaid.length > 0 ? 1 : 0
  updateRow('payroll_runs', run.id, {
    status: 'CALCULATED',
    approved_by: null,
    approved_by_name: null,
    approved_at: null,
    ...totals,
    employees_count,
    has_exceptions,
    validation_notes: joinNotes([
      ...unpaid.map(
        ({ employee_name, net_salary }) =>
          `الموظف (${employee_name}): صافي الراتب المستحق (${net_salary}) غير موجب.`,
      ),
      ...unexpectedPayNotes(run, records),
    ]),
  })
  const { total_gross_earnings, total_deductions, total_net_payable } = totals
  _logCompensationAudit(ctx, {
    entityType: 'PayrollRun',
    entityId: run.id,
    action: 'CALCULATE',
    newValues: {
      employees_count,
      total_gross_earnings,
      total_deductions,
      total_net_payable,
      has_exceptions,
    },
    reason: 'احتساب مسير الرواتب لجميع الموظفين المؤهلين',
  })
  return readRun(run.id)
}

/**
 * The employees that a run pays. Those in another run of the month, such as that of their department, are
 * left out. Those who were paid by hand get the rest, if there is one.
 */
function selectPayees(run: PayrollRun, withAbsence: boolean): Payee[] {
  const { company_id, pay_period_end: end } = run
  const paid = paidInOtherRuns(run)
  const scope = { department: run.department_id, employedOn: end, withAbsence }
  const byHand = paidByHand(run)
  return loadPayInputs(company_id, paidPeriod(run), scope)
    .filter(({ employee }) => !paid.has(employee.id))
    .map(({ employee, inputs }) => ({
      employee,
      inputs: { ...inputs, paidByHand: byHand.get(employee.id) },
    }))
    .filter(({ inputs }) => !inputs.paidByHand || earnsMore(inputs))
}

function earnsMore(inputs: Payee['inputs']): boolean {
  const { net_salary, advance_deductions } = computePay(inputs).amounts
  return net_salary + advance_deductions > 0
}

function writeRecord(
  run: PayrollRun,
  { employee, inputs }: Payee,
  multiplier: number,
  adjustments: readonly PayrollAdjustment[],
) {
  const record = recordedPay(inputs, adjustments, multiplier)
  const { company_id, payment_date, payroll_month: month, payroll_year: year } = run
  const notes = joinNotes([
    accountProblem(company_id, employee.id),
    record.net_salary > 0 ? null : `صافي الراتب صفري أو سالب (${record.net_salary})`,
  ])
  const id = newRowId('pay_', 'payroll_records', 8)
  insertRow('payroll_records', {
    id,
    company_id,
    employee_id: employee.id,
    month,
    year,
    payroll_run_id: run.id,
    ...record,
    payment_date,
    status: 'CALCULATED',
    has_exceptions: notes ? 1 : 0,
    exception_notes: notes,
  })
  for (const adjustment of adjustments)
    insertRow('payroll_adjustments', { ...adjustment, payroll_record_id: id })
  return { ...record, employee_id: employee.id, employee_name: employee.name }
}

/**
 * Why an employee has no ledger account, or null. This is only noted, because it can be corrected until the
 * run is approved.
 */
function accountProblem(companyId: string, employeeId: string): string | null {
  try {
    db.savepoint(() => ensureEmployeeAccount(companyId, employeeId))
    return null
  } catch (error) {
    if (error instanceof Refusal) return `حساب مالي: ${error.message}`
    throw error
  }
}
