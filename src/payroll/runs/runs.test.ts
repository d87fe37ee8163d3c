import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { assertBooksAgree } from '../../../tests/books.ts'
import { CLERK, COMPANY, ctxOf, OTHER_ADMIN, OTHER_COMPANY } from '../../../tests/harness.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import { updateAttendanceRecord } from '../../hr/attendance/changes.ts'
import { updateEmployee } from '../../hr/employees/maintenance.ts'
import { datesOf, isWeekend } from '../../hr/leave/days.ts'
import { approveLeaveRequest, reverseLeaveRequest } from '../../hr/leave/decisions.ts'
import { createLeaveRequest } from '../../hr/leave/requests.ts'
import { getLeaveTypes } from '../../hr/leave/types.ts'
import { DEPARTMENTS } from '../../hr/organisation/lists.ts'
import { createMaster, deleteMaster, updateMaster } from '../../hr/organisation/masters.ts'
import { getEarningsAndDeductionsReport, getPayrollReconciliationReport } from '../../hr/reports/payroll.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { getAccountByCode } from '../../ledger/chart/accounts.ts'
import { createAccount, deleteAccount } from '../../ledger/chart/maintenance.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { createFiscalYear } from '../../ledger/fiscal/years.ts'
import { getEmployeeAdvance } from '../advances/advances.ts'
import { approveEmployeeAdvance } from '../advances/decisions.ts'
import { disburseEmployeeAdvance } from '../advances/disbursement.ts'
import { recordAdvanceRepayment } from '../advances/repayment.ts'
import { createEmployeeAdvance } from '../advances/requests.ts'
import { assignEmployeeSalaryComponent } from '../assignments/maintenance.ts'
import { ensureDefaultSalaryComponents } from '../components/components.ts'
import { updateSalaryComponent } from '../components/maintenance.ts'
import { adjustPayrollRecord } from './adjustment.ts'
import { calculatePayrollRun, recalculatePayrollRun } from './calculation.ts'
import { createPayrollRun } from './creation.ts'
import { reconcilePayrollAccountingIntegrity } from './integrity.ts'
import { approvePayrollRun, postPayrollRun } from './posting.ts'
import { getEmployeeCompensationPreview } from './preview.ts'
import { reversePayrollRun } from './reversal.ts'
import { getPayrollRun, getPayrollRuns, type PayrollRunDetail } from './runs.ts'
import { settlePayrollRun } from './settlement.ts'

const ctx = ctxOf()
const refused = (work: () => unknown, message: string | RegExp) => assert.throws(work, { message })

seedDefaultAccounts(COMPANY)
createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })

const hire = (id: string, name: string, basic_salary: number, more: Row = {}) =>
  insertRow('employees', {
    id,
    company_id: COMPANY,
    code: id,
    name,
    basic_salary,
    status: 'ACTIVE',
    is_active: 1,
    ...more,
  })

beforeEach(() => {
  const tables = `payroll_runs payroll_records employee_advances employee_salary_components salary_components
    attendance_records leave_requests account_days journal_lines journal_entries employees departments`
  for (const table of tables.split(/\s+/)) db.run(`DELETE FROM ${table}`)
  db.run("DELETE FROM accounts WHERE code LIKE '235_%'")
  db.run('UPDATE accounts SET balance = 0')
  insertRow('departments', { id: 'store', company_id: COMPANY, code: 'D1', name: 'المخازن' })
  // A name that contains the Arabic word for an advance.
  hire('mona', 'منى سلفيا', 6000)
  hire('omar', "عمر <b>'الأمين'</b>", 4500, { department_id: 'store' })
  ensureDefaultSalaryComponents(COMPANY)
})

const componentId = (code: string) =>
  db.get<{ id: string }>('SELECT id FROM salary_components WHERE company_id = ? AND code = ?', COMPANY, code)
    ?.id

const assign = (employee_id: string, code: string, data: RequestData) =>
  assignEmployeeSalaryComponent(ctx, {
    employee_id,
    component_id: componentId(code),
    effective_from: '2026-01-01',
    frequency: 'MONTHLY_RECURRING',
    ...data,
  })

/** Sets the percentage of a tax or an insurance that applies to all employees. */
const setRate = (code: string, percent: number, more: Row = {}) =>
  db.run(
    'UPDATE salary_components SET default_value = ?, effective_to = ? WHERE id = ?',
    percent,
    more.effective_to,
    componentId(code),
  )

/** The employees from whose pay anything but advances is deducted. */
function taxed(): string[] {
  const { items } = getEmployeeCompensationPreview(ctx, { month: '1', year: '2026' })
  return items.filter((item) => item.total_other_deductions > 0).map((item) => item.employee_id)
}

