import { round, wholeNumber } from '../../../core/numbers.ts'
import { optionalText, textOf } from '../../../core/text.ts'
import { requireApproval } from '../../access/approval.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { checkHrPermission } from '../access.ts'
import { companyNow, companyYear } from '../requests.ts'
import {
  type BalanceKey,
  ensureEmployeeLeaveBalance,
  type LeaveBalance,
  openBalances,
  recalculateEmployeeLeaveBalance,
} from './balances.ts'
import { accruedDays, ensureDefaultLeaveTypes } from './types.ts'

/** Sets the granted days by hand. Changing an existing balance requires a manager's approval. */
export function upsertEmployeeLeaveBalance(ctx: Ctx, data: RequestData): LeaveBalance {
  checkHrPermission(ctx, 'upsertEmployeeLeaveBalance')
  const { companyId } = ctx
  const key: BalanceKey = {
    employee_id: textOf(data.employee_id),
    leave_type_id: textOf(data.leave_type_id),
    year: companyYear(ctx, data.year),
  }
  if (!key.employee_id || !key.leave_type_id) throw new Refusal('يرجى تحديد الموظف ونوع الإجازة لضبط الرصيد.')
  const action = 'UPSERT_LEAVE_BALANCE'
  const existing = balanceId(companyId, key)
  if (existing) requireApproval(ctx, { action, entityType: 'EmployeeLeaveBalance', entityId: existing })

  return db.transaction(() => {
    const { id, ...before } = ensureEmployeeLeaveBalance(companyId, key)
    const days = (value: unknown) => (value === undefined ? undefined : round(value))
    const accrued_days = days(data.accrued_days) ?? before.accrued_days
    updateRow('employee_leave_balances', id, {
      opening_balance: days(data.opening_balance),
      accrued_days,
      is_accrual_set_by_hand: accrued_days === before.accrued_days ? undefined : 1,
      carried_forward_days: days(data.carried_forward_days),
      manual_adjustment_days: days(data.manual_adjustment_days),
      notes: optionalText(data.notes),
    })
    const balance = recalculateEmployeeLeaveBalance(companyId, key) as LeaveBalance
    recordAudit(ctx, action, before, balance)
    return balance
  })
}

type Granted = Omit<LeaveBalance, 'id'>

const granted = (balance: Granted) => ({
  openingBalance: balance.opening_balance,
  accruedDays: balance.accrued_days,
  carriedForwardDays: balance.carried_forward_days,
  manualAdjustmentDays: balance.manual_adjustment_days,
  remainingBalance: balance.remaining_balance,
})

function recordAudit(ctx: Ctx, action: string, before: Granted, after: LeaveBalance): void {
  const { employee_id: employeeId, leave_type_id: leaveTypeId, year } = after
  auditBy(ctx, {
    action,
    module: 'HR',
    entityType: 'EmployeeLeaveBalance',
    entityId: after.id,
    entityName: after.employee_name,
    businessCode: after.employee_code,
    oldValues: granted(before),
    newValues: { employeeId, leaveTypeId, year, ...granted(after) },
  })
}

const balanceId = (companyId: string, { employee_id, leave_type_id, year }: BalanceKey): string | undefined =>
  db.get<{ id: string }>(
    `SELECT id FROM employee_leave_balances
     WHERE company_id = ? AND employee_id = ? AND leave_type_id = ? AND year = ?`,
    companyId,
    employee_id,
    leave_type_id,
    year,
  )?.id

/**
 * Sets the accrued days of all current employees to what they have earned after a number of months. Days
 * granted before are replaced; the audit trail keeps them.
 */
export function runLeaveAccrual(ctx: Ctx, data: RequestData) {
  checkHrPermission(ctx, 'runLeaveAccrual')
  const { companyId } = ctx
  const today = companyNow(ctx).date
  const monthsElapsed = monthsOf(data.months_elapsed ?? today.slice(5, 7))
  const scope = {
    year: companyYear(ctx, data.year),
    employee_id: textOf(data.employee_id),
    leave_type_id: textOf(data.leave_type_id),
  }
  return db.transaction(() => {
    ensureDefaultLeaveTypes(companyId)
    const before = new Map(openBalances(companyId, scope).map((balance) => [balance.id, balance]))
    for (const [id, balance] of before)
      updateRow('employee_leave_balances', id, {
        accrued_days: accruedDays(balance, monthsElapsed),
        is_accrual_set_by_hand: 0,
        last_accrual_date: today,
      })
    const balances = openBalances(companyId, scope)
    for (const balance of balances) {
      const old = before.get(balance.id)
      if (old && old.accrued_days !== balance.accrued_days)
        recordAudit(ctx, 'RUN_LEAVE_ACCRUAL', old, balance)
    }
    return { year: scope.year, monthsElapsed, updatedCount: balances.length, balances }
  })
}

/** From 1 to 12. Zero, and anything that is not a number, means the whole year. */
const monthsOf = (value: unknown): number => Math.min(12, Math.max(1, wholeNumber(value) || 12))
