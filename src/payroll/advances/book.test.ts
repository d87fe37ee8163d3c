import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertBooksAgree } from '../../../tests/books.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { pick, random } from '../../../tests/random.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { Refusal } from '../../http/refusal.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { createFiscalYear } from '../../ledger/fiscal/years.ts'
import { recalculatePayrollRun } from '../runs/calculation.ts'
import { createPayrollRun } from '../runs/creation.ts'
import { approvePayrollRun, postPayrollRun } from '../runs/posting.ts'
import { reversePayrollRun } from '../runs/reversal.ts'
import { getPayrollRuns } from '../runs/runs.ts'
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

seedDefaultAccounts(COMPANY)
createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })
for (const id of EMPLOYEES)
  insertRow('employees', {
    id,
    company_id: COMPANY,
    code: id,
    name: id,
    status: 'ACTIVE',
    basic_salary: 90000,
  })

const anAdvance = (...states: string[]) =>
  pick(getEmployeeAdvances(ctx, {}).filter(({ status }) => states.includes(status)))?.id ?? ''

const anInstallment = () =>
  pick(db.all<AdvanceInstallment>("SELECT * FROM employee_advance_installments WHERE status <> 'REVERSED'"))

const aRun = (...states: string[]) =>
  pick(getPayrollRuns(ctx, {}).filter(({ status }) => states.includes(status)))?.id ?? ''

/** An amount that is not round, or none, so that the usual one is taken. */
const anAmount = (most: number) => (random(3) ? { amount: (1 + random(most * 100)) / 100 } : {})

/** Expects less of an instalment, or as much more as the last other one that waits can make up for. */
function changeAmount(): void {
  const { id, advance_id, paid_amount, scheduled_amount } = anInstallment()
  const other = getEmployeeAdvance(ctx, advance_id)
    ?.installments.filter((one) => one.id !== id && /^(SCHED|DEF|PENDING)/.test(one.status))
    .at(-1)
  const most = scheduled_amount + (other?.remaining_amount ?? 0) - paid_amount
  overrideAdvanceInstallment(ctx, id, {
    ...{ reason: 'تعديل', scheduled_amount: paid_amount + random(most * 100 + 1) / 100 },
  })
}

/** All that people do with advances, in any order; much of it is refused. */
const STEPS = {
  request: () =>
    createEmployeeAdvance(ctx, {
      ...{ employee_id: pick(EMPLOYEES), principal_amount: (1 + random(300000)) / 100 },
      ...{ installments_count: 1 + random(6), treasury_account_id: '121000' },
      repayment_start_date: `2026-0${4 + random(5)}-${28 + random(3)}`,
    }),
  approve: () => approveEmployeeAdvance(ctx, anAdvance('PENDING'), { auto_disburse: random(2) }),
  reject: () => rejectEmployeeAdvance(ctx, anAdvance('PENDING'), {}),
  payOut: () =>
    disburseEmployeeAdvance(ctx, anAdvance('PENDING', 'APPROVED'), {
      disbursed_amount: random(2) ? (1 + random(300000)) / 100 : undefined,
    }),
  repay: () => recordAdvanceRepayment(ctx, anAdvance('DISBURSED', 'PARTIALLY_REPAID'), anAmount(1500)),
  repayOne: () => {
    const { id, advance_id } = anInstallment()
    recordAdvanceRepayment(ctx, advance_id, { installment_id: id, ...anAmount(300) })
  },
  review: () => reviewAdvanceInstallmentForPayroll(ctx, anInstallment().id, { approved: random(2) === 1 }),
  move: () =>
    overrideAdvanceInstallment(ctx, anInstallment().id, {
      ...{ reason: 'تأجيل', payroll_month: 4 + random(9), payroll_year: 2026 },
      status: pick(['SCHEDULED', undefined]),
    }),
  changeAmount,
  calculateMonth: () => createPayrollRun(ctx, { payroll_month: 4 + random(9), payroll_year: 2026 }),
  recalculateMonth: () => recalculatePayrollRun(ctx, aRun('CALCULATED', 'APPROVED'), {}),
  approveMonth: () => approvePayrollRun(ctx, aRun('CALCULATED'), {}),
  payMonth: () => postPayrollRun(ctx, aRun('APPROVED'), {}),
  takeBackMonth: () => reversePayrollRun(ctx, aRun('POSTED'), { reason: 'خطأ' }),
  takeBack: () => reverseEmployeeAdvance(ctx, anAdvance('DISBURSED', 'PARTIALLY_REPAID', 'SETTLED'), {}),
}

/** Taken as often as the others, these would leave little to look at. */
const RARE = ['reject', 'takeBackMonth', 'takeBack']

/** Advances that say something else than their instalments, or than the last row of their book. */
const disagreeing = () =>
  db.all(`
    SELECT advance.code, status, disbursed_amount, remaining_balance, paid, owed, last_balance
    FROM employee_advances advance
    JOIN (SELECT advance_id, SUM(paid_amount) AS paid, SUM(remaining_amount) AS owed
      FROM employee_advance_installments GROUP BY advance_id) plan ON plan.advance_id = advance.id
    JOIN (SELECT advance_id, balance_after AS last_balance, MAX(rowid)
      FROM employee_advance_transactions GROUP BY advance_id) book ON book.advance_id = advance.id
    WHERE ABS(remaining_balance - owed) > 0.001
      OR (status <> 'REJECTED' AND ABS(remaining_balance - last_balance) > 0.001)
      OR (status IN ('DISBURSED', 'PARTIALLY_REPAID', 'SETTLED')
        AND ABS(disbursed_amount - paid - remaining_balance) > 0.001)`)

it('whatever happens, people owe what the instalments of their advances and the book of advances say', () => {
  const done = new Map<string, number>()
  STEPS.request()
  for (let i = 0; i < 1500; i++) {
    const step = pick(Object.keys(STEPS) as (keyof typeof STEPS)[])
    if (RARE.includes(step) && random(4)) continue
    try {
      STEPS[step]()
      done.set(step, (done.get(step) ?? 0) + 1)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
    }
    assert.deepEqual(disagreeing(), [], `After step ${i}, ${step}`)
  }
  assertBooksAgree()
  const hardlyDone = Object.keys(STEPS).filter((step) => (done.get(step) ?? 0) < 5)
  assert.deepEqual(hardlyDone, [], 'Most of these steps were refused.')
})
