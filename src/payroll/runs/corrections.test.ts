/** Payroll over several months, with late, missing and repeated runs. */
import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { assertBooksAgree, assertPayAgrees } from '../../../tests/books.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { getAccountByCode } from '../../ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { setActiveFiscalYear, viewFiscalYear } from '../../ledger/fiscal/activeYear.ts'
import { createFiscalYear } from '../../ledger/fiscal/years.ts'
import { createJournalEntry } from '../../ledger/journal/entries.ts'
import { getEmployeeAdvance } from '../advances/advances.ts'
import { disburseEmployeeAdvance } from '../advances/disbursement.ts'
import { reviewAdvanceInstallmentForPayroll } from '../advances/installments.ts'
import { recordAdvanceRepayment } from '../advances/repayment.ts'
import { createEmployeeAdvance } from '../advances/requests.ts'
import { reverseEmployeeAdvance } from '../advances/reversal.ts'
import { assignEmployeeSalaryComponent, overrideEmployeeSalaryComponent } from '../assignments/maintenance.ts'
import { getSalaryComponents } from '../components/components.ts'
import { adjustPayrollRecord } from './adjustment.ts'
import { calculatePayrollRun, recalculatePayrollRun } from './calculation.ts'
import { createPayrollRun } from './creation.ts'
import { approvePayrollRun, postPayrollRun } from './posting.ts'
import { reversePayrollRun } from './reversal.ts'
import type { PayrollRunDetail } from './runs.ts'
import { settlePayrollRun } from './settlement.ts'
import { createPayrollRecord, postPayrollRecord } from './single.ts'

const ctx = ctxOf()
const refused = (work: () => unknown, message: string | RegExp) => assert.throws(work, { message })

seedDefaultAccounts(COMPANY)
const [lastYear, thisYear] = ['2025', '2026'].map(
  (name) => createFiscalYear(ctx, { name, start_date: `${name}-01-01`, end_date: `${name}-12-31` }).id,
)

for (const id of ['sales', 'shop'])
  insertRow('departments', { id, company_id: COMPANY, code: id, name: id, is_active: 1 })

const hire = (id: string, basic_salary: number, department_id?: string) =>
  insertRow('employees', {
    id,
    company_id: COMPANY,
    code: id,
    name: id,
    basic_salary,
    status: 'ACTIVE',
    is_active: 1,
    department_id,
  })

beforeEach(() => {
  const tables = `payroll_runs payroll_records employee_advances employee_salary_components
    account_days journal_lines journal_entries employees`
  for (const table of tables.split(/\s+/)) db.run(`DELETE FROM ${table}`)
  db.run("DELETE FROM accounts WHERE code LIKE '235_%'")
  db.run('UPDATE accounts SET balance = 0')
  db.run('UPDATE fiscal_years SET is_closed = 0')
  setActiveFiscalYear(ctx, thisYear ?? '')
  hire('mona', 6000)
})

const calculate = (month: number, data: RequestData = {}) =>
  createPayrollRun(ctx, { payroll_month: month, payroll_year: 2026, ...data })

function post(month: number, data: RequestData = {}): PayrollRunDetail {
  const { id } = calculate(month, data)
  approvePayrollRun(ctx, id, {})
  return postPayrollRun(ctx, id, {})
}

const reverse = ({ id }: PayrollRunDetail) => reversePayrollRun(ctx, id, { reason: 'خطأ' })

/** Net pay of each employee in a run, followed by the deduction for advances if there is one. */
const paidIn = ({ items }: PayrollRunDetail) =>
  Object.fromEntries(
    items.map(({ employee_id, net_salary, advance_deductions }) => [
      employee_id,
      advance_deductions ? [net_salary, advance_deductions] : net_salary,
    ]),
  )

function lend(employee_id: string, principal_amount: number, installments_count: number, start: string) {
  const terms = { principal_amount, installments_count, repayment_start_date: start, request_date: start }
  const { id } = createEmployeeAdvance(ctx, { employee_id, ...terms })
  disburseEmployeeAdvance(ctx, id, { disbursement_date: start, treasury_account_id: '121000' })
  return id
}

const owed = (advanceId: string) => getEmployeeAdvance(ctx, advanceId)?.remaining_balance
const balance = (code: string) => getAccountByCode(COMPANY, code)?.balance

const component = (code: string) => getSalaryComponents(ctx, {}).find((one) => one.code === code)?.id ?? ''
const assign = (code: string, data: RequestData) =>
  assignEmployeeSalaryComponent(ctx, { employee_id: 'mona', component_id: component(code), ...data })

