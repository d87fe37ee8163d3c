import { storedNow } from '../../../core/dates.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readTextField } from '../../http/requestFields.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import { readDate } from '../fields.ts'
import { actorName, hrOperation } from '../operation.ts'
import { type EmployeeAdvance, requireAdvance } from './advances.ts'
import { closeInstallments, recordAdvanceTransaction } from './book.ts'
import { disburseEmployeeAdvance } from './disbursement.ts'

/**
 * Approves an advance and, if the form says so, pays it out. If the payment is refused, the advance stays
 * approved.
 */
export function approveEmployeeAdvance(ctx: Ctx, id: string, data: RequestData): EmployeeAdvance {
  const approved = hrOperation(ctx, { operation: 'approveEmployeeAdvance' }, () => {
    const advance = pendingAdvance(ctx.companyId, id, 'اعتماد')
    const transaction_date = readDate(data, 'approval_date')
    const approval_notes = readTextField(data, 'approval_notes', 'notes') || 'تم اعتماد السلفة من الإدارة'
    updateRow('employee_advances', id, { status: 'APPROVED', ...decidedBy(ctx), approval_notes })
    recordAdvanceTransaction(ctx, advance, {
      transaction_type: 'APPROVAL',
      transaction_date,
      amount: advance.principal_amount,
      balance_before: 0,
      balance_after: advance.principal_amount,
      notes: approval_notes,
    })
    _logCompensationAudit(ctx, {
      entityType: 'EmployeeAdvance',
      entityId: id,
      action: 'APPROVE',
      employeeId: advance.employee_id,
      oldValues: { status: 'PENDING' },
      newValues: { status: 'APPROVED', approvalNotes: approval_notes },
      reason: approval_notes,
    })
    return requireAdvance(ctx.companyId, id)
  })
  return data.auto_disburse ? disburseEmployeeAdvance(ctx, id, data) : approved
}

export function rejectEmployeeAdvance(ctx: Ctx, id: string, data: RequestData): EmployeeAdvance {
  return hrOperation(ctx, { operation: 'rejectEmployeeAdvance' }, () => {
    pendingAdvance(ctx.companyId, id, 'رفض')
    updateRow('employee_advances', id, {
      status: 'REJECTED',
      remaining_balance: 0,
      ...decidedBy(ctx),
      approval_notes: readTextField(data, 'rejection_reason', 'reason') || 'تم رفض طلب السلفة',
    })
    closeInstallments(id)
    return requireAdvance(ctx.companyId, id)
  })
}

function pendingAdvance(companyId: string, id: string, decision: string): EmployeeAdvance {
  const advance = requireAdvance(companyId, id)
  const { code, status } = advance
  if (status !== 'PENDING')
    throw new Refusal(`لا يمكن ${decision} السلفة (${code}) لأن حالتها الحالية هي (${status}).`)
  return advance
}

const decidedBy = (ctx: Ctx) => ({
  approved_by: ctx.user.id,
  approved_by_name: actorName(ctx),
  approved_at: storedNow(),
})
