/** Payroll records entered by hand, and the data of printed payroll documents. */
import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { assertBooksAgree } from '../../../tests/books.ts'
import { CLERK, COMPANY, ctxOf, OTHER_ADMIN } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { getAccountByCode } from '../../ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { createFiscalYear } from '../../ledger/fiscal/years.ts'
import { createEmployeeAdvance } from '../advances/requests.ts'
import { createPayrollRun } from './creation.ts'
import {
  getAdvanceStatementPrintData,
  getEmployeePayslipData,
  getPayrollRunPrintData,
  getSalaryComponentsPrintData,
} from './printing.ts'
import { createPayrollRecord, getPayrollRecords, postPayrollRecord } from './single.ts'

const ctx = ctxOf()
const refused = (work: () => unknown, message: string | RegExp) => assert.throws(work, { message })

seedDefaultAccounts(COMPANY)
createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })
for (const [id, name] of Object.entries({ mona: 'منى', omar: 'عمر' }))
  insertRow('employees', { id, company_id: COMPANY, code: id, name, basic_salary: 4500, is_active: 1 })

const enter = (data: RequestData = {}) =>
  createPayrollRecord(ctx, { employee_id: 'mona', month: 2, year: 2026, basic_salary: 5000, ...data })

describe('a payroll record entered by hand', () => {
  it('has its net pay computed from the entered values, and is posted once', () => {
    const { id, ...record } = enter({
      allowances: '500',
      overtime_hours: 10,
      overtime_hourly_rate: 25,
      tax_rate: 10,
      insurance_amount: 200,
      advances: 300,
    })
    assert.deepEqual(
      [record.basic_salary, record.allowances, record.deductions, record.net_salary, record.status],
      [5250, 500, 1075, 4675, 'DRAFT'],
    )
    const posted = postPayrollRecord(ctx, id, { date: '2026-02-28' })
    assert.match(posted.journal_entry_number, /^JE-/)
    assert.equal(getAccountByCode(COMPANY, '321000')?.balance, 4675)
    assertBooksAgree('posting a record')
    refused(() => postPayrollRecord(ctx, id, {}), 'تم ترحيل مسير الراتب هذا مسبقاً للأستاذ العام.')
  })

  it('remains a draft if it cannot be posted', () => {
    const entered = () => getPayrollRecords(ctx, { month: '3' }).map(({ status }) => status)
    refused(
      () => enter({ month: 3, deductions: 6000, auto_post: true }),
      'صافي الراتب المستحق يجب أن يكون أكبر من الصفر للترحيل المحاسبي.',
    )
    assert.deepEqual(entered(), ['DRAFT'])
    assert.equal(enter({ month: 3, status: 'POSTED' }).status, 'POSTED')
    refused(() => enter({ month: 3, basic_salary: 'abc' }), /غير صحيحة/)
    refused(() => enter({ employee_id: 'x' }), 'الموظف غير موجود.')
    refused(() => enter({ month: 13 }), /^شهر المسير غير صالح/)
    assert.deepEqual(entered(), ['POSTED', 'DRAFT'])
  })

  it('cannot replace the posting of a run, and requires permission', () => {
    const [item] = createPayrollRun(ctx, { payroll_month: 4, payroll_year: 2026 }).items
    refused(() => postPayrollRecord(ctx, item?.id ?? '', {}), /يتم ترحيله مع المسير/)
    refused(() => postPayrollRecord(ctxOf(OTHER_ADMIN), item?.id ?? '', {}), 'سجل الراتب غير موجود.')
    refused(() => getPayrollRecords(ctxOf(CLERK)), /^غير مصرح/)
    assert.equal(getPayrollRecords(ctx, { month: '4', year: '2026' }).length, 2)
  })

  it('is listed by fiscal year, even if that differs from the calendar year', () => {
    const listed = (start_date: string, end_date: string) => {
      db.run('UPDATE fiscal_years SET start_date = ?, end_date = ?', start_date, end_date)
      return new Set(getPayrollRecords(ctx).map(({ month }) => month))
    }
    assert.deepEqual(listed('2026-04-01', '2026-12-31'), new Set([4, 3, 2]))
    assert.deepEqual(listed('2025-07-01', '2026-03-31'), new Set([3, 2]))
    listed('2026-01-01', '2026-12-31')
  })
})

describe('print data', () => {
  it('of a payslip contain the employee and the details of the pay', () => {
    const run = createPayrollRun(ctx, { payroll_month: 5, payroll_year: 2026 })
    const { record, company } = getEmployeePayslipData(ctx, run.items[0]?.id ?? '')
    assert.deepEqual(
      [record.run_code, record.employee_name, record.department_name, record.position_title, record.iban],
      [run.code, 'منى', 'عام', 'موظف', null],
    )
    assert.match(record.employee_account_code ?? '', /^235/)
    assert.deepEqual(record.breakdown?.calculations, {
      gross: 4500,
      total_deductions: 0,
      net: 4500,
      employer_cost: 4500,
    })
    assert.equal('id' in company && company.id, COMPANY)
    assert.deepEqual(getPayrollRunPrintData(ctx, run.id).run, run)
    refused(() => getEmployeePayslipData(ctx, enter().id), 'سجل قسيمة الراتب غير موجود.')
    refused(() => getPayrollRunPrintData(ctxOf(OTHER_ADMIN), run.id), 'مسير الرواتب غير موجود.')
  })

  it('of components and advances cover all employees or one', () => {
    const { components, preview, filters } = getSalaryComponentsPrintData(ctx, {
      employee_id: 'omar',
      period_month: '2026-02',
    })
    assert.deepEqual([components.length, preview.employeesCount, filters.month], [9, 1, 2])
    assert.equal(preview.summary.totalNetPayablePreview, 4500)

    const lend = (employee_id: string, principal_amount: number) =>
      createEmployeeAdvance(ctx, { employee_id, principal_amount, installments_count: 2 })
    const { id } = lend('mona', 100)
    lend('omar', 50)
    const all = getAdvanceStatementPrintData(ctx)
    assert.deepEqual([all.summary.totalPrincipal, all.employee], [150, null])
    const one = getAdvanceStatementPrintData(ctx, { advance_id: id })
    assert.deepEqual([one.employee?.name, one.advances[0]?.installments.length], ['منى', 2])
    const none = getAdvanceStatementPrintData(ctx, { advance_id: 'x', status: '' })
    assert.deepEqual([none.summary.totalAdvancesCount, none.filters.status], [0, 'ALL'])
  })
})