const assertAllAgree = (after: string) => {
  assertBooksAgree(after)
  assertPayAgrees(after)
}

describe('salaries of December', () => {
  const december = { payroll_month: 12, payroll_year: 2025 }

  /** Salary expense of each year. */
  const salaryExpenseByYear = () =>
    db.all<{ year: string; amount: number }>(
      `SELECT SUBSTR(date, 1, 4) AS year, SUM(debit - credit) AS amount FROM journal_lines
       JOIN journal_entries entry ON entry.id = entry_id JOIN accounts account ON account.id = account_id
       WHERE account.code = '321000' GROUP BY year ORDER BY year`,
    )

  it('stay in the old year if they are reversed and posted again in the new one, even repeatedly', () => {
    setActiveFiscalYear(ctx, lastYear ?? '')
    let run = post(12, december)
    setActiveFiscalYear(ctx, thisYear ?? '')
    const pay = () =>
      settlePayrollRun(ctx, run.id, { payment_account_id: '121000', payment_date: '2026-03-16' })
    pay()
    for (const time of ['first', 'second']) {
      reverse(run)
      // Other entries in the old year are refused by now.
      db.run('UPDATE fiscal_years SET is_closed = 1 WHERE id = ?', lastYear)
      run = post(12, december)
      pay()
      assert.deepEqual(
        salaryExpenseByYear(),
        [
          { year: '2025', amount: 6000 },
          { year: '2026', amount: 0 },
        ],
        `the ${time} time`,
      )
      assertAllAgree(`doing December again for the ${time} time`)
    }
  })

  it('take the date of the latest reversal when they are posted again', () => {
    setActiveFiscalYear(ctx, lastYear ?? '')
    const { id } = post(12, december)
    setActiveFiscalYear(ctx, thisYear ?? '')
    const inJanuary = Object.assign(ctxOf(), { clientLocalDate: '2026-01-20' })
    reversePayrollRun(inJanuary, id, { reason: 'خطأ' })
    reverse(post(12, december))
    const { journal_entry_id } = post(12, december)
    const entry = db.get<{ date: string }>('SELECT date FROM journal_entries WHERE id = ?', journal_entry_id)
    assert.equal(entry?.date, '2026-03-15')
  })

  it('stay in the old year if each department is posted again separately', () => {
    hire('omar', 4000, 'sales')
    setActiveFiscalYear(ctx, lastYear ?? '')
    const run = post(12, december)
    setActiveFiscalYear(ctx, thisYear ?? '')
    reverse(run)
    post(12, { ...december, department_id: 'sales' })
    post(12, december)
    assert.deepEqual(salaryExpenseByYear(), [
      { year: '2025', amount: 10000 },
      { year: '2026', amount: 0 },
    ])
  })

  it('stay in the old year if separate departments are posted again in one run', () => {
    hire('omar', 4000, 'sales')
    updateRow('employees', 'mona', { department_id: 'shop' })
    setActiveFiscalYear(ctx, lastYear ?? '')
    const runs = ['sales', 'shop'].map((department_id) => post(12, { ...december, department_id }))
    setActiveFiscalYear(ctx, thisYear ?? '')
    runs.forEach(reverse)
    post(12, december)
    assert.deepEqual(salaryExpenseByYear(), [
      { year: '2025', amount: 10000 },
      { year: '2026', amount: 0 },
    ])
  })

  it('stay in the old year for employees not yet paid, despite reversals for others', () => {
    hire('omar', 4000, 'sales')
    setActiveFiscalYear(ctx, lastYear ?? '')
    const run = post(12, { ...december, department_id: 'sales' })
    setActiveFiscalYear(ctx, thisYear ?? '')
    reverse(run)
    post(12, { ...december, department_id: 'sales' })
    setActiveFiscalYear(ctx, lastYear ?? '')
    assert.deepEqual(paidIn(post(12, december)), { mona: 6000 })
    assert.deepEqual(salaryExpenseByYear(), [
      { year: '2025', amount: 10000 },
      { year: '2026', amount: 0 },
    ])
  })

  it('stay in the old year if a repeated run pays most employees for the first time', () => {
    for (const id of ['hala', 'sami']) hire(id, 5000)
    hire('omar', 4000, 'sales')
    setActiveFiscalYear(ctx, lastYear ?? '')
    const run = post(12, { ...december, department_id: 'sales' })
    setActiveFiscalYear(ctx, thisYear ?? '')
    reverse(run)
    setActiveFiscalYear(ctx, lastYear ?? '')
    post(12, december)
    // Omar's pay was posted twice in the old year, and reversed in the new one.
    assert.deepEqual(salaryExpenseByYear(), [
      { year: '2025', amount: 24000 },
      { year: '2026', amount: -4000 },
    ])
  })

  // December is dated on the very day of its reversal.
  for (const payroll_month of [10, 12])
    it(`can be posted in the new year if the old one was closed after the reversal (month ${payroll_month})`, () => {
      const month = { payroll_month, payroll_year: 2025 }
      setActiveFiscalYear(ctx, lastYear ?? '')
      reverse(post(payroll_month, month))
      setActiveFiscalYear(ctx, thisYear ?? '')
      db.run('UPDATE fiscal_years SET is_closed = 1 WHERE id = ?', lastYear)
      refused(
        () => calculate(payroll_month, month),
        /مغلقة\. .*\(payment_date، ثم date عند الترحيل\)، ابتداءً من 2026-01-01\.$/,
      )
      const { id } = calculate(payroll_month, { ...month, payment_date: '2026-01-01' })
      approvePayrollRun(ctx, id, {})
      refused(
        () => postPayrollRun(ctx, id, {}),
        'لا يمكن ترحيل مسير رواتب في سنة مالية مغلقة. عُكس مسير سابق لهذا الشهر، ويمكن ترحيل هذا المسير بتاريخ لاحق (date عند الترحيل)، ابتداءً من 2026-01-01.',
      )
      postPayrollRun(ctx, id, { date: '2026-01-01' })
      assertAllAgree('posting in the new year')
    })

  it('are not proposed for the new year while the old one is open', () => {
    const october = { payroll_month: 10, payroll_year: 2025 }
    setActiveFiscalYear(ctx, lastYear ?? '')
    reverse(post(10, october))
    const { id } = calculate(10, october)
    approvePayrollRun(ctx, id, {})
    viewFiscalYear(ctx, thisYear ?? '')
    refused(() => postPayrollRun(ctx, id, {}), 'لا يمكن ترحيل مسير رواتب في سنة مالية مغلقة.')
    setActiveFiscalYear(ctx, thisYear ?? '')
    refused(
      () => postPayrollRun(ctx, id, {}),
      /السنة المالية \(2025\)، ويلزم تعيينها كسنة نشطة.*فور الانتهاء\.$/,
    )
  })

  it('stay in the old year if they were also reversed there', () => {
    setActiveFiscalYear(ctx, lastYear ?? '')
    reverse(post(12, december))
    post(12, december)
    assert.deepEqual(salaryExpenseByYear(), [{ year: '2025', amount: 6000 }])
  })
})

