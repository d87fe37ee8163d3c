import { nowUtc } from '../../../core/dates.ts'
import { round } from '../../../core/numbers.ts'
import type { Ctx } from '../../http/context.ts'
import { checkHrPermission } from '../access.ts'
import { companyYear } from '../requests.ts'
import { getEmployeeLeaveBalances, type LeaveBalance } from './balances.ts'
import { getLeaveRequests, type LeaveStatus } from './requests.ts'

/** The data of the printed leave statement: balances of a year, requests, or both. */
export function getLeaveStatementPrintData(ctx: Ctx, filters: Ctx['query']) {
  checkHrPermission(ctx, 'getLeaveStatementPrintData')
  const section = (filters.section || filters.type || 'ALL').toUpperCase()
  const balances = section === 'REQUESTS' ? [] : getEmployeeLeaveBalances(ctx, filters)
  const requests = section === 'BALANCES' ? [] : getLeaveRequests(ctx, filters)

  const total = (column: keyof LeaveBalance) =>
    round(balances.reduce((sum, balance) => sum + Number(balance[column]), 0))
  const count = (status: LeaveStatus) => requests.filter((request) => request.status === status).length
  return {
    company: ctx.company ?? {},
    year: companyYear(ctx, filters.year),
    section,
    filters: {
      employee_id: filters.employee_id || null,
      department_id: filters.department_id || null,
      leave_type_id: filters.leave_type_id || null,
      status: filters.status || 'ALL',
      date_from: filters.date_from || null,
      date_to: filters.date_to || null,
      search: filters.search || null,
    },
    summary: {
      totalOpening: total('opening_balance'),
      totalAccrued: total('accrued_days'),
      totalUsed: total('used_days'),
      totalPending: total('pending_days'),
      totalRemaining: total('remaining_balance'),
      totalRequests: requests.length,
      approvedRequestsCount: count('APPROVED'),
      pendingRequestsCount: count('PENDING'),
    },
    balances,
    requests,
    generatedAt: nowUtc(),
  }
}
