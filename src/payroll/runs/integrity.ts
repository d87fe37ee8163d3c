/** Checks payroll runs against their journal entries. */
import { nowUtc } from '../../../core/dates.ts'
import { tolerances } from '../../../core/invoice.ts'
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import { checkHrPermission } from '../../hr/access.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { KNOWN_CODE } from '../../ledger/chart/accounts.ts'
import { RECOVERED_MEMO, WITHHELD_MEMO } from './accrual.ts'
import type { PayrollRun } from './runs.ts'

/** Columns of a run's journal entry; null if the entry is missing. */
type EntryColumns<Kind extends string> = {
  [Column in `${Kind}_entry_number` | `${Kind}_entry_status`]: string | null
} & { [Column in `${Kind}_total_debit` | `${Kind}_total_credit`]: number | null }

type CheckedRun = PayrollRun & EntryColumns<'posting'> & EntryColumns<'settlement'>

interface Line {
  entry_id: string
  account_code: string
  /** The account's standard code, which stays if users change its code. */
  known_code: string
  account_name: string
  memo: string | null
  debit: number
  credit: number
}

type Lines = ReadonlyMap<string, readonly Line[]>

/**
 * Checks whether the journal entries of payroll runs agree with the runs, and whether each employee has an
 * account of their own. Reads the entries themselves and repairs nothing.
 */
export function reconcilePayrollAccountingIntegrity(ctx: Ctx, runId?: string) {
  checkHrPermission(ctx, 'reconcilePayrollAccountingIntegrity')
  const runs = readRuns(ctx.companyId, runId)
  if (runId && runs.length === 0) throw new Refusal('مسير الرواتب المحدد غير موجود.')
  const lines = readLines(runs)
  const decimals = bookDecimals(ctx.companyId)
  const reports = runs.map((run) => runReport(run, lines, decimals))
  const accounts = accountReports(ctx.companyId)
  const invalid = accounts.filter(({ is_valid }) => !is_valid).length
  const issues = [
    ...reports.flatMap(({ discrepancies }) => discrepancies),
    ...accounts.flatMap((account) => account.issues),
  ]
  const is_healthy = issues.length === 0
  const single = reports.length === 1 ? reports[0] : undefined
  const posting = single?.posting_entry ?? null
  const settlement = single?.settlement_entry ?? null
  return {
    is_healthy,
    run: reports[0]?.run ?? null,
    posting_journal_entry: posting,
    settlement_journal_entry: settlement,
    integrity_checks: {
      overall_status: is_healthy ? 'HEALTHY' : 'WARNING',
      is_healthy,
      posting_entry_exists: posting !== null,
      posting_entry_number: posting?.entry_number ?? null,
      posting_entry_balanced: single ? single.is_balanced : is_healthy,
      settlement_entry_exists: settlement !== null,
      settlement_entry_number: settlement?.entry_number ?? null,
      settlement_entry_balanced: single && settlement ? single.is_balanced : true,
      employees_count: accounts.length,
      employees_linked_accounts_count: accounts.length - invalid,
      // Always true, because a run changes its status in the transaction of its entry and cannot be posted
      // twice.
      prevent_duplicate_entries: true,
    },
    reconciliation_lines: posting?.lines ?? [],
    checked_runs_count: runs.length,
    reconciled_runs: reports,
    total_employees_checked: accounts.length,
    employee_accounts: accounts,
    invalid_employee_accounts_count: invalid,
    issues_count: issues.length,
    issues,
    timestamp: nowUtc(),
  }
}

const entryColumns = (entry: 'posting' | 'settlement'): string =>
  `${entry}.entry_number AS ${entry}_entry_number, ${entry}.status AS ${entry}_entry_status,
   ${entry}.total_debit AS ${entry}_total_debit, ${entry}.total_credit AS ${entry}_total_credit`

/** The given run, or all that were ever posted, the latest month first. */
function readRuns(companyId: string, runId?: string): CheckedRun[] {
  return db.all<CheckedRun>(
    `SELECT run.*, ${entryColumns('posting')}, ${entryColumns('settlement')} FROM payroll_runs run
     LEFT JOIN journal_entries posting ON posting.id = run.journal_entry_id
     LEFT JOIN journal_entries settlement ON settlement.id = run.settlement_journal_entry_id
     WHERE run.company_id = ?
       AND ${runId ? 'run.id = ?' : "run.status IN ('POSTED', 'PAID', 'PARTIALLY_PAID', 'REVERSED')"}
     ORDER BY run.payroll_year DESC, run.payroll_month DESC, run.created_at DESC, run.rowid DESC`,
    companyId,
    ...(runId ? [runId] : []),
  )
}