describe('salaries that are reversed and posted again in a later month', () => {
  const expenseByMonth = () =>
    Object.fromEntries(
      db
        .all<{ month: string; amount: number }>(
          `SELECT SUBSTR(date, 6, 2) AS month, SUM(debit - credit) AS amount FROM journal_lines
           JOIN journal_entries entry ON entry.id = entry_id JOIN accounts account ON account.id = account_id
           WHERE account.code = '321000' GROUP BY month`,
        )
        .map(({ month, amount }) => [month, amount]),
    )

  it('stay in their month, whatever day is planned for the payment', () => {
    reverse(post(1))
    reverse(post(1))
    post(1, { payment_date: '2026-04-05' })
    assert.deepEqual(expenseByMonth(), { '01': 6000, '03': 0 })
    assertAllAgree('doing January again')
  })

  const reverseOn = (day: string, { id }: PayrollRunDetail) =>
    reversePayrollRun(Object.assign(ctxOf(), { clientLocalDate: day }), id, { reason: 'خطأ' })

  /** Checks for each history, which starts without runs, in which months its expense is in the end. */
  function assertExpenses(histories: Record<string, [history: () => void, expected: object]>): void {
    for (const [description, [history, expected]] of Object.entries(histories)) {
      for (const table of ['payroll_runs', 'account_days', 'journal_lines', 'journal_entries'])
        db.run(`DELETE FROM ${table}`)
      db.run('UPDATE accounts SET balance = 0')
      history()
      const expense = Object.entries(expenseByMonth()).filter(([, amount]) => amount !== 0)
      assert.deepEqual(Object.fromEntries(expense), expected, description)
      assertAllAgree(description)
    }
  }

  it('stay in their month if the run of an earlier month had named it by mistake', () => {
    const wrong = () => post(5, { payment_date: '2026-03-31' })
    const mistakes: Record<string, () => void> = {
      'reversed in March': () => reverseOn('2026-03-31', wrong()),
      'reversed in April': () => reverseOn('2026-04-03', wrong()),
      'reversed in May': () => reverseOn('2026-05-04', wrong()),
      'reversed in June': () => reverseOn('2026-06-02', wrong()),
      'the right run of May reversed as well': () => {
        reverseOn('2026-04-03', wrong())
        reverseOn('2026-06-02', post(5))
      },
    }
    for (const [description, make] of Object.entries(mistakes)) {
      const history = () => {
        make()
        for (const month of [3, 5]) post(month)
      }
      assertExpenses({ [description]: [history, { '03': 6000, '05': 6000 }] })
    }
  })

  it('stay in the month in which they were paid ahead, beside those of that month', () => {
    const april = () => post(4)
    const may = () => post(5, { payment_date: '2026-04-25' })
    assertExpenses({
      'May repeated twice': [
        () => {
          reverseOn('2026-06-02', may())
          reverseOn('2026-07-02', may())
          may()
        },
        { '04': 6000 },
      ],
      'April posted late': [
        () => {
          reverseOn('2026-06-02', may())
          april()
          may()
        },
        { '04': 12000 },
      ],
      'both repeated': [
        () => {
          const first = april()
          reverseOn('2026-05-02', may())
          reverseOn('2026-06-02', first)
          april()
          may()
        },
        { '04': 12000 },
      ],
    })
  })

  it('can be posted on a later day if the month of the reversal is closed', () => {
    reverse(post(1))
    const { id } = calculate(1)
    approvePayrollRun(ctx, id, {})
    const close = "UPDATE accounting_periods SET status = ? WHERE start_date = '2026-03-01'"
    db.run(close, 'CLOSED')
    refused(
      () => postPayrollRun(ctx, id, {}),
      /^الفترة المحاسبية .* مغلقة.*\(date عند الترحيل\)، ابتداءً من 2026-04-01\.$/,
    )
    postPayrollRun(ctx, id, { date: '2026-04-01' })
    db.run(close, 'OPEN')
    assert.deepEqual(expenseByMonth(), { '01': 6000, '03': -6000, '04': 6000 })
  })
})

