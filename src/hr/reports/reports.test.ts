import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { CLERK, COMPANY, ctxOf } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { insertRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import { insertEntry, type JournalEntry, writeReversal } from '../../ledger/journal/writer.ts'
import { getEmployeeLedgerActivityReport } from './employeeAccounts.ts'
import { staffReports } from './endpoints.ts'
import { getManufacturingLaborReport } from './labor.ts'
import {
  getEarningsAndDeductionsReport,
  getPayrollReconciliationReport,
  getSalaryExpenseByDepartmentReport,
} from './payroll.ts'
import { getEmployeeHistoryReport, getEmployeeRegisterReport, getHeadcountReport } from './staff.ts'

const add = (table: string, id: string, values: Row = {}) =>
  insertRow(table, { id, company_id: COMPANY, ...values })

beforeEach(() => {
  const tables = `production_cost_allocations production_orders boms products payroll_records payroll_runs
    employee_advance_installments employee_advances employee_salary_components salary_components
    hr_compensation_audit_logs leave_requests leave_types journal_lines journal_entries employees departments
    positions accounts`
  for (const table of tables.split(/\s+/)) db.run(`DELETE FROM ${table}`)
  add('departments', 'sales', { code: 'D1', name: 'المبيعات' })
  add('departments', 'store', { code: 'D2', name: 'المخازن' })
  for (const [id, code] of Object.entries({ acc_mona: '235001', acc_omar: '235002', acc_cash: '121001' }))
    add('accounts', id, { code, name_ar: id, type: 'LIABILITY', balance: 7 })
  const mona = { code: 'E1', name: 'منى', department_id: 'sales', basic_salary: 4000, account_id: 'acc_mona' }
  add('employees', 'mona', { ...mona, status: 'ACTIVE', job_title: 'بائعة', employment_type: 'PART_TIME' })
  const omar = { code: 'E2', name: 'عمر', basic_salary: 2000, account_id: 'acc_omar', manager_id: 'mona' }
  add('employees', 'omar', { ...omar, status: 'TERMINATED', is_active: 0 })
})

it('every report requires a company and a permission', () => {
  for (const read of [
    getEmployeeRegisterReport,
    getHeadcountReport,
    getEarningsAndDeductionsReport,
    getSalaryExpenseByDepartmentReport,
    getPayrollReconciliationReport,
    getEmployeeLedgerActivityReport,
    getManufacturingLaborReport,
  ]) {
    assert.throws(() => read(''), { message: 'معرف الشركة مطلوب' })
    assert.throws(() => read(COMPANY, {}, ctxOf(CLERK)), { message: /^غير مصرح/, status: 403 })
    assert.deepEqual(read('nobody').company, {})
    assert.equal(read(COMPANY, {}, ctxOf()).company.id, COMPANY)
  }
  assert.equal(Object.keys(staffReports).length, 8)
})

describe('employee reports', () => {
  it('list employees with department, account balance and manager', () => {
    const { employees, summary } = getEmployeeRegisterReport(COMPANY, { status: 'ALL', search: ' 235 ' })
    assert.deepEqual(
      employees.map((row) => [row.name, row.department_name, row.account_balance, row.manager_name]),
      [
        ['منى', 'المبيعات', 7, null],
        ['عمر', null, 7, 'منى'],
      ],
    )
    assert.deepEqual(summary, {
      total_count: 2,
      active_count: 1,
      on_leave_count: 0,
      terminated_count: 1,
      total_basic_salary: 6000,
      average_basic_salary: 3000,
    })
    assert.equal(
      getEmployeeRegisterReport(COMPANY, { department_id: 'store' }).summary.average_basic_salary,
      0,
    )
  })

  it('count employees by department, position and employment type', () => {
    add('employees', 'hala', { department_id: 'sales', basic_salary: 'x', status: 'ON_LEAVE' })
    const { rows, byPosition, byEmploymentType, summary } = getHeadcountReport(COMPANY)
    assert.deepEqual(
      rows.map((row) => [row.department_name, row.headcount, row.percentage, row.salary_percentage]),
      [
        ['المبيعات', 2, 66.7, 66.7],
        ['عام', 1, 33.3, 33.3],
      ],
    )
    assert.deepEqual(
      byPosition.map(({ position_title, headcount }) => [position_title, headcount]),
      [
        ['موظف', 2],
        ['بائعة', 1],
      ],
    )
    assert.deepEqual(
      new Map(byEmploymentType.map((row) => [row.employment_type, row.count])).get('PART_TIME'),
      1,
    )
    assert.deepEqual([summary.total_headcount, summary.average_salary], [3, 2000])
  })

  it('show the history of an employee', () => {
    add('leave_types', 'sick', { code: 'L', name: 'مرضية' })
    const about = { employee_id: 'mona' }
    for (let day = 1; day <= 25; day++) {
      const start_date = `2026-01-${String(day).padStart(2, '0')}`
      add('leave_requests', start_date, {
        ...about,
        code: start_date,
        leave_type_id: 'sick',
        start_date,
        end_date: start_date,
      })
    }
    add('salary_components', 'car', { code: 'C', name: 'بدل انتقال' })
    add('employee_salary_components', 'own', { ...about, component_id: 'car' })
    const advance = { ...about, code: 'ADV', request_date: '2026-01-01', repayment_start_date: '2026-02-01' }
    add('employee_advances', 'adv', advance)
    for (const installment_number of [2, 1]) {
      const due = { due_date: '2026-02-01', payroll_month: 2, payroll_year: 2026 }
      add('employee_advance_installments', `i${installment_number}`, {
        ...about,
        advance_id: 'adv',
        installment_number,
        ...due,
      })
    }
    add('hr_compensation_audit_logs', 'log', { entity_type: 'Employee', entity_id: 'mona', action: 'X' })
    add('payroll_records', 'loose', { ...about, month: 1, year: 2026 })

    const history = getEmployeeHistoryReport(COMPANY, 'mona')
    assert.deepEqual(
      [history.leaves.length, history.leaves[0]?.start_date, history.leaves[0]?.leave_type_name],
      [20, '2026-01-25', 'مرضية'],
    )
    assert.equal(history.components[0]?.component_name, 'بدل انتقال')
    assert.deepEqual(
      history.advances[0]?.installments.map(({ id }) => id),
      ['i1', 'i2'],
    )
    assert.deepEqual([history.audit_logs.length, history.payroll_records.length], [1, 0])
    assert.throws(() => getEmployeeHistoryReport(COMPANY, 'x'), { message: 'الموظف غير موجود.' })
  })
})

describe('payroll reports', () => {
  const run = (id: string, status: string, values: Row = {}) =>
    add('payroll_runs', id, {
      code: id,
      title: id,
      pay_period_start: '2026-01-01',
      pay_period_end: '2026-01-31',
      payroll_month: 1,
      payroll_year: 2026,
      status,
      ...values,
    })
  const pay = (id: string, payroll_run_id: string, employee_id: string, gross_salary: number) =>
    add('payroll_records', id, {
      payroll_run_id,
      employee_id,
      gross_salary,
      month: 1,
      year: 2026,
      net_salary: gross_salary - 100,
      deductions: 100,
      employer_contributions: 120,
      total_employer_cost: gross_salary + 120,
    })

  it('count a reversed and repeated run once', () => {
    run('old', 'REVERSED')
    run('new', 'PAID')
    run('bonus', 'POSTED')
    pay('p1', 'old', 'mona', 800)
    pay('p2', 'new', 'mona', 800)
    pay('p3', 'bonus', 'mona', 100)
    pay('p4', 'new', 'omar', 100)
    const earnings = getEarningsAndDeductionsReport(COMPANY, { year: '2026' })
    assert.deepEqual([earnings.records.length, earnings.totals.total_gross_salary], [4, 1000])
    assert.equal(getEarningsAndDeductionsReport(COMPANY, { search: ' bon ' }).summary.total_net, 0)

    const { rows, totals } = getSalaryExpenseByDepartmentReport(COMPANY)
    assert.deepEqual(
      rows.map((row) => [row.department_id, row.employee_records_count, row.employee_count, row.total_gross]),
      [
        ['sales', 2, 1, 900],
        [null, 1, 1, 100],
      ],
    )
    assert.deepEqual([rows[0]?.total_department_cost, rows[0]?.cost_percentage], [1140, 90])
    assert.deepEqual([totals.total_employees_count, totals.total_department_cost], [2, 1360])
  })

  it('show a liability from the posting until the last payment', () => {
    const owed = { total_net_payable: 1000, total_settled_amount: 600, total_deductions: 77 }
    const states: [string, string, unsettled: number, isSettled: boolean][] = [
      ['APPROVED', 'DRAFT_UNPOSTED', 0, true],
      ['POSTED', 'POSTED_AWAITING_SETTLEMENT', 400, true],
      ['PARTIALLY_PAID', 'PARTIALLY_SETTLED', 400, false],
      ['REVERSED', 'REVERSED', 0, true],
    ]
    for (const [status, ...expected] of states) {
      run(status, status, owed)
      const [row] = getPayrollReconciliationReport(COMPANY, { status }).runs
      assert.deepEqual(
        [row?.reconciliation_status, row?.unsettled_liability, row?.is_settlement_balanced],
        expected,
      )
      assert.equal(row?.total_deductions, 77)
    }
    run('PAID', 'PAID', { ...owed, total_settled_amount: 1001 })
    const { runs, totals } = getPayrollReconciliationReport(COMPANY, { status: 'ALL', month: '1' })
    assert.equal(runs.find(({ status }) => status === 'PAID')?.reconciliation_status, 'RECONCILED')
    assert.equal(totals.total_outstanding_liability, 800)
  })
})

it('the ledger report gives opening, running and closing balances of employee accounts', () => {
  const post = (date: string, debit: number, credit: number, status: 'POSTED' | 'DRAFT' = 'POSTED') =>
    insertEntry(
      {
        company_id: COMPANY,
        entry_number: date,
        date,
        status,
        description: date,
        reference_type: 'MANUAL',
        created_by: null,
      },
      [
        { account_id: 'acc_mona', debit, credit },
        { account_id: 'acc_cash', debit: credit, credit: debit },
      ],
    )
  post('2026-01-10', 0, 500)
  post('2026-02-10', 200, 0)
  post('2026-02-11', 0, 99, 'DRAFT')
  // An entry and its reversal cancel each other out.
  const wrong = findOwned<JournalEntry>('journal_entries', COMPANY, post('2026-01-11', 0, 70))
  assert.ok(wrong)
  writeReversal(wrong, { date: '2026-01-12', reason: 'خطأ', authorizedBy: 'x' })
  const activity = (filters: Record<string, string>) => {
    const [account] = getEmployeeLedgerActivityReport(COMPANY, { employee_id: 'mona', ...filters }).accounts
    return [
      account?.opening_balance,
      account?.transactions.map(({ running_balance }) => running_balance),
      account?.closing_balance,
    ]
  }
  assert.deepEqual(activity({}), [0, [500, 570, 500, 300], 300])
  assert.deepEqual(activity({ date_from: '2026-02-01', date_to: '2026-02-28' }), [500, [300], 300])
  assert.deepEqual(activity({ date_from: '2026-03-01', date_to: '2026-01-01' }), [300, [], 300])
  db.run("UPDATE employees SET account_id = 'acc_cash' WHERE id = 'omar'")
  const { summary } = getEmployeeLedgerActivityReport(COMPANY)
  assert.deepEqual([summary.total_accounts, summary.net_liability_balance], [1, 300])
})

it('the labour report lists each production order once, with all its labour charges', () => {
  add('products', 'chair', { name: 'كرسي', sku: 'S' })
  add('boms', 'plan', { code: 'B', labor_cost: 400, yield_quantity: 100 })
  const order = (id: string, values: Row) =>
    add('production_orders', id, { order_number: id, product_id: 'chair', status: 'DONE', ...values })
  order('PO-1', { bom_id: 'plan', target_quantity: 50, labor_cost: 260 })
  order('PO-2', { target_quantity: 0 })
  order('PO-3', { target_quantity: 5 })
  add('journal_entries', 'je', { entry_number: 'JE-9', status: 'POSTED' })
  const charge = { production_order_id: 'PO-3', cost_type: 'LABOR' }
  add('production_cost_allocations', 'a1', { ...charge, amount: 30, journal_entry_id: 'je' })
  add('production_cost_allocations', 'a2', { ...charge, amount: 12.5 })
  add('production_cost_allocations', 'a3', { ...charge, amount: 99, cost_type: 'OVERHEAD' })

  const { orders, totals } = getManufacturingLaborReport(COMPANY, { status: 'ALL' })
  assert.deepEqual(
    orders.map((row) => [
      row.order_number,
      row.planned_labor_cost,
      row.actual_labor_cost,
      row.variance_percentage,
    ]),
    [
      ['PO-3', 0, 42.5, 0],
      ['PO-1', 200, 260, 30],
    ],
  )
  assert.deepEqual([orders[0]?.wip_entry_number, totals.total_absorbed_to_wip], ['JE-9', 42.5])
})
