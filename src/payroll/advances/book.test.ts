/*
 * Drives advances and payroll through a long random sequence of operations and checks after each
 * executed step that the figures still agree. The setup at module level creates accounts, a fiscal
 * year and three employees before the test starts. Helpers draw their targets from the current
 * database state, so what a step can do depends on the steps before it. A Refusal counts as a
 * normal outcome, while any other error fails the test. The ledger check and a tally of successful
 * steps follow at the end.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertBooksAgree, assertPayAgrees } from '../../../tests/books.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { pick, randomBelow } from '../../../tests/random.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { Refusal } from '../../http/refusal.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { createFiscalYear } from '../../ledger/fiscal/years.ts'
import { recalculatePayrollRun } from '../runs/calculation.ts'
import { createPayrollRun } from '../runs/creation.ts'
import { approvePayrollRun, postPayrollRun } from '../runs/posting.ts'
import { reversePayrollRun } from '../runs/reversal.ts'
import { getPayrollRuns } from '../runs/runs.ts'
import { settlePayrollRun } from '../runs/settlement.ts'
import { createPayrollRecord } from '../runs/single.ts'
import { getEmployeeAdvance, getEmployeeAdvances } from './advances.ts'
import type { AdvanceInstallment } from './book.ts'
import { approveEmployeeAdvance, rejectEmployeeAdvance } from './decisions.ts'
import { disburseEmployeeAdvance } from './disbursement.ts'
import { overrideAdvanceInstallment, reviewAdvanceInstallmentForPayroll } from './installments.ts'
import { recordAdvanceRepayment } from './repayment.ts'
import { createEmployeeAdvance } from './requests.ts'
import { reverseEmployeeAdvance } from './reversal.ts'

const ctx = ctxOf()
const EMPLOYEES = ['mona', 'omar', 'hala']
/**
 * Shared by all three employees, because wrongMonthlyPay compares everyone's monthly earnings with
 * this one figure.
 */
const SALARY = 90000

seedDefaultAccounts(COMPANY)
createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })
for (const id of EMPLOYEES)
  insertRow('employees', {
    id,
    company_id: COMPANY,
    code: id,
    name: id,
    status: 'ACTIVE',
    basic_salary: SALARY,
  })

/**
 * When no advance is in the given states, the step still runs with a fallback id, and the test
 * then accepts a Refusal but no other error. The list is read without filters, so inactive
 * advances are not drawn.
 */
const randomAdvanceId = (...states: string[]) =>
  pick(getEmployeeAdvances(ctx, {}).filter(({ status }) => states.includes(status)))?.id ?? ''

/**
 * Paid instalments stay in the draw, so steps also meet instalments that are already closed.
 */
const randomInstallment = () =>
  pick(db.all<AdvanceInstallment>("SELECT * FROM employee_advance_installments WHERE status <> 'REVERSED'"))

const randomRunId = (...states: string[]) =>
  pick(getPayrollRuns(ctx, {}).filter(({ status }) => states.includes(status)))?.id ?? ''

/** A random amount with cents, or none for the default amount. */
const randomAmount = (most: number) => (randomBelow(3) ? { amount: (1 + randomBelow(most * 100)) / 100 } : {})

/** Lowers an instalment, or raises it by no more than the last other open instalment can balance. */
function changeAmount(): void {
  const { id, advance_id, paid_amount, scheduled_amount } = randomInstallment()
  // The pattern accepts SCHEDULED, DEFERRED and PENDING_PAYROLL_REVIEW but not PARTIALLY_PAID.
  // Instalments arrive in number order, so the last match is the latest one that can absorb a
  // change.
  const other = getEmployeeAdvance(ctx, advance_id)
    ?.installments.filter((one) => one.id !== id && /^(SCHED|DEF|PENDING)/.test(one.status))
    .at(-1)
  // This is the room above the amount already paid. With 500 scheduled, 200 paid and 300 remaining
  // on the other instalment, it is 600, so the new schedule lies between 200 and 800, a rise of at
  // most 300.
  const most = scheduled_amount + (other?.remaining_amount ?? 0) - paid_amount
  overrideAdvanceInstallment(ctx, id, {
    reason: 'تعديل',
    scheduled_amount: paid_amount + randomBelow(most * 100 + 1) / 100,
  })
}

/**
 * Pays a month without a posted run by hand, in full or in part, with or without a deduction for advances.
 */
function payByHand(): void {
  const month = 4 + randomBelow(9)
  const runs = getPayrollRuns(ctx, { month: String(month) })
  // Pay by hand has to precede the posted run. A hand payment of 30000 leaves 60000 for the run to
  // reach the salary of 90000; paid after a full run, it would bring the month to 120000 and fail
  // wrongMonthlyPay.
  if (runs.some(({ status }) => ['POSTED', 'PAID'].includes(status))) return
  createPayrollRecord(ctx, {
    employee_id: pick(EMPLOYEES),
    month,
    year: 2026,
    auto_post: true,
    basic_salary: pick([SALARY, SALARY / 3]),
    advances: pick([undefined, 1 + randomBelow(2000)]),
  })
}

/** Terminates an employee at the end of a month, or reinstates a terminated one. */
function leaveOrReturn(): void {
  const id = pick(EMPLOYEES)
  const hasLeft = db.get("SELECT 1 FROM employees WHERE id = ? AND status = 'TERMINATED'", id)
  // Both dates are the last day of their month, so the final month is worked in full and the
  // expected pay remains the whole salary.
  const left = { status: 'TERMINATED', is_active: 0, termination_date: pick(['2026-06-30', '2026-10-31']) }
  updateRow('employees', id, hasLeft ? { status: 'ACTIVE', is_active: 1 } : left)
}