/** Creates a disbursed advance with equal instalments. */
function lend(
  employee_id: string,
  principal_amount: number,
  installments_count: number,
  start = '2026-02-01',
) {
  const terms = { principal_amount, installments_count, repayment_start_date: start }
  const { id } = createEmployeeAdvance(ctx, { employee_id, request_date: '2026-01-05', ...terms })
  approveEmployeeAdvance(ctx, id, {})
  disburseEmployeeAdvance(ctx, id, { disbursement_date: '2026-01-06', treasury_account_id: '121000' })
  return id
}

const run = (month: number, data: RequestData = {}) =>
  createPayrollRun(ctx, { payroll_month: month, payroll_year: 2026, ...data })

function post(month: number, data: RequestData = {}): PayrollRunDetail {
  const { id } = run(month, data)
  approvePayrollRun(ctx, id, {})
  return postPayrollRun(ctx, id, {})
}

const absent = (employee_id: string, day: string) =>
  insertRow('attendance_records', {
    id: day,
    company_id: COMPANY,
    code: day,
    employee_id,
    attendance_date: day,
    status: 'ABSENT',
    is_active: 1,
  })

const recordOf = (detail: PayrollRunDetail, employee: string) => {
  const record = detail.items.find(({ employee_id }) => employee_id === employee)
  assert.ok(record, `${employee} is not in the run.`)
  return record
}

const balance = (code: string) => getAccountByCode(COMPANY, code)?.balance

const owed = (advanceId: string) => getEmployeeAdvance(ctx, advanceId)?.remaining_balance

