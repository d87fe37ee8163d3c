import { round, wholeNumber } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import { and, containing, equal, type SqlClause } from '../../db/sql.ts'
import { checkHrPermission } from '../../hr/access.ts'
import { DEPARTMENT_NAME, employeeJoins, TITLE } from '../../hr/people.ts'
import { unlessAll } from '../../hr/requests.ts'
import type { Ctx } from '../../http/context.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import type { PayAmounts } from '../engine.ts'
import type { PayPeriod } from '../inputs.ts'
import {
  type PayrollAdjustment,
  type PayrollBreakdown,
  type PayrollRecord,
  readBreakdown,
} from './records.ts'

export type RunStatus =
  'DRAFT' | 'CALCULATED' | 'APPROVED' | 'POSTED' | 'PARTIALLY_PAID' | 'PAID' | 'REVERSED'

/** The totals of a run, each with the column of its records that it sums up. */
const TOTALS = {
  total_basic_salary: 'basic_salary',
  total_allowances: 'allowances',
  total_bonuses: 'bonuses',
  total_overtime_pay: 'overtime_pay',
  total_gross_earnings: 'gross_salary',
  total_advance_deductions: 'advance_deductions',
  total_other_deductions: 'other_deductions',
  total_absence_deductions: 'absence_deductions',
  total_lateness_deductions: 'lateness_deductions',
  total_deductions: 'deductions',
  total_net_payable: 'net_salary',
  total_employer_contributions: 'employer_contributions',
  total_employer_cost: 'total_employer_cost',
} as const satisfies Record<string, keyof PayAmounts>

export type RunTotals = Record<keyof typeof TOTALS, number>

export function totalsOf(records: readonly PayAmounts[], decimals: number): RunTotals {
  const totals = Object.entries(TOTALS).map(([total, amount]) => [
    total,
    records.reduce((sum, record) => round(sum + record[amount], decimals), 0),
  ])
  return Object.fromEntries(totals)
}

/** The salaries of a month, of the whole company or of one department. */
export interface PayrollRun extends RunTotals {
  id: string
  company_id: string
  code: string
  title: string
  pay_period_start: string
  pay_period_end: string
  payroll_month: number
  payroll_year: number
  pay_frequency: string
  department_id: string | null
  payment_date: string | null
  /** 1 if absence is deducted from the pay. */
  include_attendance_deductions: number
  status: RunStatus
  total_settled_amount: number
  employees_count: number
  has_exceptions: number
  validation_notes: string | null
  journal_entry_id: string | null
  settlement_journal_entry_id: string | null
  approved_by: string | null
  approved_by_name: string | null
  approved_at: string | null
  posted_by: string | null
  posted_by_name: string | null
  posted_at: string | null
  settled_by: string | null
  settled_by_name: string | null
  settled_at: string | null
  reversed_by: string | null
  reversed_by_name: string | null
  reversed_at: string | null
  reversal_reason: string | null
  notes: string | null
  created_by: string | null
  created_at: string
  updated_at: string
}

interface RunWithNames extends PayrollRun {
  department_name: string | null
  department_code: string | null
  journal_entry_number: string | null
  settlement_entry_number: string | null
}

export interface ListedRun extends RunWithNames {
  approved_by_user_name: string | null
  posted_by_user_name: string | null
  settled_by_user_name: string | null
}

/** The employee's data in the records of a run, on screen and in print. */
export interface PayeeColumns {
  employee_code: string
  employee_name: string
  employee_name_en: string | null
  national_id: string | null
  department_name: string
  position_title: string
  employee_account_code: string | null
  bank_name: null
  bank_account_number: null
  iban: null
}

export interface RunItem extends PayrollRecord, PayeeColumns {
  employee_account_name: string | null
  treasury_account_code: string | null
  treasury_account_name: string | null
  breakdown: PayrollBreakdown | null
}

export interface PayrollRunDetail extends RunWithNames {
  items: RunItem[]
  adjustments: (PayrollAdjustment & { employee_name: string; employee_code: string })[]
}

/** SQL for `PayeeColumns`; the query needs `employeeJoins` and `ACCOUNT_JOIN`. */
export const PAYEE_COLUMNS = `employee.code AS employee_code, employee.name AS employee_name,
  employee.name_en AS employee_name_en, employee.national_id, ${DEPARTMENT_NAME} AS department_name,
  ${TITLE.attendance} AS position_title, account.code AS employee_account_code,
  NULL AS bank_name, NULL AS bank_account_number, NULL AS iban`

export const ACCOUNT_JOIN = 'LEFT JOIN accounts account ON account.id = employee.account_id'

const RUN_COLUMNS = `run.*, department.name AS department_name, department.code AS department_code,
  accrual.entry_number AS journal_entry_number, settlement.entry_number AS settlement_entry_number`
const RUN_JOINS = `FROM payroll_runs run LEFT JOIN departments department ON department.id = run.department_id
  LEFT JOIN journal_entries accrual ON accrual.id = run.journal_entry_id
  LEFT JOIN journal_entries settlement ON settlement.id = run.settlement_journal_entry_id`

