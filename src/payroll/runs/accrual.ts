/**
 * The journal entry of a payroll run. It debits the expenses, and credits what each employee is owed and what
 * is deducted for advances.
 */
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { Refusal } from '../../http/refusal.ts'
import type { Account } from '../../ledger/chart/accounts.ts'
import { ensureEmployeeAccount } from '../../ledger/chart/linked.ts'
import type { NewLine } from '../../ledger/journal/writer.ts'
import { _resolveDefaultSalaryAccounts, type SalaryAccounts } from '../ledger.ts'
import { type NamedRecord, type PayrollRun, recordsOf } from './runs.ts'
import { assertUpToDate } from './upToDate.ts'

/** Start of the memo for withheld amounts. Distinguishes these lines from expenses on the same account. */
export const WITHHELD_MEMO = 'مستقطعات وجزاءات إدارية من الأجور'
/** Start of the memo for recovered advances. Distinguishes these lines from pay on the employee's account. */
export const RECOVERED_MEMO = 'استقطاع أقساط سلف من الراتب'

export interface Accrual {
  records: readonly NamedRecord[]
  lines: readonly NewLine[]
}

/** The lines that post a run. Refuses a run that cannot be posted; creates missing accounts. */
export function accrualOf(run: PayrollRun): Accrual {
  const records = recordsOf(run.id)
  if (records.length === 0) throw new Refusal('مسير الرواتب لا يحتوي على أي بنود موظفين للترحيل المحاسبي.')
  assertUpToDate(run, records)
  const accounts = _resolveDefaultSalaryAccounts(run.company_id)
  const lines = accrualLines(run, records, accounts)
  assertBalanced(lines, records, bookDecimals(run.company_id))
  return { records, lines }
}

function accrualLines(run: PayrollRun, records: readonly NamedRecord[], accounts: SalaryAccounts): NewLine[] {
  const { code, company_id } = run
  const month = `شهر ${run.payroll_month}/${run.payroll_year}`
  const { salariesExpId: salaries, advancesAccId } = accounts
  if (!salaries) throw new Refusal('تعذر تحديد حساب مصروف الرواتب والأجور (321000) في شجرة الحسابات.')
  const { transportExpId = salaries, overtimeExpId = salaries, deductionsAccId = salaries } = accounts
  const withheld = round(
    run.total_other_deductions + run.total_absence_deductions + run.total_lateness_deductions,
    bookDecimals(company_id),
  )
  const payees = records
    .filter(({ advance_deductions, net_salary }) => advance_deductions > 0 || net_salary > 0)
    .map((record) => ({ ...record, account_id: payableAccount(company_id, record.employee_id).id }))
  return [
    ...expense(salaries, run.total_basic_salary, `الرواتب الأساسية التعاقدية - ${month} (${code})`),
    ...expense(transportExpId, run.total_allowances, `البدلات الشهرية الثابتة والمتغيرة - ${month}`),
    ...expense(salaries, run.total_bonuses, `مكافآت وحوافز الأداء - ${month}`),
    ...expense(overtimeExpId, run.total_overtime_pay, `أجور ساعات العمل الإضافي المعتمدة - ${month}`),
    ...expense(deductionsAccId, -withheld, `${WITHHELD_MEMO} - مسير ${code}`),
    ...payees.flatMap(({ account_id, advance_deductions, employee_name, employee_code }) =>
      credit(
        advancesAccId ?? account_id,
        advance_deductions,
        `${RECOVERED_MEMO} - ${employee_name} (${employee_code})`,
      ),
    ),
    ...payees.flatMap(({ account_id, net_salary, employee_name }) =>
      credit(account_id, net_salary, `صافي الراتب المستحق ${month} - ${employee_name}`),
    ),
  ]
}

/** A negative amount reduces the expense and is credited. */
const expense = (account_id: string, amount: number, memo: string): NewLine[] =>
  amount > 0 ? [{ account_id, debit: amount, memo }] : credit(account_id, -amount, memo)

/** Amounts that are not positive get no line. */
export const credit = (account_id: string, amount: number, memo: string): NewLine[] =>
  amount > 0 ? [{ account_id, credit: amount, memo }] : []

/** The ledger account that shows what the company owes an employee. */
export function payableAccount(companyId: string, employeeId: string): Account {
  const account = ensureEmployeeAccount(companyId, employeeId)
  if (!account) throw new Refusal('تعذر تحديد الحساب المالي الفرعي للموظف.')
  return account
}

/**
 * A run does not balance if an employee owes more than the pay, for example the taxes of a month without work, because
 * negative pay gets no line. The refusal names these employees and what to do.
 */
function assertBalanced(lines: readonly NewLine[], records: readonly NamedRecord[], decimals: number): void {
  const sumOf = (side: 'debit' | 'credit') =>
    round(
      lines.reduce((sum, line) => sum + (line[side] ?? 0), 0),
      decimals,
    )
  const debits = sumOf('debit')
  const credits = sumOf('credit')
  if (debits === credits) return
  const owing = records
    .filter(({ net_salary }) => net_salary < 0)
    .map(
      ({ employee_name, net_salary }) =>
        ` ${employee_name}: صافي الراتب سالب (${net_salary})، ويلزم تصحيحه بتسوية على راتبه.`,
    )
  throw new Refusal(
    `عدم توازن القيد المحاسبي لمسير الرواتب: المدين (${debits}) لا يتطابق مع الدائن (${credits}).${owing.join('')}`,
  )
}
