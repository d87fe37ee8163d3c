import { numberOrZero, round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import type { AnyRow } from '../../db/connection.ts'
import { db } from '../../db/connections.ts'
import { and, containing, equal, type SqlClause } from '../../db/sql.ts'
import type { Actor } from '../access.ts'
import { employeeJoins } from '../people.ts'
import { unlessAll } from '../requests.ts'
import { buildReport, type ReportFilters, shareOf, sumOf, totalOf } from './report.ts'

/** The amounts of a payroll record that reports sum up. */
const AMOUNTS = [
  'basic_salary',
  'allowances',
  'bonuses',
  'overtime_pay',
  'gross_salary',
  'advance_deductions',
  'other_deductions',
  'deductions',
  'net_salary',
  'employer_contributions',
  'total_employer_cost',
] as const
type Amount = (typeof AMOUNTS)[number] | 'absence_deductions' | 'lateness_deductions'

type PayrollRecord = AnyRow & Record<Amount, number> & { run_status: string }

/** Leaves out records without a payroll run or an employee. */
const RECORDS = `FROM payroll_records record JOIN payroll_runs run ON run.id = record.payroll_run_id
  ${employeeJoins('record.employee_id')}`

const recordsIn = (companyId: string, { year, month, run_id }: ReportFilters): SqlClause =>
  and(
    { sql: 'record.company_id = ?', params: [companyId] },
    equal('record.year', year),
    equal('record.month', month),
    equal('record.payroll_run_id', run_id),
  )

/**
 * Earnings and deductions of each employee and month. Records of reversed runs are listed but not added to
 * the totals.
 */
export function getEarningsAndDeductionsReport(
  companyId: string,
  filters: ReportFilters = {},
  actor?: Actor,
) {
  return buildReport(companyId, 'getEarningsAndDeductionsReport', actor, (decimals) => {
    const { sql, params } = and(
      recordsIn(companyId, filters),
      equal('employee.department_id', filters.department_id),
      equal('record.employee_id', filters.employee_id),
      containing(['employee.name', 'employee.code', 'run.code'], textOf(filters.search)),
    )
    const rows = db.all<PayrollRecord>(
      `SELECT record.*, employee.code AS employee_code, employee.name AS employee_name, employee.national_id,
         COALESCE(department.name, 'عام') AS department_name, position.title AS position_title,
         run.code AS run_code, run.title AS run_title, run.status AS run_status,
         run.payment_date AS run_payment_date
       ${RECORDS} WHERE ${sql} ORDER BY record.year DESC, record.month DESC, employee.code`,
      ...params,
    )
    const records = rows.map((record) => ({
      ...record,
      gross_pay: record.gross_salary,
      net_pay: record.net_salary,
      total_deductions: record.deductions,
      advances_deduction: record.advance_deductions,
    }))
    const totals = earningTotals(
      rows.filter(({ run_status }) => run_status !== 'REVERSED'),
      decimals,
    )
    const summary = { ...totals, total_gross: totals.total_gross_salary, total_net: totals.total_net_salary }
    return { records, totals, summary, filters }
  })
}

const earningTotals = (records: readonly PayrollRecord[], decimals: number) => ({
  total_records: records.length,
  total_basic_salary: totalOf(records, 'basic_salary', decimals),
  total_allowances: totalOf(records, 'allowances', decimals),
  total_bonuses: totalOf(records, 'bonuses', decimals),
  total_overtime_pay: totalOf(records, 'overtime_pay', decimals),
  total_gross_salary: totalOf(records, 'gross_salary', decimals),
  total_advance_deductions: totalOf(records, 'advance_deductions', decimals),
  total_other_deductions: totalOf(records, 'other_deductions', decimals),
  total_absence_deductions: totalOf(records, 'absence_deductions', decimals),
  total_lateness_deductions: totalOf(records, 'lateness_deductions', decimals),
  total_deductions: totalOf(records, 'deductions', decimals),
  total_net_salary: totalOf(records, 'net_salary', decimals),
  total_employer_contributions: totalOf(records, 'employer_contributions', decimals),
  total_employer_cost: totalOf(records, 'total_employer_cost', decimals),
})

type Sums = Record<`sum_${(typeof AMOUNTS)[number]}`, number>

interface DepartmentSums extends Sums {
  department_name: string
  department_code: string | null
  department_id: string | null
  employee_records_count: number
  employee_count: number
}

/** Salary costs by department, without those of reversed runs. */
export function getSalaryExpenseByDepartmentReport(
  companyId: string,
  filters: ReportFilters = {},
  actor?: Actor,
) {
  return buildReport(companyId, 'getSalaryExpenseByDepartmentReport', actor, (decimals) => {
    const { sql, params } = recordsIn(companyId, filters)
    const groups = db.all<DepartmentSums>(
      `SELECT COALESCE(department.name, 'عام') AS department_name, department.code AS department_code,
         department.id AS department_id, COUNT(*) AS employee_records_count,
         COUNT(DISTINCT record.employee_id) AS employee_count,
         ${AMOUNTS.map((amount) => `TOTAL(record.${amount}) AS sum_${amount}`).join(', ')}
       ${RECORDS} WHERE ${sql} AND run.status <> 'REVERSED'
       GROUP BY department.id ORDER BY sum_gross_salary DESC`,
      ...params,
    )
    const gross = sumOf(groups, 'sum_gross_salary')
    const departments = groups.map((group) => expenseOf(group, gross, decimals))
    const totals = expenseTotals(departments, decimals)
    return { rows: departments, departments, totals, summary: totals, filters }
  })
}

function expenseOf(group: DepartmentSums, gross: number, decimals: number) {
  const rounded = AMOUNTS.filter((amount) => amount !== 'employer_contributions').map((amount) => [
    `sum_${amount}`,
    round(group[`sum_${amount}`], decimals),
  ])
  const sums: DepartmentSums = { ...group, ...Object.fromEntries(rounded) }
  return {
    ...sums,
    total_gross: sums.sum_gross_salary,
    total_employer_costs: sums.sum_total_employer_cost,
    total_department_cost: round(group.sum_gross_salary + group.sum_employer_contributions, decimals),
    cost_percentage: shareOf(group.sum_gross_salary, gross),
  }
}

function expenseTotals(departments: readonly ReturnType<typeof expenseOf>[], decimals: number) {
  const gross = totalOf(departments, 'sum_gross_salary', decimals)
  const employerCost = totalOf(departments, 'sum_total_employer_cost', decimals)
  return {
    total_departments: departments.length,
    // No one is counted twice, because an employee belongs to one department.
    total_employees_count: sumOf(departments, 'employee_count'),
    total_basic_salary: totalOf(departments, 'sum_basic_salary', decimals),
    total_gross: gross,
    total_gross_salary: gross,
    total_deductions: totalOf(departments, 'sum_deductions', decimals),
    total_net_salary: totalOf(departments, 'sum_net_salary', decimals),
    total_employer_costs: employerCost,
    total_employer_cost: employerCost,
    total_department_cost: totalOf(departments, 'total_department_cost', decimals),
  }
}

type PayrollRun = AnyRow & {
  status: string
  total_gross_earnings: number
  total_advance_deductions: number
  total_other_deductions: number
  total_deductions: number
  total_net_payable: number
  total_settled_amount: number
  posting_entry_number: string | null
  settlement_entry_number: string | null
}

const entryColumns = (entry: 'posting' | 'settlement'): string =>
  `${entry}.entry_number AS ${entry}_entry_number, ${entry}.date AS ${entry}_entry_date,
   ${entry}.total_debit AS ${entry}_entry_total`

/** Payroll runs with the journal entries that posted and settled them. */
export function getPayrollReconciliationReport(
  companyId: string,
  filters: ReportFilters = {},
  actor?: Actor,
) {
  return buildReport(companyId, 'getPayrollReconciliationReport', actor, (decimals) => {
    const { sql, params } = and(
      { sql: 'run.company_id = ?', params: [companyId] },
      equal('run.payroll_year', filters.year),
      equal('run.payroll_month', filters.month),
      equal('run.status', unlessAll(filters.status)),
    )
    const runs = db
      .all<PayrollRun>(
        `SELECT run.*, department.name AS department_name, ${entryColumns('posting')},
           ${entryColumns('settlement')}, treasury.code AS disbursement_account_code,
           treasury.name_ar AS disbursement_account_name
         FROM payroll_runs run LEFT JOIN departments department ON department.id = run.department_id
         LEFT JOIN journal_entries posting ON posting.id = run.journal_entry_id
         LEFT JOIN journal_entries settlement ON settlement.id = run.settlement_journal_entry_id
         LEFT JOIN accounts treasury ON treasury.id = (SELECT treasury_account_id FROM payroll_records
           WHERE payroll_run_id = run.id AND treasury_account_id IS NOT NULL
           ORDER BY settled_at DESC, rowid DESC LIMIT 1)
         WHERE ${sql} ORDER BY run.payroll_year DESC, run.payroll_month DESC, run.created_at DESC`,
        ...params,
      )
      .map((run) => reconcileRun(run, decimals))
    const totals = reconciliationTotals(runs, decimals)
    return { runs, totals, summary: totals, filters }
  })
}

const SETTLING = ['PARTIALLY_PAID', 'PAID']

function reconcileRun(run: PayrollRun, decimals: number) {
  const { status, posting_entry_number, settlement_entry_number } = run
  const isOwed = status === 'POSTED' || SETTLING.includes(status)
  const open = numberOrZero(run.total_net_payable) - numberOrZero(run.total_settled_amount)
  const unsettled_liability = isOwed ? Math.max(0, round(open, decimals)) : 0
  return {
    ...run,
    unsettled_liability,
    reconciliation_status: reconciliationStatus(status, unsettled_liability),
    total_gross: run.total_gross_earnings,
    total_net: run.total_net_payable,
    journal_entry_number: posting_entry_number,
    settlement_journal_entry_number: settlement_entry_number,
    is_posting_balanced: Boolean(posting_entry_number),
    is_settlement_balanced: Boolean(settlement_entry_number) || !SETTLING.includes(status),
  }
}

function reconciliationStatus(status: string, unsettled: number): string {
  if (status === 'REVERSED') return 'REVERSED'
  if (SETTLING.includes(status)) return unsettled === 0 ? 'RECONCILED' : 'PARTIALLY_SETTLED'
  return status === 'POSTED' ? 'POSTED_AWAITING_SETTLEMENT' : 'DRAFT_UNPOSTED'
}

function reconciliationTotals(runs: readonly ReturnType<typeof reconcileRun>[], decimals: number) {
  const gross = totalOf(runs, 'total_gross_earnings', decimals)
  const settled = totalOf(runs, 'total_settled_amount', decimals)
  const unsettled = totalOf(runs, 'unsettled_liability', decimals)
  return {
    total_runs: runs.length,
    total_gross_earnings: gross,
    total_gross_incurred: gross,
    total_advance_deductions: totalOf(runs, 'total_advance_deductions', decimals),
    total_other_deductions: totalOf(runs, 'total_other_deductions', decimals),
    total_net_payable: totalOf(runs, 'total_net_payable', decimals),
    total_settled_amount: settled,
    total_net_settled: settled,
    total_unsettled_liability: unsettled,
    total_outstanding_liability: unsettled,
  }
}