function readLines(runs: readonly PayrollRun[]): Lines {
  const entries = runs.flatMap((run) => [run.journal_entry_id, run.settlement_journal_entry_id])
  const { sql, params } = inList(
    'line.entry_id',
    entries.filter((id) => id !== null),
  )
  const lines = db.all<Line>(
    `SELECT line.entry_id, account.code AS account_code, ${KNOWN_CODE('account')} AS known_code, account.name_ar AS account_name, line.memo,
       COALESCE(line.debit, 0) AS debit, COALESCE(line.credit, 0) AS credit
     FROM journal_lines line JOIN accounts account ON account.id = line.account_id
     WHERE ${sql} ORDER BY line.rowid`,
    ...params,
  )
  return Map.groupBy(lines, ({ entry_id }) => entry_id)
}

function runReport(run: CheckedRun, lines: Lines, decimals: number) {
  const isPaid = run.status === 'PAID' || run.status === 'PARTIALLY_PAID'
  const accrual = isPaid || run.status === 'POSTED' ? checkAccrual(run, lines, decimals) : NOT_EXAMINED
  const payment = isPaid ? checkPayment(run, lines, decimals) : NOT_EXAMINED
  const discrepancies = [...accrual.issues, ...payment.issues]
  return {
    run_id: run.id,
    code: run.code,
    status: run.status,
    period: `${run.payroll_month}/${run.payroll_year}`,
    gross_earnings: run.total_gross_earnings,
    advance_deductions: run.total_advance_deductions,
    other_deductions: run.total_other_deductions,
    net_payable: run.total_net_payable,
    settled_amount: run.total_settled_amount,
    posting_entry: accrual.summary,
    settlement_entry: payment.summary,
    is_balanced: discrepancies.length === 0,
    discrepancies,
    run,
  }
}

const NOT_EXAMINED = { issues: [], summary: null }

function checkAccrual(run: CheckedRun, entries: Lines, decimals: number) {
  const { code, journal_entry_id: entry_id, posting_entry_number: entry_number } = run
  if (!entry_id || !entry_number)
    return {
      issues: [`المسير (${code}): مرحل محاسبياً ولكن قيد الاستحقاق مفقود في دفتر اليومية.`],
      summary: null,
    }
  const lines = entries.get(entry_id) ?? []
  const debit = sumOf(lines, 'debit', decimals)
  const credit = sumOf(lines, 'credit', decimals)
  const expenses = lines.filter(isExpense)
  const gross = round(sumOf(expenses, 'debit', decimals) - sumOf(expenses, 'credit', decimals), decimals)
  const advances = sumOf(lines.filter(isRecovery), 'credit', decimals)
  const net = sumOf(lines.filter(isPay), 'credit', decimals)
  const differ = (entered: number, stated: number) =>
    round(Math.abs(entered - stated), decimals) > tolerances(decimals).zero
  const { total_gross_earnings, total_advance_deductions, total_net_payable } = run
  const issues = [
    debit !== credit &&
      `قيد الاستحقاق (${entry_number}) لمسير (${code}) غير متوازن: مدين (${debit}) != دائن (${credit}).`,
    differ(gross, total_gross_earnings) &&
      `المسير (${code}): إجمالي المصروفات المدينة بالقيد (${gross}) لا يطابق إجمالي استحقاقات المسير (${total_gross_earnings}).`,
    differ(advances, total_advance_deductions) &&
      `المسير (${code}): استقطاعات السلف المقيدة (${advances}) لا تطابق استقطاعات المسير (${total_advance_deductions}).`,
    differ(net, total_net_payable) &&
      `المسير (${code}): صافي الرواتب المقيد بحسابات الموظفين (${net}) لا يطابق صافي المسير المستحق (${total_net_payable}).`,
  ]
  return {
    issues: issues.filter((issue) => issue !== false),
    summary: {
      entry_id,
      entry_number,
      total_debit: debit,
      total_credit: credit,
      lines_count: lines.length,
      lines: lines.map((line) =>
        summaryLine(line, line.debit > 0 ? 'استحقاق أجور ومصروفات' : 'مستحقات ذمم الموظفين'),
      ),
    },
  }
}