describe('the calculation of pay', () => {
  /** By month and employee: gross, advances, other deductions, absence, net pay and employer cost. */
  const BY_HAND = {
    1: {
      // 6000 + 300 transport allowance; 2 % tax. The employer contributes 10 %.
      mona: [6300, 0, 120, 0, 6180, 6900],
      omar: [4500, 0, 90, 0, 4410, 4950],
    },
    2: {
      // 6000 / 240 × 1.5 × 10 hours = 375 of overtime; the first instalment.
      mona: [6675, 250, 120, 0, 6305, 7275],
      // A housing allowance of 25 % of 4500 from February on.
      omar: [5625, 0, 90, 0, 5535, 6075],
      // Hired on the last day of February and paid in full. Her own tax rate of 5 % gives 166.67.
      hala: [3333.33, 0, 166.67, 0, 3166.66, 3666.66],
    },
    3: {
      mona: [6300, 250, 120, 0, 5930, 6900],
      // Two days of absence at 4500 / 30.
      omar: [5625, 0, 90, 300, 5235, 6075],
      hala: [3333.33, 0, 166.67, 0, 3166.66, 3666.66],
    },
  }

  it('gives the figures computed by hand in runs, preview, reports and ledger', () => {
    setRate('CMP-008', 2)
    setRate('CMP-009', 10)
    hire('hala', 'هالة', 3333.33, { hire_date: '2026-02-28' })
    assign('mona', 'CMP-002', { value: 300 })
    const overtime = {
      value: 1.5,
      units_count: 10,
      frequency: 'ONE_TIME',
      payroll_month: 2,
      payroll_year: 2026,
    }
    assert.equal(assign('mona', 'CMP-005', overtime).calculated_amount, 375)
    assign('omar', 'CMP-003', { value: 25, effective_from: '2026-02-01' })
    assign('hala', 'CMP-008', { value: 5 })
    // The basic salary comes from the employee record, so this assignment must not add it again.
    assign('hala', 'CMP-001', { value: 3333.33 })
    const advance = lend('mona', 1000, 4)
    for (const day of ['2026-03-02', '2026-03-03', '2026-04-01']) absent('omar', day)

    for (const [key, expected] of Object.entries(BY_HAND)) {
      const month = Number(key)
      const preview = getEmployeeCompensationPreview(ctx, { month: key, year: '2026' })
      const { id } = run(month, { include_attendance_deductions: true })
      recalculatePayrollRun(ctx, id)
      approvePayrollRun(ctx, id, {})
      const detail = postPayrollRun(ctx, id, {})
      const paid = detail.items.map((record) => [
        record.employee_id,
        [
          record.gross_salary,
          record.advance_deductions,
          record.other_deductions,
          record.absence_deductions,
          record.net_salary,
          record.total_employer_cost,
        ],
      ])
      assert.deepEqual(Object.fromEntries(paid), expected, `month ${month}`)
      for (const item of preview.items.filter(({ employee_id }) => employee_id in expected)) {
        const { absence_deductions, net_salary } = recordOf(detail, item.employee_id)
        assert.equal(item.net_payable_preview, net_salary + absence_deductions)
      }
      const { totals } = getEarningsAndDeductionsReport(COMPANY, { month: key })
      const [report] = getPayrollReconciliationReport(COMPANY, { month: key }).runs
      assert.deepEqual(
        [totals.total_gross_salary, totals.total_net_salary, totals.total_employer_cost],
        [detail.total_gross_earnings, detail.total_net_payable, detail.total_employer_cost],
      )
      assert.equal(report?.unsettled_liability, detail.total_net_payable)
      assertBooksAgree(`posting month ${month}`)
    }
    assert.equal(owed(advance), 500)
    assert.equal(balance('125001'), 500)
    const { issues } = reconcilePayrollAccountingIntegrity(ctx)
    assert.deepEqual(issues, [])
  })

  it('uses the decimal places of the company, also in the totals of 25 salaries', () => {
    settings.write(COMPANY, 'number_decimal_places', '3', 'general')
    db.run('DELETE FROM employees')
    for (let i = 1; i <= 25; i++) hire(`e${i}`, `موظف ${i}`, 450.125)
    // A transport allowance of a third of the salary, and a tax of 0.1 % for everyone.
    setRate('CMP-008', 0.1)
    assign('e1', 'CMP-002', { value: 150.042 })
    const advance = lend('e1', 100, 3)
    absent('e2', '2026-02-02')
    const preview = getEmployeeCompensationPreview(ctx, { month: '2', year: '2026' })
    const { id, items } = run(2, { include_attendance_deductions: true })
    const adjusted = adjustPayrollRecord(ctx, items[0]?.id ?? '', { amount: '0.005', reason: 'فرق' })

    const { total_basic_salary, total_gross_earnings, total_other_deductions } = adjusted
    assert.deepEqual(
      [total_basic_salary, total_gross_earnings, total_other_deductions],
      [11253.125, 11403.172, 11.25],
    )
    assert.deepEqual(
      [recordOf(adjusted, 'e1').advance_deductions, recordOf(adjusted, 'e2').net_salary],
      [
        33.333,
        // 450.125 less 0.45 of tax and one day at 15.004.
        434.671,
      ],
    )
    assert.equal(preview.summary.totalBasicSalary, 11253.125)

    approvePayrollRun(ctx, id, {})
    const paid = settlePayrollRun(ctx, id, { payment_account_id: '121000' })
    assert.equal(paid.total_settled_amount, adjusted.total_net_payable)
    assert.equal(owed(advance), 66.667)
    const { totals } = getEarningsAndDeductionsReport(COMPANY, { month: '2' })
    assert.equal(totals.total_net_salary, adjusted.total_net_payable)
    const [reconciled] = getPayrollReconciliationReport(COMPANY, { month: '2' }).runs
    assert.deepEqual(
      [reconciled?.total_net, reconciled?.unsettled_liability],
      [adjusted.total_net_payable, 0],
    )
    assert.deepEqual(reconcilePayrollAccountingIntegrity(ctx).issues, [])
    assertBooksAgree('paying in thousandths')
    settings.write(COMPANY, 'number_decimal_places', '2', 'general')
  })

  it('deducts absence and unpaid leave, but not paid leave', () => {
    const [annual, unpaid] = ['LVT-001', 'LVT-004'].map(
      (code) => getLeaveTypes(ctx, {}).find((type) => type.code === code)?.id,
    )
    const leave = (
      leave_type_id: string | undefined,
      start_date: string,
      end_date?: string,
      more: RequestData = {},
    ) => {
      const request = createLeaveRequest(ctx, {
        employee_id: 'mona',
        leave_type_id,
        start_date,
        end_date,
        ...more,
      })
      return approveLeaveRequest(ctx, request.id, {})
    }
    const markPresent = (day: string) => {
      const marked = db.get<{ id: string }>(
        'SELECT id FROM attendance_records WHERE attendance_date = ? AND is_active = 1',
        day,
      )
      updateAttendanceRecord(ctx, marked?.id ?? '', { status: 'PRESENT', check_in: '09:00', reason: 'حضرت' })
    }
    /** Marks the employee as absent on every day from Sunday to Thursday. */
    const missWorkingDays = (from = '2026-01-01') => {
      for (const day of datesOf(from, '2026-01-31')) if (!isWeekend(day)) absent('mona', day)
    }
    updateRow('leave_types', annual ?? '', { allow_negative_balance: 1 })
    const cases: [days: number, description: string, work: () => void][] = [
      [
        0,
        'paid leave for a past absence',
        () => {
          absent('mona', '2026-01-05')
          leave(annual, '2026-01-05')
        },
      ],
      [
        1,
        'reversed paid leave for a past absence',
        () => {
          absent('mona', '2026-01-05')
          reverseLeaveRequest(ctx, leave(annual, '2026-01-05').id, {})
        },
      ],
      [
        0.5,
        'absence on a day with half a day of leave',
        () => {
          absent('mona', '2026-01-05')
          leave(annual, '2026-01-05', undefined, { is_half_day: true })
        },
      ],
      [10, 'ten days of unpaid leave', () => leave(unpaid, '2026-01-05', '2026-01-14')],
      [
        0.5,
        'half a day of unpaid leave',
        () => leave(unpaid, '2026-01-05', undefined, { is_half_day: true }),
      ],
      [
        1,
        'unpaid leave on a day also marked as absent',
        () => {
          absent('mona', '2026-01-05')
          leave(unpaid, '2026-01-05')
        },
      ],
      [
        2,
        'three days of unpaid leave, one of them worked',
        () => {
          leave(unpaid, '2026-01-05', '2026-01-07')
          markPresent('2026-01-06')
        },
      ],
      [
        6,
        'working days of unpaid leave that began last month',
        () => leave(unpaid, '2025-12-28', '2026-01-10', { exclude_weekends: true }),
      ],
      [30, 'unpaid leave for a month of 31 days', () => leave(unpaid, '2026-01-01', '2026-01-31')],
      [
        30,
        'unpaid leave for all working days of a month',
        () => leave(unpaid, '2026-01-01', '2026-01-31', { exclude_weekends: true }),
      ],
      [30, 'absence on all working days of a month', () => missWorkingDays()],
      [
        30,
        'absence on all working days of a month with a holiday',
        () => {
          missWorkingDays()
          db.run("UPDATE attendance_records SET status = 'HOLIDAY' WHERE attendance_date = '2026-01-07'")
        },
      ],
      [
        21,
        'absence on all working days of a month, one Friday worked',
        () => {
          missWorkingDays()
          absent('mona', '2026-01-02')
          markPresent('2026-01-02')
        },
      ],
      [
        10,
        'absence after half a month of paid leave',
        () => {
          leave(annual, '2026-01-01', '2026-01-15')
          missWorkingDays('2026-01-16')
        },
      ],
      [
        30,
        'absence on all working days since the employee was hired',
        () => {
          updateRow('employees', 'mona', { hire_date: '2026-01-18' })
          missWorkingDays('2026-01-18')
        },
      ],
    ]
    for (const [days, description, work] of cases) {
      for (const table of ['leave_requests', 'attendance_records', 'payroll_runs'])
        db.run(`DELETE FROM ${table}`)
      work()
      const { absence_deductions, breakdown } = recordOf(
        run(1, { include_attendance_deductions: true }),
        'mona',
      )
      assert.equal(absence_deductions, 200 * days, description)
      assert.equal(breakdown?.deductions.length, days ? 1 : 0, description)
    }
    db.run("UPDATE payroll_runs SET status = 'REVERSED'")
    const { id } = run(2, { include_attendance_deductions: true })
    leave(unpaid, '2026-02-01', '2026-02-28')
    refused(() => approvePayrollRun(ctx, id, {}), /^منى سلفيا: .*يلزم إعادة احتساب المسير/)
    assert.equal(recordOf(recalculatePayrollRun(ctx, id), 'mona').net_salary, 0)
  })

  it('charges taxes and insurance only to eligible employees', () => {
    setRate('CMP-008', 2)
    const charged = (eligibility_scope: string, eligibility_filter_value: string | null = null) => {
      updateRow('salary_components', componentId('CMP-008') ?? '', {
        eligibility_scope,
        eligibility_filter_value,
      })
      return taxed()
    }
    assert.deepEqual(charged('ALL_EMPLOYEES'), ['mona', 'omar'])
    assert.deepEqual(charged('DEPARTMENT', 'المخازن'), ['omar'])
    assert.deepEqual(charged('DEPARTMENT', 'عام'), ['mona'])
    assert.deepEqual(charged('ASSIGNED_ONLY'), [])
    assign('mona', 'CMP-008', { value: 5 })
    assert.deepEqual(charged('ASSIGNED_ONLY'), ['mona'])
  })

  it('is posted and reversed even if the company has added an account below that of the wages', () => {
    const wages = getAccountByCode(COMPANY, '321000')
    const branch = createAccount(ctx, {
      code: '3210009',
      name_ar: 'رواتب الفرع',
      type: 'EXPENSE',
      parent_id: wages?.id,
    })
    assert.equal(getAccountByCode(COMPANY, '321000')?.is_parent, 1)
    const { id } = post(1)
    reversePayrollRun(ctx, id, { reason: 'خطأ' })
    assertBooksAgree('a reversed run')
    deleteAccount(ctx, branch.id)
  })

  it('charges the taxes of a department whatever its name, and also if it is deleted and added again', () => {
    const department = { eligibility_scope: 'DEPARTMENT', eligibility_filter_value: 'المخازن' }
    updateSalaryComponent(ctx, componentId('CMP-008') ?? '', { ...department, default_value: 2 })
    updateMaster(ctx, DEPARTMENTS, 'store', { name: 'المستودعات' })
    assert.deepEqual(taxed(), ['omar'])

    updateSalaryComponent(ctx, componentId('CMP-008') ?? '', { eligibility_filter_value: 'store' })
    const moveOmar = (id: string | null) => updateEmployee(ctx, 'omar', { department_id: id })
    moveOmar(null)
    deleteMaster(ctx, DEPARTMENTS, 'store')
    moveOmar(createMaster(ctx, DEPARTMENTS, { name: 'المستودعات' }).id)
    assert.deepEqual(taxed(), ['omar'])
  })

  it('ignores expired rates and employees of another run in the month', () => {
    setRate('CMP-008', 2, { effective_to: '2026-01-31' })
    assert.equal(recordOf(run(2), 'mona').other_deductions, 0)
    refused(() => run(2, { department_id: 'store' }), /^لا يوجد موظفون مؤهلون/)
    // The run of the department stays a draft, and includes omar once no other run pays him.
    const [draft] = getPayrollRuns(ctx, { status: 'DRAFT' })
    assert.deepEqual([draft?.code, draft?.department_name], ['PRUN-2026-02-002', 'المخازن'])
    db.run("DELETE FROM payroll_runs WHERE code = 'PRUN-2026-02-001'")
    const detail = calculatePayrollRun(ctx, draft?.id ?? '')
    assert.deepEqual(
      detail.items.map(({ employee_id, other_deductions }) => [employee_id, other_deductions]),
      [['omar', 0]],
    )
    assert.deepEqual(
      run(2).items.map(({ employee_id }) => employee_id),
      ['mona'],
    )
  })
})

