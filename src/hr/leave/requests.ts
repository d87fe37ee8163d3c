import { positiveOrZero, round } from '../../../core/numbers.ts'
import { optionalText, textOf } from '../../../core/text.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { LongList } from '../../db/longList.ts'
import { requireOwned } from '../../db/owned.ts'
import { and, containing, equal, type SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { checkHrPermission } from '../access.ts'
import { insertWithNewId, nextCode } from '../codes.ts'
import type { EmployeeRow } from '../employees/employees.ts'
import { EMPLOYEE_COLUMNS, type EmployeeColumns, employeeJoins } from '../people.ts'
import { unlessAll } from '../requests.ts'
import { ensureDefaultWorkShift, findShift } from '../shifts/shifts.ts'
import { type BalanceKey, ensureEmployeeLeaveBalance, recalculateEmployeeLeaveBalance } from './balances.ts'
import { calculateLeaveDaysCount } from './days.ts'
import { ensureDefaultLeaveTypes, getLeaveType, type LeaveType } from './types.ts'

export type LeaveStatus = 'PENDING' | 'APPROVED' | 'REJECTED' | 'REVERSED' | 'CANCELLED'

export interface LeaveRequest extends EmployeeColumns {
  id: string
  company_id: string
  code: string
  employee_id: string
  leave_type_id: string
  start_date: string
  end_date: string
  days_count: number
  reason: string | null
  contact_during_leave: string | null
  status: LeaveStatus
  requested_by: string | null
  approved_by: string | null
  approved_by_name: string | null
  approved_at: string | null
  approval_notes: string | null
  rejection_reason: string | null
  reversed_by: string | null
  reversed_at: string | null
  reversal_reason: string | null
  created_at: string
  updated_at: string
  leave_type_name: string
  leave_type_code: string
  is_paid: number
  allow_negative_balance: number
}

const SEARCHED = [
  'employee.name',
  'employee.name_en',
  'employee.code',
  'department.name',
  'employee.department',
  'type.name',
  'request.code',
  'request.reason',
]

export function leaveRequestList(ctx: Ctx, filters: Ctx['query']): LongList<LeaveRequest> {
  checkHrPermission(ctx, 'getLeaveRequests')
  const { employee_id, department_id, leave_type_id, status, date_from, date_to, search } = filters
  return new LongList({
    table: 'leave_requests request',
    by: 'request.created_at',
    scope: and(
      { sql: 'request.company_id = ?', params: [ctx.companyId] },
      equal('request.employee_id', employee_id),
    ),
    filters: [
      equal('employee.department_id', department_id),
      equal('request.leave_type_id', leave_type_id),
      equal('request.status', unlessAll(status)),
      date_from ? { sql: 'request.end_date >= ?', params: [date_from] } : undefined,
      date_to ? { sql: 'request.start_date <= ?', params: [date_to] } : undefined,
      containing(SEARCHED, textOf(search)),
    ],
    read: (where) => readRequests(ctx.companyId, where),
  })
}

export const getLeaveRequests = (...args: Parameters<typeof leaveRequestList>): LeaveRequest[] =>
  leaveRequestList(...args).all()

export function getLeaveRequest(ctx: Ctx, id: string): LeaveRequest | undefined {
  checkHrPermission(ctx, 'getLeaveRequests')
  return readRequest(ctx.companyId, id)
}

export const readRequest = (companyId: string, id: string): LeaveRequest | undefined =>
  readRequests(companyId, { sql: 'request.id = ?', params: [id] })[0]

function readRequests(companyId: string, condition: SqlClause): LeaveRequest[] {
  const { sql, params } = and({ sql: 'request.company_id = ?', params: [companyId] }, condition)
  return db.all<LeaveRequest>(
    `SELECT request.*, ${EMPLOYEE_COLUMNS}, type.name AS leave_type_name, type.code AS leave_type_code,
       type.is_paid, type.allow_negative_balance
     FROM leave_requests request ${employeeJoins('request.employee_id')}
     JOIN leave_types type ON type.id = request.leave_type_id
     WHERE ${sql} ORDER BY request.created_at DESC, request.start_date DESC`,
    ...params,
  )
}

/** A request is charged to the balance of the year in which it begins. */
export const balanceOf = (
  request: Pick<LeaveRequest, 'employee_id' | 'leave_type_id' | 'start_date'>,
): BalanceKey => ({
  employee_id: request.employee_id,
  leave_type_id: request.leave_type_id,
  year: Number(request.start_date.slice(0, 4)),
})

/** Creates a pending request. Until it is decided, its days are not available to other requests. */
export function createLeaveRequest(ctx: Ctx, data: RequestData): LeaveRequest {
  checkHrPermission(ctx, 'createLeaveRequest')
  const { companyId } = ctx
  ensureDefaultLeaveTypes(companyId)
  const employee = requireActiveEmployee(companyId, textOf(data.employee_id))
  const type = requireActiveType(companyId, textOf(data.leave_type_id))
  const start_date = textOf(data.start_date)
  const end_date = textOf(data.end_date) || start_date
  const days_count = daysOf(companyId, employee, data, start_date, end_date)
  assertNoOverlap(companyId, employee.id, start_date, end_date)
  const request = { employee_id: employee.id, leave_type_id: type.id, start_date, end_date, days_count }
  assertAvailable(companyId, type, request)

  return db.transaction(() => {
    const code = nextCode(companyId, 'leave_requests')
    const id = insertWithNewId('leave_requests', {
      company_id: companyId,
      code,
      ...request,
      status: 'PENDING',
      requested_by: ctx.user.id,
      reason: optionalText(data.reason),
      contact_during_leave: optionalText(data.contact_during_leave),
    })
    recalculateEmployeeLeaveBalance(companyId, balanceOf(request))
    auditBy(ctx, {
      action: 'CREATE_LEAVE_REQUEST',
      module: 'HR',
      entityType: 'LeaveRequest',
      entityId: id,
      newValues: {
        code,
        employeeId: employee.id,
        leaveTypeId: type.id,
        startDate: start_date,
        endDate: end_date,
        daysCount: days_count,
        status: 'PENDING',
      },
    })
    return readRequest(companyId, id) as LeaveRequest
  })
}

function requireActiveEmployee(companyId: string, id: string): EmployeeRow {
  if (!id) throw new Refusal('يرجى اختيار الموظف لطلب الإجازة.')
  const employee = requireOwned<EmployeeRow>('employees', companyId, id, 'الموظف غير موجود.')
  if (employee.status === 'TERMINATED' || !employee.is_active)
    throw new Refusal(`لا يمكن تقديم طلب إجازة للموظف (${employee.name}) لأن حالته غير نشطة.`)
  return employee
}

function requireActiveType(companyId: string, id: string): LeaveType {
  if (!id) throw new Refusal('يرجى اختيار نوع الإجازة.')
  const type = getLeaveType(companyId, id)
  if (!type) throw new Refusal('نوع الإجازة المحدد غير موجود.')
  if (!type.is_active) throw new Refusal(`نوع الإجازة (${type.name}) غير نشط حالياً.`)
  return type
}

/** The number of days that the user entered, otherwise the number of days between the dates. */
function daysOf(
  companyId: string,
  employee: EmployeeRow,
  data: RequestData,
  startDate: string,
  endDate: string,
): number {
  const counted = calculateLeaveDaysCount({
    startDate,
    endDate,
    isHalfDay: Boolean(data.is_half_day),
    excludeWeekends: Boolean(data.exclude_weekends),
    shift: findShift(companyId, employee.shift_id) ?? ensureDefaultWorkShift(companyId),
  })
  const days = round(positiveOrZero(data.days_count) || counted)
  if (days <= 0) throw new Refusal('عدد أيام الإجازة يجب أن يكون أكبر من صفر.')
  return days
}

function assertNoOverlap(companyId: string, employeeId: string, start: string, end: string): void {
  const other = db.get<LeaveRequest>(
    `SELECT * FROM leave_requests WHERE company_id = ? AND employee_id = ? AND status IN ('PENDING', 'APPROVED')
       AND start_date <= ? AND end_date >= ? ORDER BY start_date`,
    companyId,
    employeeId,
    end,
    start,
  )
  if (other)
    throw new Refusal(
      `يوجد طلب إجازة متداخل (${other.code}) لنفس الموظف في الفترة من (${other.start_date}) إلى (${other.end_date}) بحالة (${other.status}). لا يمكن تكرار أو تداخل طلبات الإجازة.`,
    )
}

/** Days of other pending requests are not available. */
function assertAvailable(
  companyId: string,
  { name, allow_negative_balance }: LeaveType,
  request: Parameters<typeof balanceOf>[0] & { days_count: number },
): void {
  const { remaining_balance, pending_days } = ensureEmployeeLeaveBalance(companyId, balanceOf(request))
  const available = round(remaining_balance - pending_days)
  if (!allow_negative_balance && request.days_count > available)
    throw new Refusal(
      `رصيد الإجازات المتاح (${available} يوم) غير كافٍ لطلب (${request.days_count} يوم) من نوع (${name}). لا تسمح سياسة هذا النوع بالرصيد السالب. لإضافة رصيد للموظف، استخدم "ضبط الرصيد الافتتاحي" في تبويب "الإجازات والأرصدة".`,
    )
}
