/** Pay that a user enters for one employee, outside of payroll runs. */
import { calculatePayroll } from '../../../core/costing.ts'
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { and, type SqlClause } from '../../db/sql.ts'
import { checkHrPermission } from '../../hr/access.ts'
import type { EmployeeRow } from '../../hr/employees/employees.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readTextField } from '../../http/requestFields.ts'
import { type Account, getKnownAccount, insertAccount } from '../../ledger/chart/accounts.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { assertInYear } from '../../ledger/fiscal/missingYear.ts'
import { createJournalEntry } from '../../ledger/journal/entries.ts'
import { deductInstallments, totalAmount } from '../engine.ts'
import { readAmount, readDate, readPositiveOrZero } from '../fields.ts'
import { openInstallments } from '../inputs.ts'
import { _resolveDefaultSalaryAccounts } from '../ledger.ts'
import { hrOperation } from '../operation.ts'
import { credit, payableAccount, RECOVERED_MEMO } from './accrual.ts'
import { daysOf, monthOf } from './creation.ts'
import { assertStillOwed, repayFromPay } from './deductions.ts'
import { advanceLine, type PayrollRecord } from './records.ts'
import { equalNumber, monthsBetween } from './runs.ts'

export interface ListedRecord extends PayrollRecord {
  employee_name: string
  employee_code: string
  department: string | null
  employee_account_id: string | null
  employee_account_code: string | null
}

/** The payroll records of a month or year, from payroll runs and entered by hand, the latest first. */
export function getPayrollRecords(ctx: Ctx, { month, year }: Ctx['query'] = {}): ListedRecord[] {
  checkHrPermission(ctx, 'getPayrollRecords')
  const { sql, params } = and(
    { sql: 'record.company_id = ?', params: [ctx.companyId] },
    equalNumber('record.month', month),
    equalNumber('record.year', year) ?? withinFiscalYear(ctx.companyId),
  )
  return db.all<ListedRecord>(
    `SELECT record.*, employee.name AS employee_name, employee.code AS employee_code, employee.department,
       employee.account_id AS employee_account_id, account.code AS employee_account_code
     FROM payroll_records record JOIN employees employee ON employee.id = record.employee_id
     LEFT JOIN accounts account ON account.id = employee.account_id
     WHERE ${sql} ORDER BY record.created_at DESC, record.rowid DESC`,
    ...params,
  )
}

/** A fiscal year that lies within one calendar year shows all records of that calendar year. */
function withinFiscalYear(companyId: string): SqlClause | undefined {
  const year = getEffectiveFiscalYear(companyId)
  if (!year) return undefined
  const first = year.start_date.slice(0, 4)
  const last = year.end_date.slice(0, 4)
  return first === last
    ? equalNumber('record.year', first)
    : monthsBetween('record.year', 'record.month', year.start_date, year.end_date)
}

/** Creates the pay of an employee for a month and, if the form says so, posts it. */
export function createPayrollRecord(ctx: Ctx, data: RequestData): PayrollRecord {
  const isPosted = data.auto_post === true || readTextField(data, 'status').toUpperCase() === 'POSTED'
  // A transaction of its own, so that the record stays even if it cannot be posted yet.
  const record = hrOperation(ctx, { operation: 'createPayrollRecord' }, () => {
    // If the fiscal year is missing, refuse before anything is stored, because the form is sent again once
    // the year exists.
    if (isPosted) assertInYear(ctx.companyId, readDate(data, 'date') ?? ctx.clientLocalDate)
    const employee_id = readTextField(data, 'employee_id')
    const missing = 'الموظف غير موجود.'
    const employee = requireOwned<EmployeeRow>('employees', ctx.companyId, employee_id, missing)
    const paidMonth = monthOf(ctx, data)
    const { payroll_month: month, payroll_year: year } = paidMonth
    const id = newRowId('pay_', 'payroll_records', 8)
    insertRow('payroll_records', {
      id,
      company_id: ctx.companyId,
      employee_id,
      month,
      year,
      status: 'DRAFT',
      ...enteredPay(data, employee, daysOf(paidMonth).end),
    })
    return requireRecord(ctx.companyId, id)
  })
  return isPosted ? postPayrollRecord(ctx, record.id, data) : record
}

/** Overtime is paid and stored as part of the basic salary. The net pay is never negative. */
function enteredPay(data: RequestData, employee: EmployeeRow, endOfMonth: string) {
  const decimals = bookDecimals(employee.company_id)
  const month = {
    basicSalary: readPositiveOrZero(data, 'basic_salary', decimals),
    allowances: readPositiveOrZero(data, 'allowances', decimals),
    overtimeHours: readPositiveOrZero(data, 'overtime_hours', 4),
    overtimeHourlyRate: readPositiveOrZero(data, 'overtime_hourly_rate', 4),
    deductions: readAmount(data, 'deductions', decimals),
    taxRate: readAmount(data, 'tax_rate', 4),
    insuranceAmount: readAmount(data, 'insurance_amount', decimals),
  }
  const advancesEntered = readAmount(data, 'advances', decimals)
  const { netSalary } = calculatePayroll(month, decimals)
  const available = Math.min(advancesEntered ?? netSalary, netSalary)
  const taken = deductInstallments(
    installmentsToDeduct(employee, endOfMonth, advancesEntered),
    available,
    decimals,
  )
  const advance_deductions = totalAmount(taken, decimals)
  const pay = calculatePayroll({ ...month, advances: advancesEntered ?? advance_deductions }, decimals)
  return {
    basic_salary: round(pay.basicSalary + pay.overtimePay, decimals),
    allowances: pay.allowances,
    deductions: pay.totalDeductions,
    net_salary: pay.netSalary,
    advance_deductions,
    breakdown_json: taken.length > 0 ? JSON.stringify({ advances: taken.map(advanceLine) }) : null,
  }
}