describe('a payroll run', () => {
  it('includes employees who worked until the last day of the month', () => {
    const paid = (month: number) => run(month).items.map(({ employee_id }) => employee_id)
    const leave = (day: string) =>
      db.run(
        "UPDATE employees SET status = 'TERMINATED', is_active = 0, termination_date = ? WHERE id = 'omar'",
        day,
      )
    leave('2026-01-31')
    assert.deepEqual([paid(1), paid(2)], [['mona', 'omar'], ['mona']])
    const { items } = getEmployeeCompensationPreview(ctx, { month: '1', year: '2026' })
    assert.equal(items.length, 1)
  })

  it('prevents the deletion of its department', () => {
    const { id } = run(1, { department_id: 'store' })
    const remove = () => deleteMaster(ctx, DEPARTMENTS, 'store')
    // Moving the employees would not help, because the run itself refers to the department.
    refused(remove, /^لا يمكن حذف القسم \(المخازن\) لوجود مسير رواتب خاص به \(PRUN-2026-01-001\)/)
    db.run('UPDATE employees SET department_id = NULL')
    refused(() => recalculatePayrollRun(ctx, id), /^لا يوجد موظفون مؤهلون/)
    db.run("UPDATE payroll_runs SET status = 'REVERSED'")
    remove()
  })

  it('is created once for a month, with its own code', () => {
    const first = run(1, { auto_calculate: false })
    assert.deepEqual(
      [first.code, first.title, first.status, first.pay_period_end, first.payment_date, first.items],
      ['PRUN-2026-01-001', 'مسير رواتب شهر 1/2026', 'DRAFT', '2026-01-31', '2026-01-31', []],
    )
    refused(() => run(1), 'مسير رواتب لهذا الشهر (1/2026) مسجل مسبقاً برقم (PRUN-2026-01-001) وحالته (DRAFT).')
    for (const month of [0, 13, 1.5, 'x'])
      refused(() => run(2, { payroll_month: month }), 'شهر المسير غير صالح (يجب أن يكون بين 1 و 12).')
    for (const year of [1999, 2101]) refused(() => run(2, { payroll_year: year }), 'سنة المسير غير صالحة.')
    refused(
      () => run(2, { pay_period_start: '2026-03-01' }),
      'تاريخ بداية الفترة يجب أن يكون قبل أو يساوي تاريخ النهاية.',
    )
    refused(() => run(2, { pay_period_end: '2026-02-30' }), /غير صحيح/)
    assert.equal(getPayrollRuns(ctx).length, 1)
    assert.equal(createPayrollRun(ctx, {}).code, 'PRUN-2026-03-001')
    assert.deepEqual(
      getPayrollRuns(ctx, { search: '2026-03' }).map(({ payroll_month }) => payroll_month),
      [3],
    )
  })

  it('deducts absence as asked at its creation, even if its first calculation was refused', () => {
    absent('omar', '2026-01-05')
    for (const act of [calculatePayrollRun, recalculatePayrollRun]) {
      db.run('DELETE FROM payroll_runs')
      db.run("UPDATE employees SET is_active = 0 WHERE id = 'omar'")
      refused(
        () => run(1, { department_id: 'store', include_attendance_deductions: true }),
        /^لا يوجد موظفون مؤهلون/,
      )
      db.run("UPDATE employees SET is_active = 1 WHERE id = 'omar'")
      const [draft] = getPayrollRuns(ctx)
      const absence = (data: RequestData = {}) => act(ctx, draft?.id ?? '', data).total_absence_deductions
      assert.equal(absence(), 150)
      assert.equal(absence({ include_attendance_deductions: false }), 0)
      assert.equal(absence(), 0)
    }
  })

  it('is accessible only within its company and with permission', () => {
    const { id, items } = run(1)
    const [stranger, clerk] = [ctxOf(OTHER_ADMIN), ctxOf(CLERK)]
    assert.equal(getPayrollRun(stranger, id), undefined)
    assert.deepEqual(getPayrollRuns(stranger), [])
    for (const act of [calculatePayrollRun, recalculatePayrollRun, approvePayrollRun, postPayrollRun]) {
      refused(() => act(stranger, id, {}), 'مسير الرواتب غير موجود.')
      refused(() => act(clerk, id, {}), /^غير مصرح/)
    }
    refused(() => adjustPayrollRecord(stranger, items[0]?.id ?? '', {}), 'سجل راتب الموظف غير موجود.')
    refused(() => getPayrollRuns(clerk), /^غير مصرح/)
    insertRow('departments', { id: 'abroad', company_id: OTHER_COMPANY, code: 'D1', name: 'x' })
    refused(() => run(2, { department_id: 'abroad' }), 'القسم غير موجود.')
  })

  it('keeps adjustments when it is recalculated', () => {
    const { id, items } = run(1)
    const [mona, omar] = items
    const adjust = (record = mona, data: RequestData = {}) =>
      adjustPayrollRecord(ctx, record?.id ?? '', { amount: 100, reason: 'تميز', ...data })
    adjust(mona, { adjustment_type: 'bonus' })
    adjust(omar, { adjustment_type: 'DEDUCTION', amount: -0.5 })
    const adjusted = adjust(mona, { amount: '50.005', override_reason: 'x', reason: '' })
    const amounts = ({ total_gross_earnings, total_deductions, total_net_payable }: PayrollRunDetail) => [
      total_gross_earnings,
      total_deductions,
      total_net_payable,
    ]
    assert.deepEqual(amounts(adjusted), [10650.01, -0.5, 10650.51])
    const record = recordOf(adjusted, 'mona')
    assert.deepEqual(
      [record.bonuses, record.allowances, record.adjustment_amount, record.adjustment_reason],
      [100, 50.01, 150.01, 'BONUS: 100 (تميز) | ALLOWANCE: 50.01 (x)'],
    )
    assert.deepEqual([record.breakdown?.calculations.net, record.breakdown?.adjustments?.length], [6000, 2])

    refused(() => adjust(mona, { amount: 0.004 }), 'مبلغ التسوية لا يمكن أن يكون صفراً.')
    refused(() => adjust(mona, { adjustment_type: 'GIFT' }), /^نوع التسوية غير صالح/)
    refused(() => adjust(mona, { reason: ' ' }), /^يرجى إدخال سبب تسوية الراتب/)

    approvePayrollRun(ctx, id, {})
    refused(() => adjust(), /^لا يمكن تعديل استحقاقات الموظف/)
    refused(
      () => calculatePayrollRun(ctx, id),
      /^لا يمكن إعادة احتساب مسير رواتب بحالته الحالية \(APPROVED\)/,
    )
    const again = recalculatePayrollRun(ctx, id)
    assert.deepEqual([again.status, again.approved_by, again.adjustments.length], ['CALCULATED', null, 3])
    assert.deepEqual(amounts(again), amounts(adjusted))
    assert.notEqual(recordOf(again, 'mona').id, record.id)

    // A deduction that is lowered below zero is an expense like others.
    approvePayrollRun(ctx, id, {})
    postPayrollRun(ctx, id, {})
    assert.deepEqual(reconcilePayrollAccountingIntegrity(ctx, id).issues, [])
    assert.deepEqual(amounts(run(2)), [10500, 0, 10500])
  })

  it('cannot be approved with a negative net pay', () => {
    const { id, items } = run(1)
    const change = { adjustment_type: 'DEDUCTION', amount: 6100, reason: 'تلف' }
    adjustPayrollRecord(ctx, items[0]?.id ?? '', change)
    refused(
      () => approvePayrollRun(ctx, id, {}),
      'عدم توازن القيد المحاسبي لمسير الرواتب: المدين (10500) لا يتطابق مع الدائن (10600). منى سلفيا: صافي الراتب سالب (-100)، ويلزم تصحيحه بتسوية على راتبه.',
    )
    const again = recalculatePayrollRun(ctx, id)
    assert.deepEqual(
      [again.has_exceptions, again.validation_notes, recordOf(again, 'mona').exception_notes],
      [1, 'الموظف (منى سلفيا): صافي الراتب المستحق (-100) غير موجب.', 'صافي الراتب صفري أو سالب (-100)'],
    )
    assert.equal(calculatePayrollRun(ctx, id).has_exceptions, 0)
    approvePayrollRun(ctx, id, {})
  })
})