it('an advance of December is reversed in the old year, unless its balance was carried forward', () => {
  const lendInDecember = () => {
    setActiveFiscalYear(ctx, lastYear ?? '')
    const id = lend('mona', 1000, 4, '2025-12-20')
    setActiveFiscalYear(ctx, thisYear ?? '')
    return id
  }
  const known = lendInDecember()
  const [cash, lent] = ['121000', '125001'].map((code) => getAccountByCode(COMPANY, code)?.id ?? '')
  createJournalEntry(ctx, {
    date: '2026-01-01',
    reference_type: 'OPENING',
    description: 'أرصدة',
    status: 'POSTED',
    lines: [
      { account_id: lent ?? '', debit: 1000 },
      { account_id: cash ?? '', credit: 1000 },
    ],
  })
  const dayOfReversal = (id: string) =>
    reverseEmployeeAdvance(ctx, id, {}).transactions.at(-1)?.transaction_date
  assert.deepEqual([known, lendInDecember()].map(dayOfReversal), ['2026-03-15', '2025-12-31'])
  assertBooksAgree()
})

describe('an instalment', () => {
  it('of a past month is deducted in the next run', () => {
    post(1)
    const advance = lend('mona', 1000, 4, '2026-01-20')
    assert.deepEqual(paidIn(post(2)), { mona: [5500, 500] })
    assertAllAgree('the next run')
    assert.deepEqual([owed(advance), balance('125001')], [500, 500])
    assert.deepEqual(paidIn(post(3)), { mona: [5750, 250] })
  })

  it('is not deducted twice by runs calculated before one of them is posted', () => {
    lend('mona', 1000, 4, '2026-01-20')
    const [january, february, march] = [calculate(1), calculate(2), calculate(3)]
    approvePayrollRun(ctx, february.id, {})
    approvePayrollRun(ctx, january.id, {})
    postPayrollRun(ctx, january.id, {})
    const again = /^mona: .*يلزم إعادة احتساب المسير/
    refused(() => postPayrollRun(ctx, february.id, {}), again)
    refused(() => approvePayrollRun(ctx, march.id, {}), again)
    assert.deepEqual(paidIn(recalculatePayrollRun(ctx, february.id)), { mona: [5750, 250] })
    approvePayrollRun(ctx, february.id, {})
    postPayrollRun(ctx, february.id, {})
    assertAllAgree('posting what was calculated again')
  })

  it('is reduced by a penalty, and grows with a bonus', () => {
    updateRow('employees', 'mona', { basic_salary: 3000 })
    const advance = lend('mona', 2900, 1, '2026-01-20')
    const { id, items } = calculate(2)
    const adjust = (adjustment_type: string, amount: number, record = items[0]?.id) =>
      adjustPayrollRecord(ctx, record ?? '', { adjustment_type, amount, reason: 'قرار' })
    assert.deepEqual(paidIn(adjust('DEDUCTION', 200)), { mona: [0, 2800] })
    assert.deepEqual(paidIn(recalculatePayrollRun(ctx, id)), { mona: [0, 2800] })
    const { items: again } = recalculatePayrollRun(ctx, id)
    const adjusted = adjust('BONUS', 150, again[0]?.id)
    assert.deepEqual(paidIn(adjusted), { mona: [50, 2900] })
    const { deductions, advances } = adjusted.items[0]?.breakdown ?? {}
    assert.deepEqual(
      [deductions, advances].map((lines) => lines?.map(({ amount }) => amount)),
      [[2900], [2900]],
    )
    approvePayrollRun(ctx, id, {})
    postPayrollRun(ctx, id, {})
    assertAllAgree('a penalty beside an instalment')
    assert.equal(owed(advance), 0)
  })

  it('is limited to the net pay, and the rest is deducted later', () => {
    post(1)
    const advance = lend('mona', 15000, 2, '2026-01-20')
    assert.deepEqual(paidIn(post(2)), { mona: [0, 6000] })
    assert.deepEqual(paidIn(post(3)), { mona: [0, 6000] })
    assertAllAgree('two months for an advance')
    assert.equal(owed(advance), 3000)
  })
})

