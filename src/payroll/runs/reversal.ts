import { storedNow } from '../../../core/dates.ts'
import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readTextField } from '../../http/requestFields.ts'
import { todayOrYearEnd } from '../../ledger/fiscal/cancellationDay.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { reopenDeductions } from '../advances/book.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import { postCounterEntry } from '../ledger.ts'
import { actorName, hrOperation } from '../operation.ts'
import { changeRunStatus } from './posting.ts'
import { type PayrollRun, type PayrollRunDetail, readRun, recordsOf, requireRun } from './runs.ts'

/**
 * Reverses the entry of a posted run and those of its payments. The advances deducted by it are owed again.
 */
export function reversePayrollRun(ctx: Ctx, id: string, data: RequestData): PayrollRunDetail {
  const { companyId } = ctx
  assertOpenFor(ctx, 'PAYROLL_REVERSAL')
  const approval = { action: 'REVERSE_PAYROLL_RUN', entityType: 'PayrollRun', entityId: id }
  return hrOperation(ctx, { operation: 'reversePayrollRun', approval }, () => {
    const run = requireRun(companyId, id)
    assertPosted(run)
    const reason = readTextField(data, 'reversal_reason', 'reason')
    if (!reason) throw new Refusal('يرجى إدخال سبب عكس وإلغاء مسير الرواتب لتوثيقه في سجل المراجعة.')

    takeBackEntries(ctx, run, reason)
    reopenDeductions(
      ctx,
      recordsOf(id).map((record) => record.id),
      run.code,
    )
    changeRunStatus(run, 'REVERSED', {
      reversed_by: ctx.user.id,
      reversed_by_name: actorName(ctx),
      reversed_at: storedNow(),
      reversal_reason: reason,
    })
    _logCompensationAudit(ctx, {
      entityType: 'PayrollRun',
      entityId: id,
      action: 'REVERSE',
      oldValues: { status: run.status },
      newValues: { status: 'REVERSED', reversal_reason: reason },
      reason,
    })
    return readRun(id)
  })
}

function assertPosted({ status }: PayrollRun): void {
  if (status === 'REVERSED') throw new Refusal('مسير الرواتب معكوس / ملغى مسبقاً.')
  if (!['POSTED', 'PARTIALLY_PAID', 'PAID'].includes(status))
    throw new Refusal(
      `لا يمكن عكس مسير الرواتب بحالته (${status}). العكس متاح فقط للمسيرات المرحلة أو المسددة.`,
    )
}

function takeBackEntries(ctx: Ctx, run: PayrollRun, reason: string): void {
  const { id, company_id, code, journal_entry_id } = run
  const entries = db.all<{ id: string; date: string }>(
    `SELECT id, date FROM journal_entries WHERE company_id = ? AND status = 'POSTED'
       AND (id = ? OR reference_type = 'PAYROLL_SETTLEMENT' AND reference_id = ?) ORDER BY id = ?, rowid`,
    company_id,
    journal_entry_id,
    id,
    journal_entry_id,
  )
  // One date for all counter-entries, not before the last entry, which may be dated ahead.
  const dates = entries.map((entry) => entry.date).sort()
  const date = todayOrYearEnd(ctx, dates.at(-1) ?? '')
  for (const entry of entries) {
    const isAccrual = entry.id === journal_entry_id
    postCounterEntry(ctx, entry.id, {
      date,
      type: isAccrual ? 'PAYROLL_REVERSAL' : 'PAYROLL_SETTLEMENT_REVERSAL',
      description: isAccrual
        ? `عكس استحقاق مسير رواتب ${code}: ${reason}`
        : `عكس قيد صرف وسداد مسير ${code}: ${reason}`,
      memo: isAccrual ? `عكس قيد استحقاق مسير ${code}: ${reason}` : `عكس سداد مسير ${code}: ${reason}`,
    })
  }
}
