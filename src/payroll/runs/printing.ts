/** The data of payslips and other printed payroll documents. */
import { nowUtc } from '../../../core/dates.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { checkHrPermission } from '../../hr/access.ts'
import { getEmployee } from '../../hr/employees/employees.ts'
import { employeeJoins } from '../../hr/people.ts'
import { totalOf } from '../../hr/reports/report.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { getAdvancesWithHistory, getEmployeeAdvances } from '../advances/advances.ts'
import { getEmployeeSalaryComponents } from '../assignments/assignments.ts'
import { getSalaryComponents } from '../components/components.ts'
import { getEmployeeCompensationPreview } from './preview.ts'
import { type PayrollRecord, readBreakdown } from './records.ts'
import { ACCOUNT_JOIN, getPayrollRun, MISSING_RUN, PAYEE_COLUMNS, type PayeeColumns } from './runs.ts'

const withPrintData = <Content extends object>({ company }: Ctx, content: Content) => ({
  company: company ?? {},
  ...content,
  generatedAt: nowUtc(),
})

interface Payslip extends PayrollRecord, PayeeColumns {
  run_code: string
  run_title: string
  pay_period_start: string
  pay_period_end: string
  run_payment_date: string | null
  employee_phone: string | null
}

/** The payslip of one employee for one payroll run. */
export function getEmployeePayslipData(ctx: Ctx, recordId: string) {
  checkHrPermission(ctx, 'getEmployeePayslipData')
  const record = db.get<Payslip>(
    `SELECT record.*, run.code AS run_code, run.title AS run_title, run.pay_period_start, run.pay_period_end,
       run.payment_date AS run_payment_date, ${PAYEE_COLUMNS}, employee.phone AS employee_phone
     FROM payroll_records record JOIN payroll_runs run ON run.id = record.payroll_run_id
     ${employeeJoins('record.employee_id')} ${ACCOUNT_JOIN}
     WHERE record.company_id = ? AND record.id = ?`,
    ctx.companyId,
    recordId,
  )
  if (!record) throw new Refusal('سجل قسيمة الراتب غير موجود.')
  return withPrintData(ctx, { record: { ...record, breakdown: readBreakdown(record) } })
}

export function getPayrollRunPrintData(ctx: Ctx, runId: string) {
  checkHrPermission(ctx, 'getPayrollRunPrintData')
  const run = getPayrollRun(ctx, runId)
  if (!run) throw new Refusal(MISSING_RUN)
  return withPrintData(ctx, { run })
}

/** Salary components, their assignments, and the resulting pay of a month. */
export function getSalaryComponentsPrintData(ctx: Ctx, filters: Ctx['query'] = {}) {
  checkHrPermission(ctx, 'getSalaryComponentsPrintData')
  const { employee_id = null, department_id = null, component_type } = filters
  const components = getSalaryComponents(ctx, filters)
  const assignments = getEmployeeSalaryComponents(ctx, filters)
  const preview = getEmployeeCompensationPreview(ctx, filters)
  const { month, year } = preview
  return withPrintData(ctx, {
    filters: { employee_id, department_id, component_type: component_type || 'ALL', month, year },
    components,
    assignments,
    preview,
  })
}

/** The advances of one or more employees, with their transactions and balances. */
export function getAdvanceStatementPrintData(ctx: Ctx, filters: Ctx['query'] = {}) {
  checkHrPermission(ctx, 'getAdvanceStatementPrintData')
  const { advance_id = null, employee_id = null, department_id = null } = filters
  const { date_from = null, date_to = null, status } = filters
  const ids = advance_id ? [advance_id] : getEmployeeAdvances(ctx, filters).map(({ id }) => id)
  const advances = getAdvancesWithHistory(ctx, ids)
  const [first, ...others] = advances
  const employeeId = employee_id ?? (others.length === 0 ? first?.employee_id : undefined)
  const active = advances.filter((advance) => !['REVERSED', 'REJECTED'].includes(advance.status))
  const decimals = bookDecimals(ctx.companyId)
  return withPrintData(ctx, {
    employee: (employeeId && getEmployee(ctx.companyId, employeeId)) || null,
    filters: { advance_id, employee_id, department_id, status: status || 'ALL', date_from, date_to },
    summary: {
      totalAdvancesCount: advances.length,
      activeAdvancesCount: active.length,
      totalPrincipal: totalOf(active, 'principal_amount', decimals),
      totalDisbursed: totalOf(active, 'disbursed_amount', decimals),
      totalRepaid: totalOf(active, 'repaid_amount', decimals),
      totalRemaining: totalOf(active, 'remaining_balance', decimals),
    },
    advances,
  })
}