/** Checks only the latest payment. */
function checkPayment(run: CheckedRun, entries: Lines, decimals: number) {
  const { code, settlement_journal_entry_id: entry_id, settlement_entry_number: entry_number } = run
  if (!entry_id || !entry_number)
    return {
      issues: [`المسير (${code}): مسدد أو مسدد جزئياً ولكن قيد الصرف مفقود في دفتر اليومية.`],
      summary: null,
    }
  const lines = entries.get(entry_id) ?? []
  const debit = sumOf(lines, 'debit', decimals)
  const credit = sumOf(lines, 'credit', decimals)
  const issue = `قيد سداد المسير (${entry_number}) غير متوازن: مدين (${debit}) != دائن (${credit}).`
  return {
    issues: debit !== credit ? [issue] : [],
    summary: {
      entry_id,
      entry_number,
      total_debit: debit,
      total_credit: credit,
      lines: lines.map((line) => summaryLine(line, 'سداد مستحقات الرواتب')),
    },
  }
}

const sumOf = (lines: readonly Line[], side: 'debit' | 'credit', decimals: number): number =>
  round(
    lines.reduce((sum, line) => sum + line[side], 0),
    decimals,
  )

const hasMemo = ({ memo }: Line, beginning: string): boolean => Boolean(memo?.startsWith(beginning))

const isExpense = (line: Line): boolean =>
  line.known_code.startsWith('321') && line.known_code !== '321004' && !hasMemo(line, WITHHELD_MEMO)

const isOnEmployee = ({ known_code }: Line): boolean => known_code.startsWith('235')

const isRecovery = (line: Line): boolean =>
  line.known_code.startsWith('125') || (isOnEmployee(line) && hasMemo(line, RECOVERED_MEMO))

const isPay = (line: Line): boolean => isOnEmployee(line) && !hasMemo(line, RECOVERED_MEMO)

const summaryLine = ({ account_code, account_name, memo, debit, credit }: Line, defaultType: string) => ({
  account_code,
  account_name,
  item_type: memo || defaultType,
  debit,
  credit,
})

interface LinkedEmployee {
  employee_id: string
  employee_code: string
  employee_name: string
  account_id: string | null
  account_code: string | null
  known_code: string | null
  account_name: string | null
  is_posting: number | null
}

function accountReports(companyId: string) {
  const employees = db.all<LinkedEmployee>(
    `SELECT employee.id AS employee_id, employee.code AS employee_code, employee.name AS employee_name,
       employee.account_id, account.code AS account_code, account.name_ar AS account_name, account.is_posting,
       ${KNOWN_CODE('account')} AS known_code
     FROM employees employee LEFT JOIN accounts account ON account.id = employee.account_id
     WHERE employee.company_id = ? ORDER BY employee.code, employee.rowid`,
    companyId,
  )
  const holders = new Map<string | null, string>()
  return employees.map(({ is_posting, known_code, ...employee }) => {
    const issues = accountIssues({ ...employee, is_posting, known_code }, holders.get(employee.account_id))
    if (!holders.has(employee.account_id)) holders.set(employee.account_id, employee.employee_name)
    return {
      ...employee,
      account_code: employee.account_code ?? 'غير مرتبط',
      account_name: employee.account_name ?? 'غير محدد',
      is_valid: issues.length === 0,
      issues,
    }
  })
}

/** What is wrong with an employee's account. `holder` is another employee with the same account. */
function accountIssues(employee: LinkedEmployee, holder: string | undefined): string[] {
  const { employee_name: name, employee_code, account_code, known_code, is_posting } = employee
  if (!account_code)
    return [`الموظف (${name} - ${employee_code}): غير مرتبط بحساب مالي فرعي تحت حساب الموظفين (235).`]
  const issues = [
    !known_code?.startsWith('235') &&
      `الموظف (${name}): الحساب المرتبط (${account_code}) لا يتبع الشجرة الرقابية للموظفين (235).`,
    is_posting === 0 && `الموظف (${name}): الحساب المرتبط (${account_code}) حساب رئيسي غير قابل للترحيل.`,
    holder !== undefined &&
      `تكرار ربط حساب مالي: الحساب (${account_code}) مرتبط بأكثر من موظف (${holder} و ${name}).`,
  ]
  return issues.filter((issue) => issue !== false)
}