describe('an employee missing from a run', () => {
  const payByHand = (data: RequestData = {}) =>
    createPayrollRecord(ctx, {
      employee_id: 'hala',
      month: 1,
      year: 2026,
      basic_salary: 3000,
      auto_post: true,
      ...data,
    })

  it('is not paid twice if a payment by hand precedes the repeated run', () => {
    const run = post(1)
    hire('hala', 3000)
    payByHand({ insurance_amount: 100 })
    reverse(run)
    assert.deepEqual(paidIn(post(1)), { mona: 6000 })
    assertAllAgree('doing the run again')
    assert.equal(balance('321000'), 8900)
  })

  it('cannot be paid by a draft that is older than the posting of the run', () => {
    hire('hala', 3000)
    const enter = () => payByHand({ auto_post: false })
    const run = calculate(1)
    const drafts = [enter()]
    calculatePayrollRun(ctx, run.id)
    approvePayrollRun(ctx, run.id, {})
    drafts.push(enter())
    postPayrollRun(ctx, run.id, {})
    db.run("UPDATE payroll_records SET created_at = DATETIME(created_at, '-1 second') WHERE status = 'DRAFT'")
    for (const { id } of drafts)
      refused(() => postPayrollRecord(ctx, id, {}), /^hala: .*يلزم إدخال الراتب من جديد/)
    // A record entered after the posting is additional pay.
    payByHand({ basic_salary: 200 })
    assert.equal(balance('321000'), 9200)
  })

  it('gets the rest after a partial payment by hand, while drafts do not count', () => {
    hire('hala', 3000)
    const draft = payByHand({ auto_post: false, basic_salary: 500 })
    const run = calculate(1)
    assert.deepEqual(paidIn(run), { hala: 3000, mona: 6000 })
    postPayrollRecord(ctx, draft.id, {})
    refused(() => approvePayrollRun(ctx, run.id, {}), /^hala: .*يلزم إعادة احتساب المسير/)
    const again = calculatePayrollRun(ctx, run.id)
    assert.deepEqual(paidIn(again), { hala: 2500, mona: 6000 })
    assert.equal(again.items[0]?.breakdown?.deductions[0]?.amount, 500)
    approvePayrollRun(ctx, run.id, {})
    postPayrollRun(ctx, run.id, {})
    assertAllAgree('paying the rest')
  })
})

