import { requireApproval } from '../../access/approval.ts'
import { bookDecimals } from '../../company/localization.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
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
export function calculatePayrollRun(ctx: Ctx, id: string, data: RequestData = {}): PayrollRunDetail {
  return hrOperation(ctx, { operation: 'createPayrollRun' }, () => {
    const run = requireRun(ctx.companyId, id)
    assertOpen(run)
    // If the first calculation was refused, the choice made at the creation still holds.
    const asked = run.status === 'DRAFT' && run.include_attendance_deductions === 1
    const { include_attendance_deductions: deductAbsence = asked } = data
    return calculate(ctx, run, { withAbsence: deductAbsence === true })
  })
}

/**
 * Calculates a run again and keeps its adjustments and the choice to deduct absence. With a manager's approval
 * this also reopens an approved run that is not posted, because it would block its month otherwise.
 */
export function recalculatePayrollRun(ctx: Ctx, id: string, data: RequestData = {}): PayrollRunDetail {
  return hrOperation(ctx, { operation: 'createPayrollRun' }, () => {
    const run = requireRun(ctx.companyId, id)
    if (run.status === 'APPROVED' && !run.journal_entry_id)
      requireApproval(ctx, { action: 'RECALCULATE_PAYROLL_RUN', entityType: 'PayrollRun', entityId: id })
    else assertOpen(run)
    const asked = run.include_attendance_deductions === 1
    const { include_attendance_deductions: deductAbsence = asked } = data
    return calculate(ctx, run, { withAbsence: deductAbsence === true, adjustments: adjustmentsIn(run) })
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

  const firstSalaries = firstBasicSalaries(run)
  // The database deletes their adjustments as well.
  db.run('DELETE FROM payroll_records WHERE payroll_run_id = ?', run.id)
  const multiplier = overtimeMultiplier(ctx.companyId)
  const records = payees.map(({ employee, inputs }) => {
    const earlier = adjustments?.get(employee.id) ?? []
    const pay = recordedPay(inputs, earlier, multiplier, firstSalaries.get(employee.id))
    return writeRecord(run, employee, pay, earlier)
  })
  const unpaid = records.filter(({ net_salary }) => net_salary <= 0)
  const totals = totalsOf(records, bookDecimals(ctx.companyId))
  const employees_count = records.length
  const has_exceptions = unpaid.length > 0 ? 1 : 0
  updateRow('payroll_runs', run.id, {
    status: 'CALCULATED',
    include_attendance_deductions: withAbsence ? 1 : 0,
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

/** The basic salary of each employee when the run was first calculated. Empty before that. */
const firstBasicSalaries = ({ id }: PayrollRun): Map<string, number> =>
  new Map(
    recordsOf(id).map((record) => [
      record.employee_id,
      readBreakdown(record)?.first_basic ?? record.basic_salary,
    ]),
  )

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
  employee: Payee['employee'],
  pay: ReturnType<typeof recordedPay>,
  adjustments: readonly PayrollAdjustment[],
) {
  const { company_id, payment_date, payroll_month: month, payroll_year: year } = run
  const notes = joinNotes([
    accountProblem(company_id, employee.id),
    pay.net_salary > 0 ? null : `صافي الراتب صفري أو سالب (${pay.net_salary})`,
  ])
  const id = newRowId('pay_', 'payroll_records', 8)
  insertRow('payroll_records', {
    id,
    company_id,
    employee_id: employee.id,
    month,
    year,
    payroll_run_id: run.id,
    ...pay,
    payment_date,
    status: 'CALCULATED',
    has_exceptions: notes ? 1 : 0,
    exception_notes: notes,
  })
  for (const adjustment of adjustments)
    insertRow('payroll_adjustments', { ...adjustment, payroll_record_id: id })
  return { ...pay, employee_id: employee.id, employee_name: employee.name }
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
