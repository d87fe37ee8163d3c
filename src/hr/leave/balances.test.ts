/**
 * Applies random operations to leave balances. After each one, every stored balance must match the requests
 * and adjustments.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { round } from '../../../core/numbers.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { pick, randomBelow } from '../../../tests/random.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { Refusal } from '../../http/refusal.ts'
import { getEmployeeLeaveBalances, type LeaveBalance } from './balances.ts'
import { approveLeaveRequest, rejectLeaveRequest, reverseLeaveRequest } from './decisions.ts'
import { runLeaveAccrual, upsertEmployeeLeaveBalance } from './grants.ts'
import { createLeaveRequest, getLeaveRequests, type LeaveRequest } from './requests.ts'
import { updateLeaveType } from './typeMaintenance.ts'
import { getLeaveTypes } from './types.ts'

const STEPS = 400
const ctx = ctxOf()
const PEOPLE = ['mona', 'omar', 'hala']
const YEARS = [2025, 2026]
for (const id of PEOPLE)
  insertRow('employees', { id, company_id: COMPANY, code: id, name: id, status: 'ACTIVE' })
const types = getLeaveTypes(ctx, {}).map(({ id }) => id)

const randomDays = (): number => (randomBelow(80) - 20) / 8
const randomBalanceKey = () => ({ employee_id: pick(PEOPLE), leave_type_id: pick(types), year: pick(YEARS) })

function withRandomRequest(act: (id: string) => unknown): void {
  const requests = getLeaveRequests(ctx, {})
  if (requests.length > 0) act(pick(requests).id)
}

const OPERATIONS: Record<string, () => unknown> = {
  request: () => {
    const [year, day] = [pick(YEARS), 10 + randomBelow(19)]
    const start_date = pick([`${year}-0${1 + randomBelow(9)}-${day}`, `${year}-12-30`])
    const end_date = start_date.endsWith('12-30') ? `${year + 1}-01-02` : start_date
    const days = { start_date, end_date, days_count: pick([undefined, 0.5, 3]) }
    createLeaveRequest(ctx, { ...randomBalanceKey(), ...days })
  },
  approve: () =>
    withRandomRequest((id) => approveLeaveRequest(ctx, id, { sync_attendance: randomBelow(2) === 0 })),
  reject: () => withRandomRequest((id) => rejectLeaveRequest(ctx, id, {})),
  reverse: () => withRandomRequest((id) => reverseLeaveRequest(ctx, id, {})),
  adjust: () =>
    upsertEmployeeLeaveBalance(ctx, {
      ...randomBalanceKey(),
      [pick(['opening_balance', 'accrued_days', 'carried_forward_days', 'manual_adjustment_days'])]:
        randomDays(),
    }),
  accrue: () => runLeaveAccrual(ctx, { year: pick(YEARS), months_elapsed: 1 + randomBelow(12) }),
  entitle: () => updateLeaveType(ctx, pick(types), { annual_entitlement_days: 5 + randomBelow(30) }),
}

/** Reads the stored rows, because the services would update the balances first. */
function assertBalancesAgree(after: string): void {
  const requests = db.all<LeaveRequest>('SELECT * FROM leave_requests')
  for (const balance of db.all<LeaveBalance>('SELECT * FROM employee_leave_balances')) {
    const { employee_id, leave_type_id, year } = balance
    const daysOf = (status: string) =>
      requests
        .filter((request) => request.employee_id === employee_id && request.leave_type_id === leave_type_id)
        .filter((request) => request.start_date.startsWith(`${year}-`) && request.status === status)
        .reduce((sum, { days_count }) => sum + days_count, 0)
    const { opening_balance, accrued_days, carried_forward_days, manual_adjustment_days } = balance
    const granted = opening_balance + accrued_days + carried_forward_days + manual_adjustment_days
    assert.deepEqual(
      [balance.used_days, balance.pending_days, balance.remaining_balance],
      [daysOf('APPROVED'), daysOf('PENDING'), round(granted - daysOf('APPROVED'))],
      `${after}: ${employee_id} ${year}`,
    )
  }
}

it(`balances match requests and adjustments after each of ${STEPS} random operations`, () => {
  for (const year of YEARS) getEmployeeLeaveBalances(ctx, { year: String(year) })
  const done = new Map<string, number>()
  for (let step = 0; step < STEPS; step++) {
    const name = pick(['request', ...Object.keys(OPERATIONS)])
    try {
      OPERATIONS[name]?.()
      done.set(name, (done.get(name) ?? 0) + 1)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
    }
    assertBalancesAgree(`${step} ${name}`)
  }
  for (const name of Object.keys(OPERATIONS)) assert.ok((done.get(name) ?? 0) > 5, name)
})