describe('a repeated run', () => {
  const notes = ({ validation_notes }: PayrollRunDetail) => validation_notes?.split(' | ') ?? []

  it('ignores additional pay entered after the original run', () => {
    const extra = (basic_salary: number) =>
      createPayrollRecord(ctx, { employee_id: 'mona', month: 3, year: 2026, basic_salary, auto_post: true })
    let run = post(3)
    extra(250)
    for (const time of ['first', 'second']) {
      reverse(run)
      run = post(3)
      assert.deepEqual(paidIn(run), { mona: 6000 }, `the ${time} time`)
    }
    reverse(run)
    // Without a posted run, pay entered by hand is part of the monthly salary.
    for (const amount of [100.1, 200.2]) extra(amount)
    run = post(3)
    assert.deepEqual(paidIn(run), { mona: 5699.7 })
    assert.equal(run.items[0]?.breakdown?.paid_by_hand, 300.3)
    assert.match(notes(run)[1] ?? '', /^الموظف \(mona\): خُصم من راتبه .*خارج المسير \(300\.3\)/)
    assertAllAgree('extra pay')
  })

  it('notes employees who are no longer included or are paid a different amount', () => {
    hire('omar', 4000, 'sales')
    hire('hala', 3000, 'sales')
    const sales = post(2, { department_id: 'sales' })
    hire('sami', 2000, 'shop')
    post(2, { department_id: 'shop' })
    reverse(sales)
    updateRow('employees', 'omar', { department_id: 'shop' })
    updateRow('employees', 'hala', { basic_salary: 3300 })
    const again = post(2, { department_id: 'sales' })
    assert.deepEqual(notes(again), [
      `الموظف (hala): صافي راتبه (3300) بدلاً من (3000) في المسير المعكوس (${sales.code}).`,
      `الموظف (omar): كان راتبه (4000) في المسير المعكوس (${sales.code})، ولا يشمله هذا المسير.`,
    ])
    // The run for all other employees includes omar.
    assert.deepEqual([notes(post(2)), paidIn(again)], [[], { hala: 3300 }])
  })

  it('notes employees who worked in the month but are in no run', () => {
    const unpaid = (name: string) => `الموظف (${name}): كان على رأس العمل خلال الشهر، ولا يشمله أي مسير عنه.`
    for (const id of ['omar', 'sami', 'ziad', 'late']) hire(id, 4000)
    updateRow('employees', 'late', { hire_date: '2026-03-01' })
    updateRow('employees', 'ziad', { status: 'TERMINATED', is_active: 0, termination_date: '2025-12-31' })
    post(1)
    updateRow('employees', 'omar', { status: 'SUSPENDED', is_active: 0 })
    updateRow('employees', 'sami', { status: 'TERMINATED', is_active: 0, termination_date: '2026-02-20' })
    assert.deepEqual(notes(post(2)), [unpaid('omar'), unpaid('sami')])
    // In March, neither of them worked at all.
    assert.deepEqual(notes(post(3)), [])
  })
})

describe('the last pay of an employee who leaves', () => {
  const leave = (day: string) =>
    updateRow('employees', 'mona', { status: 'TERMINATED', is_active: 0, termination_date: day })
  const payByHand = (data: RequestData = {}) =>
    createPayrollRecord(ctx, {
      employee_id: 'mona',
      month: 2,
      year: 2026,
      basic_salary: 3000,
      auto_post: true,
      ...data,
    })

  it('deducts the rest of the advance, in a run and by hand', () => {
    hire('omar', 4000)
    const advance = lend('mona', 1000, 5, '2026-01-01')
    leave('2026-02-28')
    assert.deepEqual(paidIn(post(1)), { mona: [5800, 200], omar: 4000 })
    const february = post(2)
    assert.deepEqual(paidIn(february), { mona: [5200, 800], omar: 4000 })
    assertAllAgree('his last run')
    reverse(february)
    assert.equal(owed(advance), 800)

    // The run does not include employees who leave during the month.
    leave('2026-02-15')
    const { net_salary, deductions } = payByHand()
    assert.deepEqual([net_salary, deductions], [2200, 800])
    assertAllAgree('his last pay by hand')
    assert.deepEqual([owed(advance), balance('125001')], [0, 0])
    assert.deepEqual(paidIn(post(2)), { omar: 4000 })
  })

  it('can be zero after the deduction', () => {
    const advance = lend('mona', 5000, 2, '2026-01-01')
    leave('2026-02-15')
    const { id, net_salary } = payByHand({ tax_rate: 10 })
    assert.deepEqual([net_salary, owed(advance), balance('321000')], [0, 2300, 2700])
    assertAllAgree('keeping all of it back')
    refused(() => postPayrollRecord(ctx, id, {}), /^تم ترحيل مسير الراتب هذا مسبقاً/)
  })

  it('deducts a given amount also from employees who stay, and only once', () => {
    const advance = lend('mona', 1000, 5, '2026-01-01')
    assert.equal(payByHand({ month: 1 }).net_salary, 3000)
    assert.equal(payByHand({ advances: 300 }).net_salary, 2700)
    assertAllAgree('keeping back a part of it')
    const draft = payByHand({ advances: 500, auto_post: false })
    recordAdvanceRepayment(ctx, advance, { amount: 600 })
    refused(() => postPayrollRecord(ctx, draft.id, {}), /^mona: .*يلزم إدخال الراتب من جديد/)
    assert.equal(owed(advance), 100)
  })
})

