import { round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { and, containing, equal, type SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { checkHrPermission } from '../access.ts'
import { EMPLOYEE_COLUMNS, type EmployeeColumns, employeeJoins, IS_EMPLOYED } from '../people.ts'
import { companyYear } from '../requests.ts'
import {
  type AccrualMethod,
  accruedDays,
  type Entitlement,
  ensureDefaultLeaveTypes,
  getLeaveType,
  isUpfront,
  type LeaveType,
} from './types.ts'

/** An employee's days of one leave type in one year. */
interface BalanceRow {
  id: string
  company_id: string
  employee_id: string
  leave_type_id: string
  year: number
  opening_balance: number
  accrued_days: number
  /** 1 if a user has entered the accrued days. Only an accrual run replaces them then, even if they are 0. */
  is_accrual_set_by_hand: number
  carried_forward_days: number
  manual_adjustment_days: number
  /** Days of the approved and the pending requests that begin in the year. */
  used_days: number
  pending_days: number
  /** Granted less used days. Pending requests are not deducted. */
  remaining_balance: number
  last_accrual_date: string | null
  notes: string | null
  created_at: string
  updated_at: string
}

export interface LeaveBalance extends BalanceRow, EmployeeColumns {
  leave_type_name: string
  leave_type_code: string
  accrual_method: AccrualMethod
  accrual_rate_per_month: number
  annual_entitlement_days: number
  allow_negative_balance: number
  is_paid: number
}

/** The balances of a year, optionally only those of one employee or leave type. */
export interface BalanceScope {
  year: number
  employee_id?: string
  leave_type_id?: string
}

export type BalanceKey = Required<BalanceScope>

/** The balances of a year. Missing ones of current employees are created first. */
export function getEmployeeLeaveBalances(ctx: Ctx, filters: Ctx['query']): LeaveBalance[] {
  checkHrPermission(ctx, 'getEmployeeLeaveBalances')
  const { companyId } = ctx
  const scope = { year: companyYear(ctx, filters.year), employee_id: filters.employee_id }
  ensureDefaultLeaveTypes(companyId)
  refreshBalances(companyId, scope, scope.employee_id ? undefined : IS_EMPLOYED)
  return readBalances(
    companyId,
    { ...scope, leave_type_id: filters.leave_type_id },
    and(equal('employee.department_id', filters.department_id), containing(SEARCHED, textOf(filters.search))),
  )
}

const SEARCHED = [
  'employee.name',
  'employee.name_en',
  'employee.code',
  'department.name',
  'employee.department',
  'type.name',
]

/** The current year and all years that have balances, the latest first. */
export function getLeaveYears(ctx: Ctx): number[] {
  checkHrPermission(ctx, 'getEmployeeLeaveBalances')
  const years = db.all<{ year: number }>(
    'SELECT DISTINCT year FROM employee_leave_balances WHERE company_id = ?',
    ctx.companyId,
  )
  return [...new Set([companyYear(ctx), ...years.map(({ year }) => year)])].sort((a, b) => b - a)
}

/** The balances of all current employees for all active leave types. Missing ones are created first. */
export function openBalances(companyId: string, scope: BalanceScope): LeaveBalance[] {
  refreshBalances(companyId, scope, IS_EMPLOYED)
  return readBalances(companyId, scope, { sql: `${IS_EMPLOYED} AND type.is_active = 1`, params: [] })
}

/** The balance of one employee and leave type, created if it is missing. */
export function ensureEmployeeLeaveBalance(companyId: string, key: BalanceKey): LeaveBalance {
  if (!getLeaveType(companyId, key.leave_type_id)) throw new Refusal('نوع الإجازة غير موجود.')
  requireOwned('employees', companyId, key.employee_id, 'الموظف غير موجود.')
  return db.transaction(() => {
    grantMissingDays(companyId, key)
    return recalculateEmployeeLeaveBalance(companyId, key) as LeaveBalance
  })
}

/** Recomputes used and remaining days. Returns undefined if there is no balance. */
export function recalculateEmployeeLeaveBalance(
  companyId: string,
  key: BalanceKey,
): LeaveBalance | undefined {
  recomputeBalances(companyId, key)
  return readBalances(companyId, key)[0]
}

function refreshBalances(companyId: string, scope: BalanceScope, employeeCondition = 'TRUE'): void {
  db.transaction(() => {
    grantMissingDays(companyId, scope, `${employeeCondition} AND type.is_active = 1`)
    recomputeBalances(companyId, scope)
  })
}

/**
 * Creates missing balances with the days that are granted at the start of a year. Existing balances without
 * granted days get them as well, unless a user has set the days to 0.
 */
function grantMissingDays(companyId: string, scope: BalanceScope, condition = 'TRUE'): void {
  const { year, employee_id, leave_type_id } = scope
  const scopeCondition = and(equal('employee.id', employee_id), equal('type.id', leave_type_id))
  const ungranted = db.all<Entitlement & { id: string | null; employee_id: string; leave_type_id: string }>(
    `SELECT balance.id, employee.id AS employee_id, type.id AS leave_type_id, type.is_paid,
       type.annual_entitlement_days, type.accrual_method, type.accrual_rate_per_month
     FROM employees employee JOIN leave_types type ON type.company_id = employee.company_id
     LEFT JOIN employee_leave_balances balance ON balance.company_id = employee.company_id
       AND balance.employee_id = employee.id AND balance.leave_type_id = type.id AND balance.year = ?
     WHERE employee.company_id = ? AND ${condition} AND ${scopeCondition.sql}
       AND (balance.id IS NULL OR (balance.accrued_days = 0 AND balance.manual_adjustment_days = 0
         AND NOT balance.is_accrual_set_by_hand))`,
    year,
    companyId,
    ...scopeCondition.params,
  )
  for (const { id, employee_id, leave_type_id, ...entitlement } of ungranted) {
    const accrued_days = accruedDays(entitlement, 0)
    const granted = { accrued_days, remaining_balance: accrued_days }
    if (!id)
      insertRow('employee_leave_balances', {
        id: newRowId('elb_', 'employee_leave_balances', 8),
        company_id: companyId,
        employee_id,
        leave_type_id,
        year,
        ...granted,
      })
    else if (accrued_days > 0) updateRow('employee_leave_balances', id, { accrued_days })
  }
}

/** Recomputes the figures that depend on leave requests, and writes only the balances that have changed. */
function recomputeBalances(companyId: string, scope: BalanceScope): void {
  const { sql, params } = conditionOf(companyId, scope)
  const balances = db.all<BalanceRow & { used: number; pending: number }>(
    `SELECT balance.*,
       TOTAL(CASE request.status WHEN 'APPROVED' THEN request.days_count END) AS used,
       TOTAL(CASE request.status WHEN 'PENDING' THEN request.days_count END) AS pending
     FROM employee_leave_balances balance
     LEFT JOIN leave_requests request ON request.company_id = balance.company_id
       AND request.employee_id = balance.employee_id AND request.leave_type_id = balance.leave_type_id
       AND SUBSTR(request.start_date, 1, 4) = balance.year
     WHERE ${sql} GROUP BY balance.id`,
    ...params,
  )
  for (const { id, used, pending, ...stored } of balances) {
    const used_days = round(used)
    const pending_days = round(pending)
    const remaining_balance = round(grantedDays(stored) - used_days)
    const isUnchanged =
      used_days === stored.used_days &&
      pending_days === stored.pending_days &&
      remaining_balance === stored.remaining_balance
    if (!isUnchanged) updateRow('employee_leave_balances', id, { used_days, pending_days, remaining_balance })
  }
}

const grantedDays = (balance: Omit<BalanceRow, 'id'>): number =>
  round(
    balance.opening_balance +
      balance.accrued_days +
      balance.carried_forward_days +
      balance.manual_adjustment_days,
  )

/** Updates the balances that still have the former entitlement of a leave type. */
export function changeEntitlement(before: LeaveType, after: LeaveType, year: number): void {
  if (!isUpfront(after)) return
  const { id, company_id } = after
  db.run(
    `UPDATE employee_leave_balances SET accrued_days = ?, updated_at = datetime('now')
     WHERE company_id = ? AND leave_type_id = ? AND year = ?
       AND manual_adjustment_days = 0 AND NOT is_accrual_set_by_hand AND accrued_days IN (0, ?)`,
    round(after.annual_entitlement_days),
    company_id,
    id,
    year,
    round(before.annual_entitlement_days),
  )
  recomputeBalances(company_id, { year, leave_type_id: id })
}

const conditionOf = (companyId: string, { year, employee_id, leave_type_id }: BalanceScope): SqlClause =>
  and(
    { sql: 'balance.company_id = ? AND balance.year = ?', params: [companyId, year] },
    equal('balance.employee_id', employee_id),
    equal('balance.leave_type_id', leave_type_id),
  )

function readBalances(companyId: string, scope: BalanceScope, condition?: SqlClause): LeaveBalance[] {
  const { sql, params } = and(conditionOf(companyId, scope), condition)
  return db.all<LeaveBalance>(
    `SELECT balance.*, ${EMPLOYEE_COLUMNS}, type.name AS leave_type_name, type.code AS leave_type_code,
       type.accrual_method, type.accrual_rate_per_month, type.annual_entitlement_days,
       type.allow_negative_balance, type.is_paid
     FROM employee_leave_balances balance ${employeeJoins('balance.employee_id')}
     JOIN leave_types type ON type.id = balance.leave_type_id
     WHERE ${sql} ORDER BY employee.code, type.code`,
    ...params,
  )
}