describe('the journal entries of a run', () => {
  it('cover partial payments, and are all undone by a reversal', () => {
    const advance = lend('mona', 1000, 4)
    const cash = balance('121000') ?? 0
    const { id, code } = post(2)
    assert.equal(owed(advance), 750)
    refused(
      () => postPayrollRun(ctx, id, {}),
      `تم ترحيل مسير الرواتب (${code}) مسبقاً للأستاذ العام. يمنع النظام الترحيل المزدوج.`,
    )
    const pay = (data: RequestData) =>
      settlePayrollRun(ctx, id, { disbursement_account_code: '121000', ...data })
    refused(() => pay({ disbursement_account_code: '' }), /^يرجى تحديد حساب الخزينة/)
    refused(() => pay({ disbursement_account_code: '121' }), /^لا يمكن الصرف من حساب رئيسي/)
    refused(() => pay({ employee_ids: ['x'] }), 'لا توجد بنود رواتب غير مسددة في هذا المسير.')

    const part = pay({ employee_ids: ['omar'], payment_date: '2026-03-01' })
    assert.deepEqual([part.status, part.total_settled_amount], ['PARTIALLY_PAID', 4500])
    assertBooksAgree('the first payment')
    const paid = pay({ employee_ids: [] })
    assert.deepEqual([paid.status, paid.total_settled_amount], ['PAID', 10250])
    assert.equal(balance('121000'), cash - 10250)
    assertBooksAgree('the second payment')
    assert.equal(reconcilePayrollAccountingIntegrity(ctx, id).integrity_checks.overall_status, 'HEALTHY')
    refused(() => pay({}), `تم صرف وسداد مسير الرواتب (${code}) مسبقاً بالكامل.`)

    refused(() => reversePayrollRun(ctx, id, { reason: ' ' }), /^يرجى إدخال سبب عكس/)
    const reversed = reversePayrollRun(ctx, id, { reason: 'خطأ' })
    assert.deepEqual([reversed.status, recordOf(reversed, 'omar').status], ['REVERSED', 'REVERSED'])
    assertBooksAgree('the reversal')
    const entries = db.all<{ reference_type: string; date: string }>(
      `SELECT reference_type, date FROM journal_entries WHERE reference_id = ? AND reference_type LIKE '%REVERSAL'
       ORDER BY reference_type`,
      id,
    )
    assert.deepEqual(
      entries.map(({ reference_type, date }) => `${reference_type} ${date}`),
      [
        'PAYROLL_REVERSAL 2026-03-15',
        'PAYROLL_SETTLEMENT_REVERSAL 2026-03-15',
        'PAYROLL_SETTLEMENT_REVERSAL 2026-03-15',
      ],
    )
    assert.deepEqual([balance('121000'), balance('321000'), owed(advance)], [cash, 0, 1000])
    refused(() => reversePayrollRun(ctx, id, { reason: 'خطأ' }), 'مسير الرواتب معكوس / ملغى مسبقاً.')

    const next = post(2)
    assert.deepEqual([next.code, owed(advance)], ['PRUN-2026-02-002', 750])
  })

  it('are posted with the first payment, and stay if that payment fails', () => {
    const { id } = run(1)
    refused(() => settlePayrollRun(ctx, id, {}), /يجب اعتماد المسير \(APPROVED\) أولاً قبل الصرف/)
    approvePayrollRun(ctx, id, {})
    refused(() => settlePayrollRun(ctx, id, {}), 'يرجى تحديد حساب الخزينة أو البنك المنصرف منه الرواتب.')
    assert.equal(getPayrollRun(ctx, id)?.status, 'POSTED')
    assert.equal(settlePayrollRun(ctx, id, { payment_account_id: '121000' }).status, 'PAID')
  })

  it('are dated to the month of the salary, regardless of the payment date', () => {
    const { id } = run(1)
    approvePayrollRun(ctx, id, {})
    settlePayrollRun(ctx, id, { payment_account_id: '121000', payment_date: '2026-03-04' })
    const entries = db.all<{ reference_type: string; date: string }>(
      'SELECT reference_type, date FROM journal_entries WHERE reference_id = ? ORDER BY date',
      id,
    )
    assert.deepEqual(
      entries.map(({ reference_type, date }) => `${reference_type} ${date}`),
      ['PAYROLL_RUN 2026-01-31', 'PAYROLL_SETTLEMENT 2026-03-04'],
    )
    assertBooksAgree('paying late')
  })

  it('are not posted if an advance cannot be deducted', () => {
    const advance = lend('mona', 1000, 2)
    const { id } = run(2)
    approvePayrollRun(ctx, id, {})
    // In the meantime, most of the advance was repaid in cash.
    recordAdvanceRepayment(ctx, advance, { amount: 800 })
    const before = db.all('SELECT * FROM journal_entries')
    refused(() => postPayrollRun(ctx, id, {}), /^منى سلفيا: .*يمنع النظام ازدواجية الاستقطاع/)
    assert.deepEqual(db.all('SELECT * FROM journal_entries'), before)
    assert.deepEqual([getPayrollRun(ctx, id)?.status, owed(advance)], ['APPROVED', 200])
    assert.equal(recordOf(recalculatePayrollRun(ctx, id), 'mona').advance_deductions, 0)
  })

  it('do not change after the fiscal year is closed', () => {
    const { id } = post(1)
    const open = run(2)
    db.run('UPDATE fiscal_years SET is_closed = 1')
    for (const [act, message] of [
      [() => run(3), 'لا يمكن إنشاء مسير رواتب في سنة مالية مغلقة.'],
      [
        () => settlePayrollRun(ctx, id, { payment_account_id: '121000' }),
        'لا يمكن صرف مسير رواتب في سنة مالية مغلقة.',
      ],
      [
        () => reversePayrollRun(ctx, id, { reason: 'خطأ' }),
        'لا يمكن عكس أو إلغاء مسير رواتب في سنة مالية مغلقة.',
      ],
      [
        () => postPayrollRun(ctx, approvePayrollRun(ctx, open.id, {}).id, {}),
        'لا يمكن ترحيل مسير رواتب في سنة مالية مغلقة.',
      ],
    ] as const)
      refused(act, message)
    db.run('UPDATE fiscal_years SET is_closed = 0')
  })

  it('are reported if they differ from the run', () => {
    const { id, code, journal_entry_id } = post(1)
    db.run('UPDATE journal_lines SET debit = debit - 10 WHERE entry_id = ? AND debit > 0', journal_entry_id)
    db.run("UPDATE employees SET account_id = (SELECT account_id FROM employees WHERE id = 'mona')")
    const report = reconcilePayrollAccountingIntegrity(ctx, id)
    const number = report.posting_journal_entry?.entry_number
    const account = report.employee_accounts[0]?.account_code
    assert.deepEqual(report.issues, [
      `قيد الاستحقاق (${number}) لمسير (${code}) غير متوازن: مدين (10490) != دائن (10500).`,
      `المسير (${code}): إجمالي المصروفات المدينة بالقيد (10490) لا يطابق إجمالي استحقاقات المسير (10500).`,
      `تكرار ربط حساب مالي: الحساب (${account}) مرتبط بأكثر من موظف (منى سلفيا و عمر <b>'الأمين'</b>).`,
    ])
    assert.equal(report.integrity_checks.posting_entry_balanced, false)
    refused(() => reconcilePayrollAccountingIntegrity(ctx, 'x'), 'مسير الرواتب المحدد غير موجود.')
  })
})
