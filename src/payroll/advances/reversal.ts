import { storedNow } from '../../../core/dates.ts'
import { round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readField } from '../../http/requestFields.ts'
import { cancellationDay } from '../../ledger/fiscal/cancellationDay.ts'
import type { JournalEntry } from '../../ledger/journal/writer.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import { postCounterEntry } from '../ledger.ts'
import { hrOperation } from '../operation.ts'
import { type EmployeeAdvance, requireAdvance } from './advances.ts'
import { closeInstallments, recordAdvanceTransaction } from './book.ts'

/** Reverses an advance in any status. If it was paid out, the payment is reversed in the ledger as well. */
export function reverseEmployeeAdvance(ctx: Ctx, id: string, data: RequestData): EmployeeAdvance {
  const approval = { action: 'REVERSE_EMPLOYEE_ADVANCE', entityType: 'EmployeeAdvance', entityId: id }
  return hrOperation(ctx, { operation: 'reverseEmployeeAdvance', approval }, () => {
    const { companyId } = ctx
    const advance = requireAdvance(companyId, id)
    if (advance.status === 'REVERSED') throw new Refusal('سجل السلفة معكوس / ملغى مسبقاً.')
    const reason = textOf(
      readField(data, 'reason', 'reversal_reason') ?? 'عكس / إلغاء سلفة موظف بموافقة المدير',
    )
    if (!reason) throw new Refusal('يرجى إدخال سبب عكس / إلغاء السلفة.')

    const day = takeBackDisbursement(ctx, advance, reason)
    updateRow('employee_advances', id, {
      status: 'REVERSED',
      is_active: 0,
      remaining_balance: 0,
      reversed_by: ctx.user.id,
      reversed_at: storedNow(),
      reversal_reason: reason,
    })
    closeInstallments(id)
    const owed = round(advance.remaining_balance, bookDecimals(companyId))
    recordAdvanceTransaction(ctx, advance, {
      transaction_type: 'REVERSAL',
      transaction_date: day,
      amount: owed,
      balance_before: owed,
      balance_after: 0,
      notes: `عكس وإلغاء السلفة: ${reason}`,
    })
    _logCompensationAudit(ctx, {
      entityType: 'EmployeeAdvance',
      entityId: id,
      action: 'REVERSE',
      employeeId: advance.employee_id,
      oldValues: { status: advance.status, remaining_balance: owed },
      newValues: { status: 'REVERSED', remaining_balance: 0, reason },
      reason,
    })
    return requireAdvance(companyId, id)
  })
}

/** Returns the date of the counter-entry, or undefined if the advance was never paid out. */
function takeBackDisbursement(
  ctx: Ctx,
  { id, company_id, code }: EmployeeAdvance,
  reason: string,
): string | undefined {
  const entry = db.get<JournalEntry>(
    `SELECT * FROM journal_entries WHERE company_id = ? AND reference_type = 'EMPLOYEE_ADVANCE_DISBURSEMENT'
       AND reference_id = ? AND status = 'POSTED'`,
    company_id,
    id,
  )
  if (!entry) return undefined
  const date = cancellationDay(ctx, { id, date: entry.date, gate: 'ENTRY' })
  postCounterEntry(ctx, entry.id, {
    date,
    type: 'EMPLOYEE_ADVANCE_DISBURSEMENT_REVERSAL',
    description: `عكس قيد صرف السلفة ${code}: ${reason}`,
    memo: `عكس صرف سلفة ${code}: ${reason}`,
  })
  return date
}