describe('a calculated run', () => {
  const again = /^mona: .*يلزم إعادة احتساب المسير/

  it('has to be calculated again if a new calculation would differ', () => {
    const advance = lend('mona', 1000, 4, '2026-01-20')
    const [installment] = getEmployeeAdvance(ctx, advance)?.installments ?? []
    const tax = component('CMP-008')
    const changes: [description: string, change: () => void, netPay: number | undefined][] = [
      [
        'a deferred instalment',
        () => reviewAdvanceInstallmentForPayroll(ctx, installment?.id ?? '', { approved: false }),
        6000,
      ],
      ['a tax', () => updateRow('salary_components', tax, { default_value: 10 }), 5400],
      ['a new advance', () => void lend('mona', 300, 1, '2026-01-20'), 5100],
      [
        'the end of the employment',
        () =>
          updateRow('employees', 'mona', {
            status: 'TERMINATED',
            is_active: 0,
            termination_date: '2026-01-15',
          }),
        undefined,
      ],
    ]
    hire('omar', 4000)
    const { id } = calculate(1)
    for (const [description, change, netPay] of changes) {
      approvePayrollRun(ctx, id, {})
      change()
      refused(() => postPayrollRun(ctx, id, {}), again)
      const net = recalculatePayrollRun(ctx, id).items.find(({ employee_id }) => employee_id === 'mona')
      assert.equal(net?.net_salary, netPay, description)
    }
    approvePayrollRun(ctx, id, {})
    updateRow('salary_components', tax, { default_value: 0 })
  })

  it('names employees whose basic salary has changed since the first calculation', () => {
    const { id } = calculate(1)
    const recalculateWith = (basic_salary: number) => {
      updateRow('employees', 'mona', { basic_salary })
      return recalculatePayrollRun(ctx, id).validation_notes
    }
    const raised = /^الموظف \(mona\): راتبه الأساسي \(7000\) بدلاً من \(6000\)/
    for (let time = 1; time <= 2; time++) assert.match(recalculateWith(7000) ?? '', raised)
    assert.match(approvePayrollRun(ctx, id, {}).validation_notes ?? '', raised)

    // The raise was meant for February.
    assert.equal(recalculateWith(6000), null)
    updateRow('employees', 'mona', { basic_salary: 7000 })
    approvePayrollRun(ctx, id, {})
    assert.deepEqual([postPayrollRun(ctx, id, {}), post(2)].map(paidIn), [{ mona: 6000 }, { mona: 7000 }])
  })

  it('still pays an employee who is suspended before it is posted', () => {
    const { id } = calculate(1)
    approvePayrollRun(ctx, id, {})
    updateRow('employees', 'mona', { status: 'SUSPENDED', is_active: 0 })
    assert.deepEqual(paidIn(postPayrollRun(ctx, id, {})), { mona: 6000 })
  })
})