export const MISSING_RUN = 'مسير الرواتب غير موجود.'

export const requireRun = (companyId: string, id: unknown): PayrollRun =>
  requireOwned<PayrollRun>('payroll_runs', companyId, id, MISSING_RUN)

export type NamedRecord = PayrollRecord & Pick<PayeeColumns, 'employee_name' | 'employee_code'>

/** The records of a run by employee code. */
export const recordsOf = (runId: string): NamedRecord[] =>
  db.all<NamedRecord>(
    `SELECT record.*, employee.name AS employee_name, employee.code AS employee_code
     FROM payroll_records record JOIN employees employee ON employee.id = record.employee_id
     WHERE record.payroll_run_id = ? ORDER BY employee.code, record.rowid`,
    runId,
  )

export const paidPeriod = (run: PayrollRun): PayPeriod => ({
  month: run.payroll_month,
  year: run.payroll_year,
  start: run.pay_period_start,
  end: run.pay_period_end,
})

/** Whether a run can still be calculated and adjusted. */
export const isOpen = ({ status }: PayrollRun): boolean => status === 'DRAFT' || status === 'CALCULATED'

/** The runs of a fiscal year, by default the effective one, the latest month first. */
export function getPayrollRuns(ctx: Ctx, filters: Ctx['query'] = {}): ListedRun[] {
  checkHrPermission(ctx, 'getPayrollRuns')
  const { year, month, status, department_id, search, fiscalYearId } = filters
  const { sql, params } = and(
    { sql: 'run.company_id = ?', params: [ctx.companyId] },
    equalNumber('run.payroll_year', year) ?? withinFiscalYear(ctx.companyId, fiscalYearId),
    equalNumber('run.payroll_month', month),
    equal('run.status', unlessAll(status)),
    equal('run.department_id', department_id),
    containing(['run.code', 'run.title', 'run.notes', 'department.name'], textOf(search)),
  )
  return db.all<ListedRun>(
    `SELECT ${RUN_COLUMNS}, approver.name AS approved_by_user_name, poster.name AS posted_by_user_name,
       payer.name AS settled_by_user_name
     ${RUN_JOINS} LEFT JOIN users approver ON approver.id = run.approved_by
     LEFT JOIN users poster ON poster.id = run.posted_by LEFT JOIN users payer ON payer.id = run.settled_by
     WHERE ${sql} ORDER BY run.payroll_year DESC, run.payroll_month DESC, run.created_at DESC, run.rowid DESC`,
    ...params,
  )
}

/** Condition for a numeric column; undefined if the query names no number. */
export const equalNumber = (column: string, number: string | undefined): SqlClause | undefined =>
  number ? { sql: `${column} = ?`, params: [wholeNumber(number)] } : undefined

function withinFiscalYear(companyId: string, yearId: string | undefined): SqlClause | undefined {
  const year = getEffectiveFiscalYear(companyId, yearId)
  return year && monthsBetween('run.payroll_year', 'run.payroll_month', year.start_date, year.end_date)
}

/** Condition for rows whose month lies between two days. */
export const monthsBetween = (year: string, month: string, start: string, end: string): SqlClause => ({
  sql: `printf('%04d-%02d', ${year}, ${month}) BETWEEN ? AND ?`,
  params: [start.slice(0, 7), end.slice(0, 7)],
})

export function getPayrollRun(ctx: Ctx, id: string): PayrollRunDetail | undefined {
  checkHrPermission(ctx, 'getPayrollRuns')
  return findOwned('payroll_runs', ctx.companyId, id) ? readRun(id) : undefined
}

/** A run with its records and adjustments. The run must exist. */
export function readRun(id: string): PayrollRunDetail {
  const run = db.get<RunWithNames>(`SELECT ${RUN_COLUMNS} ${RUN_JOINS} WHERE run.id = ?`, id) as RunWithNames
  const items = db.all<Omit<RunItem, 'breakdown'>>(
    `SELECT record.*, ${PAYEE_COLUMNS}, account.name_ar AS employee_account_name,
       treasury.code AS treasury_account_code, treasury.name_ar AS treasury_account_name
     FROM payroll_records record ${employeeJoins('record.employee_id')} ${ACCOUNT_JOIN}
     LEFT JOIN accounts treasury ON treasury.id = record.treasury_account_id
     WHERE record.payroll_run_id = ? ORDER BY employee.code, record.created_at, record.rowid`,
    id,
  )
  const adjustments = db.all<PayrollRunDetail['adjustments'][number]>(
    `SELECT adjustment.*, employee.name AS employee_name, employee.code AS employee_code
     FROM payroll_adjustments adjustment JOIN employees employee ON employee.id = adjustment.employee_id
     WHERE adjustment.payroll_run_id = ? ORDER BY adjustment.created_at, adjustment.rowid`,
    id,
  )
  return { ...run, items: items.map((item) => ({ ...item, breakdown: readBreakdown(item) })), adjustments }
}