/** Operations on advances and payroll. Many of them are refused in a random sequence. */
const STEPS = {
  // Draws a principal from 0.01 to 3000.00 and one to six instalments. The start day is 28, 29 or
  // 30, which exists in every month from April to August.
  request: () =>
    createEmployeeAdvance(ctx, {
      employee_id: pick(EMPLOYEES),
      principal_amount: (1 + randomBelow(300000)) / 100,
      installments_count: 1 + randomBelow(6),
      treasury_account_id: '121000',
      repayment_start_date: `2026-0${4 + randomBelow(5)}-${28 + randomBelow(3)}`,
    }),
  approve: () => approveEmployeeAdvance(ctx, randomAdvanceId('PENDING'), { auto_disburse: randomBelow(2) }),
  reject: () => rejectEmployeeAdvance(ctx, randomAdvanceId('PENDING'), {}),
  // Half of the draws name an amount that is unrelated to the principal, so the paid-out sum can
  // differ from the requested one.
  payOut: () =>
    disburseEmployeeAdvance(ctx, randomAdvanceId('PENDING', 'APPROVED'), {
      disbursed_amount: randomBelow(2) ? (1 + randomBelow(300000)) / 100 : undefined,
    }),
  repay: () =>
    recordAdvanceRepayment(ctx, randomAdvanceId('DISBURSED', 'PARTIALLY_REPAID'), randomAmount(1500)),
  // The instalment is drawn whatever the state of its advance, so this also tries repayments on
  // advances that are not paid out.
  repayOne: () => {
    const { id, advance_id } = randomInstallment()
    recordAdvanceRepayment(ctx, advance_id, { installment_id: id, ...randomAmount(300) })
  },
  review: () =>
    reviewAdvanceInstallmentForPayroll(ctx, randomInstallment().id, { approved: randomBelow(2) === 1 }),
  move: () =>
    overrideAdvanceInstallment(ctx, randomInstallment().id, {
      reason: 'تأجيل',
      payroll_month: 4 + randomBelow(9),
      payroll_year: 2026,
      status: pick(['SCHEDULED', undefined]),
    }),
  changeAmount,
  calculateMonth: () => createPayrollRun(ctx, { payroll_month: 4 + randomBelow(9), payroll_year: 2026 }),
  recalculateMonth: () => recalculatePayrollRun(ctx, randomRunId('CALCULATED', 'APPROVED'), {}),
  approveMonth: () => approvePayrollRun(ctx, randomRunId('CALCULATED'), {}),
  payMonth: () => postPayrollRun(ctx, randomRunId('APPROVED'), {}),
  settleMonth: () => settlePayrollRun(ctx, randomRunId('POSTED'), { payment_account_id: '121000' }),
  payByHand,
  leaveOrReturn,
  takeBackMonth: () => reversePayrollRun(ctx, randomRunId('POSTED', 'PAID'), { reason: 'خطأ' }),
  takeBack: () =>
    reverseEmployeeAdvance(ctx, randomAdvanceId('DISBURSED', 'PARTIALLY_REPAID', 'SETTLED'), {}),
}

/** Run less often, because they remove the data that other steps need. */
const RARE = ['reject', 'takeBackMonth', 'takeBack']

/** Employees in a run whose pay for the month, by hand and in the run together, differs from their salary. */
const wrongMonthlyPay = () =>
  db.all(
    `SELECT employee_id, month,
       SUM(IIF(payroll_run_id IS NULL, basic_salary, gross_salary - other_deductions)) AS earned
     FROM payroll_records WHERE status = 'POSTED' GROUP BY employee_id, month
     HAVING COUNT(payroll_run_id) > 0 AND ABS(earned - ?) > 0.001`,
    SALARY,
  )

it('instalments, advances and ledger agree after each random step', () => {
  const done = new Map<string, number>()
  // These requests run outside the try block, so even a Refusal fails the test here. Each one
  // picks its employee at random, so an employee may get several or none.
  for (const _ of EMPLOYEES) STEPS.request()
  for (let i = 0; i < 1500; i++) {
    const step = pick(Object.keys(STEPS) as (keyof typeof STEPS)[])
    // Skips a rare step three times out of four. With 18 steps, 1500 draws give about 83 tries for
    // an ordinary step and about 21 for a rare one. Nothing has changed at this point, so the
    // checks are skipped too.
    if (RARE.includes(step) && randomBelow(4)) continue
    try {
      STEPS[step]()
      // Reached only when the step did not throw, so refused attempts are not counted.
      done.set(step, (done.get(step) ?? 0) + 1)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
    }
    // Runs after refused steps as well, so a refusal that left half of its changes behind would
    // show up here.
    assertPayAgrees(`step ${i}, ${step},`)
    assert.deepEqual(wrongMonthlyPay(), [], `After step ${i}, ${step}`)
  }
  assertBooksAgree()
  // Starts from the keys of STEPS, so a step that never succeeded counts as zero instead of being
  // overlooked. Without this tally the test could pass while nearly everything was refused.
  const hardlyDone = Object.keys(STEPS).filter((step) => (done.get(step) ?? 0) < 5)
  assert.deepEqual(hardlyDone, [], 'These steps succeeded fewer than five times.')
})