describe('a salary component of an employee', () => {
  it('for one month is paid only in that month, and cannot be changed once it is posted', () => {
    const january = { payroll_month: 1, payroll_year: 2026 }
    // The components define the method and frequency: overtime by hours, and single payments.
    assign('CMP-005', { units_count: 10, ...january })
    const bonus = assign('CMP-004', { value: 500, ...january })
    assign('CMP-006', { value: 75, ...january })
    assert.deepEqual(paidIn(post(1)), { mona: 6000 + 375 + 500 - 75 })
    assert.deepEqual(paidIn(post(2)), { mona: 6000 })
    const late = () => assign('CMP-004', { value: 40, notes: 'مبيعات', ...january })
    const inBooks = /^تم ترحيل راتب الموظف \(mona\) عن شهر \(1\/2026\)/
    refused(late, inBooks)
    refused(() => overrideEmployeeSalaryComponent(ctx, bonus.id, { reason: 'قرار', value: 900 }), inBooks)
  })

  it('requires a new calculation if it is assigned or changed after the run was calculated', () => {
    const run = calculate(1)
    const given = assign('CMP-004', { value: 500, payroll_month: 1, payroll_year: 2026 })
    const again = /^mona: تغيرت بنود راتبه .*يلزم إعادة احتساب المسير/
    refused(() => approvePayrollRun(ctx, run.id, {}), again)
    assert.deepEqual(paidIn(calculatePayrollRun(ctx, run.id)), { mona: 6500 })
    approvePayrollRun(ctx, run.id, {})
    overrideEmployeeSalaryComponent(ctx, given.id, { reason: 'قرار', value: 700 })
    refused(() => postPayrollRun(ctx, run.id, {}), again)
    assert.deepEqual(paidIn(recalculatePayrollRun(ctx, run.id)), { mona: 6700 })
    // A raise of the basic salary does not affect a run that is already calculated.
    updateRow('employees', 'mona', { basic_salary: 9000 })
    approvePayrollRun(ctx, run.id, {})
    assert.deepEqual(paidIn(postPayrollRun(ctx, run.id, {})), { mona: 6700 })
  })

  it('follows the salary after a change, unless the change sets an amount', () => {
    const { id } = assign('CMP-003', { value: 10, effective_from: '2026-01-01' })
    const override = (data: RequestData) =>
      overrideEmployeeSalaryComponent(ctx, id, { reason: 'قرار', ...data })
    assert.equal(override({ value: 20 }).calculated_amount, 1200)
    updateRow('employees', 'mona', { basic_salary: 10000 })
    assert.deepEqual(paidIn(calculate(1)), { mona: 12000 })
    override({ override_amount: 1500 })
    assert.deepEqual(paidIn(calculate(2)), { mona: 11500 })
    override({ value: 25 })
    assert.deepEqual(paidIn(calculate(3)), { mona: 12500 })
  })

  it('can end and start again without a change to past months', () => {
    const given = (value: number, effective_from: string, effective_to?: string) =>
      assign('CMP-002', { value, effective_from, effective_to })
    const first = given(100, '2026-01-01', '2026-01-31')
    const later = given(300, '2026-03-10')
    const months = () =>
      [1, 2, 3, 4].map((month) => {
        db.run('DELETE FROM payroll_runs')
        return calculate(month).total_allowances
      })
    assert.deepEqual(months(), [100, 0, 300, 300])
    refused(() => given(1, '2026-01-31', '2026-02-10'), /^هذا المكون المتكرر/)
    const override = (id: string, data: RequestData) =>
      overrideEmployeeSalaryComponent(ctx, id, { reason: 'قرار', ...data })
    refused(() => override(first.id, { effective_to: '' }), /^هذا المكون المتكرر/)

    // A change in the middle of a month applies to the whole month.
    override(later.id, { value: 400, effective_from: '2026-04-16' })
    assert.deepEqual(months(), [100, 0, 300, 400])
    override(first.id, { effective_from: '2026-02-01', effective_to: '2026-02-28' })
    assert.deepEqual(months(), [100, 100, 300, 400])
  })

  it('keeps its value in posted months if it is changed without a date', () => {
    const { id } = assign('CMP-002', { value: 100, effective_from: '2026-01-01' })
    const january = post(1)
    post(2)
    const changed = overrideEmployeeSalaryComponent(ctx, id, { reason: 'قرار', value: 250 })
    assert.equal(changed.effective_from, '2026-03-01')
    reverse(january)
    assert.deepEqual(paidIn(post(1)), { mona: 6100 })
    assert.deepEqual(paidIn(post(3)), { mona: 6250 })
  })

  it('keeps its value for past months if it ends or is suspended', () => {
    const { id } = assign('CMP-002', { value: 100, effective_from: '2026-01-01' })
    const override = (data: RequestData) =>
      overrideEmployeeSalaryComponent(ctx, id, { reason: 'قرار', ...data })
    const runs = [post(1)]
    override({ value: 250, effective_to: '2026-02-28' })
    runs.push(post(2), post(3))
    override({ effective_to: '' })
    runs.push(post(4))
    override({ status: 'SUSPENDED' })
    runs.push(post(5))
    override({ status: 'ACTIVE' })
    runs.push(post(6))
    const allowances = () => runs.map(({ total_allowances }) => total_allowances)
    assert.deepEqual(allowances(), [100, 250, 0, 250, 0, 250])
    runs.forEach(reverse)
    runs.splice(0, 6, ...[1, 2, 3, 4, 5, 6].map((month) => post(month)))
    assert.deepEqual(allowances(), [100, 250, 0, 250, 0, 250])
  })
})