/**
 * The instalments that are deducted. If the form names no amount for advances, only the last pay of an
 * employee who leaves deducts any, and then all.
 */
function installmentsToDeduct(
  { id, company_id, status, termination_date }: EmployeeRow,
  end: string,
  named?: number,
) {
  const isLast = status === 'TERMINATED' && (termination_date ?? '') <= end
  if (named === undefined && !isLast) return []
  const open = openInstallments(company_id, id)
  return named === undefined ? open.filter((one) => one.auto_deduct_from_payroll) : open
}

const requireRecord = (companyId: string, id: string): PayrollRecord =>
  requireOwned('payroll_records', companyId, id, 'سجل الراتب غير موجود.')

const ENTER_AGAIN_TEXT = 'يلزم إدخال الراتب من جديد.'

/** Refuses pay if a payroll run has paid the employee for the same month since it was entered. */
function assertNotPaidSince({ id }: PayrollRecord, { name }: EmployeeRow): void {
  const paid = db.get(
    `SELECT 1 FROM payroll_records entered JOIN payroll_records paid USING (company_id, employee_id, month, year)
     JOIN payroll_runs run ON run.id = paid.payroll_run_id
     WHERE entered.id = ? AND paid.status = 'POSTED'
       AND (paid.rowid > entered.rowid OR run.posted_at > entered.created_at)`,
    id,
  )
  if (paid)
    throw new Refusal(
      `${name}: تم ترحيل راتبه عن الشهر نفسه ضمن مسير الرواتب منذ إدخال هذا الراتب، لذلك ${ENTER_AGAIN_TEXT}`,
    )
}

/**
 * Posts what an employee is owed and the advances repaid from it. Records of a payroll run are refused,
 * because they are posted with the run.
 */
export function postPayrollRecord(ctx: Ctx, id: string, data: RequestData) {
  return hrOperation(ctx, { operation: 'postPayrollRecord' }, () => {
    const { companyId } = ctx
    const record = requireRecord(companyId, id)
    if (record.status === 'POSTED') throw new Refusal('تم ترحيل مسير الراتب هذا مسبقاً للأستاذ العام.')
    if (record.payroll_run_id) throw new Refusal('هذا السجل جزء من مسير رواتب شهري، ويتم ترحيله مع المسير.')
    const employee = findOwned<EmployeeRow>('employees', companyId, record.employee_id)
    if (!employee) throw new Refusal('بيانات الموظف المرتبط بمسير الراتب غير موجودة.')
    const account = payableAccount(companyId, employee.id)
    const decimals = bookDecimals(companyId)
    const net = round(record.net_salary, decimals)
    const recovered = record.advance_deductions
    if (net + recovered <= 0)
      throw new Refusal('صافي الراتب المستحق يجب أن يكون أكبر من الصفر للترحيل المحاسبي.')
    assertStillOwed([{ ...record, employee_name: employee.name }], ENTER_AGAIN_TEXT)
    assertNotPaidSince(record, employee)

    const month = `شهر ${record.month}/${record.year}`
    const date = readDate(data, 'date') ?? ctx.clientLocalDate
    const entry = createJournalEntry(ctx, {
      date,
      description: `استحقاق راتب ${month} — الموظف: ${employee.name} (${employee.code})`,
      reference_type: 'PAYROLL',
      reference_id: id,
      status: 'POSTED',
      lines: [
        {
          account_id: salariesAccount(companyId).id,
          debit: round(net + recovered, decimals),
          memo: `مصروف رواتب وأجور ${month} - ${employee.name}`,
        },
        ...credit(
          (recovered > 0 && _resolveDefaultSalaryAccounts(companyId).advancesAccId) || account.id,
          recovered,
          `${RECOVERED_MEMO} - ${employee.name} (${employee.code})`,
        ),
        ...credit(account.id, net, `صافي راتب مستحق ${month} - ${employee.name} (${account.code})`),
      ],
    })
    repayFromPay(ctx, record, { repayment_date: date })
    updateRow('payroll_records', id, { status: 'POSTED' })
    return {
      ...requireRecord(companyId, id),
      journal_entry_id: entry.id,
      journal_entry_number: entry.entry_number,
    }
  })
}

/** The account for salary expenses, created if the company has none. */
function salariesAccount(companyId: string): Account {
  const codes = ['321000', '5200'].map((code) => getKnownAccount(companyId, code))
  return (
    codes.find((account) => account?.is_posting) ??
    codes[0] ??
    insertAccount(companyId, {
      code: '321000',
      name_ar: 'رواتب و أجور',
      name_en: 'Salaries and Wages',
      type: 'EXPENSE',
      category: 'OPERATING_EXPENSE',
      parent_id: getKnownAccount(companyId, '321')?.id,
    })
  )
}
