import { storedNow } from '../../../core/dates.ts'
import { textOf } from '../../../core/text.ts'
import { requireApproval } from '../../access/approval.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { checkHrPermission } from '../access.ts'
import { recordAttendance } from '../attendance/creation.ts'
import { reverseLeaveDays } from '../attendance/history.ts'
import { applyLeave, undoLeave } from '../attendance/leaveSync.ts'
import { activeRecord } from '../attendance/records.ts'
import { ensureEmployeeLeaveBalance, recalculateEmployeeLeaveBalance } from './balances.ts'
import { datesOf } from './days.ts'
import { balanceOf, type LeaveRequest, readRequest } from './requests.ts'

/**
 * Approves a pending request: deducts its days from the balance and, unless `sync_attendance` is false,
 * creates their attendance records.
 */
export function approveLeaveRequest(ctx: Ctx, id: string, data: RequestData): LeaveRequest {
  checkHrPermission(ctx, 'approveLeaveRequest')
  const request = pendingRequest(ctx.companyId, id, 'اعتماد')
  const { remaining_balance } = ensureEmployeeLeaveBalance(ctx.companyId, balanceOf(request))
  if (!request.allow_negative_balance && request.days_count > remaining_balance)
    throw new Refusal(
      `لا يمكن اعتماد طلب الإجازة لأن الرصيد المتبقي (${remaining_balance} يوم) أقل من المدة المطلوبة (${request.days_count} يوم).`,
    )
  const approval_notes = textOf(data.approval_notes) || textOf(data.notes) || null
  return changeLeaveRequest(ctx, request, {
    action: 'APPROVE_LEAVE_REQUEST',
    set: { status: 'APPROVED', ...decidedBy(ctx), approval_notes },
    before: { status: request.status },
    after: { status: 'APPROVED', approvedBy: ctx.user.name, approvalNotes: approval_notes },
    writeAlso: () => {
      if (data.sync_attendance !== false) markLeaveDays(ctx, request)
    },
  })
}

export function rejectLeaveRequest(ctx: Ctx, id: string, data: RequestData): LeaveRequest {
  checkHrPermission(ctx, 'rejectLeaveRequest')
  const request = pendingRequest(ctx.companyId, id, 'رفض')
  const reason = textOf(data.rejection_reason) || textOf(data.reason) || 'تم رفض الطلب من الإدارة'
  return changeLeaveRequest(ctx, request, {
    action: 'REJECT_LEAVE_REQUEST',
    set: { status: 'REJECTED', ...decidedBy(ctx), rejection_reason: reason },
    before: { status: request.status },
    after: { status: 'REJECTED', rejectionReason: reason },
  })
}

/**
 * Reverses an approved leave together with its attendance records, or cancels a request that was not
 * approved.
 */
export function reverseLeaveRequest(ctx: Ctx, id: string, data: RequestData): LeaveRequest {
  checkHrPermission(ctx, 'reverseLeaveRequest')
  const action = 'REVERSE_LEAVE_REQUEST'
  requireApproval(ctx, { action, entityType: 'LeaveRequest', entityId: id })
  const request = existingRequest(ctx.companyId, id)
  if (request.status === 'REVERSED' || request.status === 'CANCELLED')
    throw new Refusal('طلب الإجازة ملغى / معكوس مسبقاً.')
  const status = request.status === 'APPROVED' ? 'REVERSED' : 'CANCELLED'
  const reason = textOf(data.reason) || textOf(data.reversal_reason) || 'إلغاء / عكس طلب إجازة بموافقة المدير'
  return changeLeaveRequest(ctx, request, {
    action,
    set: { status, reversed_by: ctx.user.id, reversed_at: storedNow(), reversal_reason: reason },
    before: { status: request.status, days_count: request.days_count },
    after: { status, reason },
    writeAlso: () => {
      if (request.status === 'APPROVED') takeBackLeaveDays(ctx, request)
    },
  })
}

function existingRequest(companyId: string, id: string): LeaveRequest {
  const request = readRequest(companyId, id)
  if (!request) throw new Refusal('طلب الإجازة غير موجود.')
  return request
}

function pendingRequest(companyId: string, id: string, decision: string): LeaveRequest {
  const request = existingRequest(companyId, id)
  if (request.status !== 'PENDING')
    throw new Refusal(
      `لا يمكن ${decision} طلب الإجازة (${request.code}) لأن حالته الحالية هي (${request.status}).`,
    )
  return request
}

const decidedBy = ({ user }: Ctx) => ({
  approved_by: user.id,
  approved_by_name: user.name || 'الإدارة',
  approved_at: storedNow(),
})

interface RequestChange {
  action: string
  set: Row
  /** Old and new values for the audit trail. */
  before: object
  after: object
  /** Further changes in the same transaction. */
  writeAlso?(): void
}

/** Changes a request, updates its balance and writes the audit trail, in one transaction. */
function changeLeaveRequest(
  ctx: Ctx,
  request: LeaveRequest,
  { action, set, before, after, writeAlso }: RequestChange,
): LeaveRequest {
  const { companyId } = ctx
  return db.transaction(() => {
    updateRow('leave_requests', request.id, set)
    recalculateEmployeeLeaveBalance(companyId, balanceOf(request))
    writeAlso?.()
    const entity = { entityType: 'LeaveRequest', entityId: request.id }
    auditBy(ctx, { action, module: 'HR', ...entity, oldValues: before, newValues: after })
    return existingRequest(companyId, request.id)
  })
}

function takeBackLeaveDays(ctx: Ctx, request: LeaveRequest): void {
  reverseLeaveDays(ctx, request)
  for (const date of datesOf(request.start_date, request.end_date)) {
    const record = activeRecord(request.employee_id, date)
    if (record) undoLeave(ctx, record, request)
  }
}

/** Skips days whose attendance record is refused, so that the leave can still be approved. */
function markLeaveDays(ctx: Ctx, request: LeaveRequest): void {
  for (const attendance_date of datesOf(request.start_date, request.end_date)) {
    const record = activeRecord(request.employee_id, attendance_date)
    if (record) {
      applyLeave(ctx, record, request)
      continue
    }
    try {
      db.savepoint(() =>
        recordAttendance(ctx, {
          employee_id: request.employee_id,
          attendance_date,
          status: 'ON_LEAVE',
          source: 'LEAVE_SYNC',
          device_reference: request.code,
          notes: `إجازة معتمدة (${request.leave_type_name}) - رقم الطلب ${request.code}`,
        }),
      )
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
    }
  }
}
