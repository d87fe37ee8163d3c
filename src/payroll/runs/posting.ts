import { storedNow } from '../../../core/dates.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readTextField } from '../../http/requestFields.ts'
import { createJournalEntry } from '../../ledger/journal/entries.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import { readDate } from '../fields.ts'
import { actorName, hrOperation } from '../operation.ts'
import { accrualOf } from './accrual.ts'
import { repayFromPay } from './deductions.ts'
import { assertDayOpen, postingDay } from './postingDay.ts'
import { type PayrollRun, type PayrollRunDetail, readRun, requireRun } from './runs.ts'

/**
 * Approves a calculated run, which closes it to changes. Refuses a run that could not be posted, because it
 * could not be corrected afterwards.
 */
export function approvePayrollRun(ctx: Ctx, id: string, data: RequestData): PayrollRunDetail {
  const approval = { action: 'APPROVE_PAYROLL_RUN', entityType: 'PayrollRun', entityId: id }
  return hrOperation(ctx, { operation: 'approvePayrollRun', approval }, () => {
    const run = requireRun(ctx.companyId, id)
    assertCalculated(run)
    accrualOf(run)
    const notes = readTextField(data, 'notes') || 'اعتماد مسير الرواتب من الإدارة'
    changeRunStatus(run, 'APPROVED', {
      approved_by: ctx.user.id,
      approved_by_name: ctx.user.name || 'مدير النظام',
      approved_at: storedNow(),
    })
    _logCompensationAudit(ctx, {
      entityType: 'PayrollRun',
      entityId: id,
      action: 'APPROVE',
      oldValues: { status: run.status },
      newValues: { status: 'APPROVED', notes },
      reason: notes,
    })
    return readRun(id)
  })
}

function assertCalculated({ status, code }: PayrollRun): void {
  if (status === 'CALCULATED') return
  throw new Refusal(
    ['APPROVED', 'POSTED', 'PAID'].includes(status)
      ? `تم اعتماد مسير الرواتب (${code}) مسبقاً.`
      : `لا يمكن اعتماد مسير الرواتب بحالته الحالية (${status}). يجب أن يكون المسير محتسباً (CALCULATED).`,
  )
}

/**
 * Posts an approved run to the ledger: its expenses, what each employee is owed, and the deductions for
 * advances.
 */
export function postPayrollRun(ctx: Ctx, id: string, data: RequestData): PayrollRunDetail {
  const approval = { action: 'POST_PAYROLL_RUN', entityType: 'PayrollRun', entityId: id }
  return hrOperation(ctx, { operation: 'postPayrollRun', approval }, () => {
    postApprovedRun(ctx, id, readDate(data, 'date'))
    return readRun(id)
  })
}

/** `postPayrollRun` without a manager's approval. Call it inside a transaction. */
export function postApprovedRun(ctx: Ctx, id: string, date?: string): void {
  const { companyId } = ctx
  const run = requireRun(companyId, id)
  assertApproved(run)
  const usual = run.payment_date ?? ctx.clientLocalDate
  const { day, isRepeated } = postingDay(run, usual, date)
  assertDayOpen(ctx, ['PAYROLL_POSTING', 'ENTRY'], { day, isRepeated, fields: 'date عند الترحيل' })
  const { records, lines } = accrualOf(run)
  const { id: journal_entry_id, entry_number } = createJournalEntry(ctx, {
    date: day,
    description: `استحقاق مسير رواتب شهر ${run.payroll_month}/${run.payroll_year} — كود المسير: ${run.code}`,
    reference_type: 'PAYROLL_RUN',
    reference_id: id,
    status: 'POSTED',
    lines,
  })
  const notes = `استقطاع مسير رواتب ${run.code} لشهر ${run.payroll_month}/${run.payroll_year}`
  for (const record of records)
    repayFromPay(ctx, record, { repayment_date: day, reference_code: run.code, notes })
  changeRunStatus(run, 'POSTED', {
    journal_entry_id,
    posted_by: ctx.user.id,
    posted_by_name: actorName(ctx),
    posted_at: storedNow(),
  })
  _logCompensationAudit(ctx, {
    entityType: 'PayrollRun',
    entityId: id,
    action: 'POST_TO_GL',
    oldValues: { status: run.status },
    newValues: { status: 'POSTED', journal_entry_id, entry_number },
    reason: `ترحيل مسير الرواتب (${run.code}) بدفتر اليومية العامة برقم قيد (${entry_number})`,
  })
}

function assertApproved({ status, code }: PayrollRun): void {
  if (status === 'APPROVED') return
  throw new Refusal(
    ['POSTED', 'PAID'].includes(status)
      ? `تم ترحيل مسير الرواتب (${code}) مسبقاً للأستاذ العام. يمنع النظام الترحيل المزدوج.`
      : `لا يمكن ترحيل مسير الرواتب بحالته الحالية (${status}). يجب اعتماد المسير (APPROVED) أولاً.`,
  )
}

/** Changes the status of a run and of all its records. */
export function changeRunStatus(
  { id }: PayrollRun,
  status: 'APPROVED' | 'POSTED' | 'REVERSED',
  stamp: Partial<PayrollRun>,
): void {
  updateRow('payroll_runs', id, { status, ...stamp })
  db.run('UPDATE payroll_records SET status = ? WHERE payroll_run_id = ?', status, id)
}
