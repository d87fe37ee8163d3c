import { storedNow } from '../../../core/dates.ts'
import { addMonths } from '../../../core/months.ts'
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readTextField } from '../../http/requestFields.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import { findWord } from '../components/kinds.ts'
import { readAmount, readDate, readPayrollMonth, readPayrollYear } from '../fields.ts'
import { hrOperation } from '../operation.ts'
import { type EmployeeAdvance, requireAdvance } from './advances.ts'
import {
  type AdvanceInstallment,
  type AdvanceRow,
  addInstallment,
  installmentsOf,
  isClosed,
  recordAdvanceTransaction,
  reschedule,
} from './book.ts'
import { dueIn } from './schedule.ts'

/** Statuses of an instalment that is not due yet. A manager may set each of them. */
const WAITING_STATUSES = ['SCHEDULED', 'DEFERRED', 'PENDING_PAYROLL_REVIEW'] as const

/**
 * Moves an instalment to another month or changes its amount. Other instalments make up for the difference.
 */
export function overrideAdvanceInstallment(ctx: Ctx, id: string, data: RequestData): EmployeeAdvance {
  const approval = { action: 'OVERRIDE_ADVANCE_INSTALLMENT', entityType: 'AdvanceInstallment', entityId: id }
  return hrOperation(ctx, { operation: 'overrideAdvanceInstallment', approval }, () => {
    const { companyId } = ctx
    const stored = openInstallment(companyId, id, {
      missing: 'قسط السلفة غير موجود.',
      closed: ({ installment_number, status }) =>
        `لا يمكن تعديل أو تأجيل القسط رقم (${installment_number}) لأن حالته الحالية هي (${status}).`,
    })
    const reason = readTextField(data, 'override_reason', 'reason')
    if (!reason) throw new Refusal('يرجى إدخال سبب تعديل / تأجيل القسط لتوثيقه في سجل المراجعة.')
    const missing = 'سجل السلفة المرتبط بالقسط غير موجود.'
    const advance = requireOwned<AdvanceRow>('employee_advances', companyId, stored.advance_id, missing)
    const { scheduled_amount, ...plan } = planOf(stored, data)

    reschedule(stored, scheduled_amount, {
      ...plan,
      is_overridden: 1,
      override_reason: reason,
      overridden_by: ctx.user.id,
      overridden_at: storedNow(),
      notes: readTextField(data, 'notes') || reason,
    })
    const changed = requireInstallment(companyId, id)
    const more = round(scheduled_amount - stored.scheduled_amount, bookDecimals(companyId))
    if (more > 0) reduceLastInstallment(changed, more)
    if (more < 0) carryOver(changed, -more)
    recordAdvanceTransaction(ctx, advance, {
      transaction_type: 'INSTALLMENT_OVERRIDE',
      amount: scheduled_amount,
      installment_id: id,
      balance_before: advance.remaining_balance,
      balance_after: advance.remaining_balance,
      notes: `تعديل/استثناء القسط #${stored.installment_number}: ${reason}`,
    })
    _logCompensationAudit(ctx, {
      entityType: 'AdvanceInstallment',
      entityId: id,
      action: 'OVERRIDE',
      employeeId: stored.employee_id,
      oldValues: audited(stored),
      newValues: { ...audited(changed), override_reason: reason },
      reason,
    })
    return requireAdvance(companyId, advance.id)
  })
}

/** Includes an instalment in the next payroll run or leaves it out. */
export function reviewAdvanceInstallmentForPayroll(
  ctx: Ctx,
  id: string,
  data: RequestData,
): AdvanceInstallment {
  return hrOperation(ctx, { operation: 'reviewAdvanceInstallmentForPayroll' }, () => {
    const { status, employee_id } = openInstallment(ctx.companyId, id, {
      missing: 'القسط غير موجود.',
      closed: (closed) => `لا يمكن تغيير حالة مراجعة القسط لأن حالته الحالية هي (${closed.status}).`,
    })
    const isApproved = data.approved !== false
    const usualNotes = isApproved
      ? 'تمت مراجعة القسط واعتماده للإدراج في مسير الرواتب'
      : 'تم استبعاد/تأجيل القسط من مسير الشهر الحالي'
    const reviewed = {
      status: isApproved ? 'PENDING_PAYROLL_REVIEW' : 'DEFERRED',
      notes: readTextField(data, 'notes') || usualNotes,
    }
    updateRow('employee_advance_installments', id, reviewed)
    _logCompensationAudit(ctx, {
      entityType: 'AdvanceInstallment',
      entityId: id,
      employeeId: employee_id,
      action: isApproved ? 'APPROVE_FOR_PAYROLL' : 'DEFER_FROM_PAYROLL',
      oldValues: { status },
      newValues: reviewed,
      reason: reviewed.notes,
    })
    return requireInstallment(ctx.companyId, id)
  })
}

interface InstallmentRefusals {
  missing: string
  closed(installment: AdvanceInstallment): string
}

function openInstallment(companyId: string, id: string, refusals: InstallmentRefusals): AdvanceInstallment {
  const installment = findOwned<AdvanceInstallment>('employee_advance_installments', companyId, id)
  if (!installment) throw new Refusal(refusals.missing)
  if (isClosed(installment)) throw new Refusal(refusals.closed(installment))
  return installment
}

const requireInstallment = (companyId: string, id: string): AdvanceInstallment =>
  requireOwned('employee_advance_installments', companyId, id, 'القسط غير موجود.')

/** Amount, due date and status of an instalment after the changes in a form. */
function planOf(stored: AdvanceInstallment, data: RequestData) {
  const scheduled_amount =
    readAmount(data, 'scheduled_amount', bookDecimals(stored.company_id)) ?? stored.scheduled_amount
  if (scheduled_amount < stored.paid_amount)
    throw new Refusal('لا يمكن تخفيض قيمة القسط لأقل من المبلغ المسدد منه فعلياً.')

  const sentMonth = readPayrollMonth(data)
  const sentYear = readPayrollYear(data)
  const sentDate = readDate(data, 'due_date')
  const [year, month] = (sentDate ?? '').split('-')
  const payroll_month = sentMonth ?? readPayrollMonth({ payroll_month: month }) ?? stored.payroll_month
  const payroll_year = sentYear ?? readPayrollYear({ payroll_year: year }) ?? stored.payroll_year
  const firstOfMonth = `${payroll_year}-${String(payroll_month).padStart(2, '0')}-01`
  const isMoved = payroll_month !== stored.payroll_month || payroll_year !== stored.payroll_year
  return {
    scheduled_amount,
    payroll_month,
    payroll_year,
    due_date: sentDate ?? (sentMonth && sentYear ? firstOfMonth : stored.due_date),
    // A moved instalment has to be reviewed before payroll deducts it.
    status: findWord(WAITING_STATUSES, data.status) ?? (isMoved ? 'DEFERRED' : stored.status),
  }
}

const rebalancingNote = ({ notes }: { notes?: string | null }, { installment_number }: AdvanceInstallment) =>
  `${notes ?? ''} [توازن تلقائي مع تعديل القسط ${installment_number}]`

/** Deducts the increase of an instalment from the last other one that is still waiting. */
function reduceLastInstallment(changed: AdvanceInstallment, amount: number): void {
  const other = installmentsOf(changed.advance_id)
    .filter(({ id, status }) => id !== changed.id && findWord(WAITING_STATUSES, status))
    .at(-1)
  if (!other || other.remaining_amount < amount) return
  reschedule(other, other.scheduled_amount - amount, { notes: rebalancingNote(other, changed) })
}

const monthOf = ({ payroll_year, payroll_month }: AdvanceInstallment): string =>
  `${payroll_year}-${String(payroll_month).padStart(2, '0')}`

/**
 * Adds the decrease of an instalment to the next one that payroll will deduct. If there is none, a new
 * instalment is created for the following month, because the amount would never be deducted otherwise.
 */
function carryOver(changed: AdvanceInstallment, amount: number): void {
  const { advance_id } = changed
  const all = installmentsOf(advance_id)
  const [next] = all
    .filter((one) => monthOf(one) > monthOf(changed))
    .filter(({ status }) => status === 'SCHEDULED' || status === 'PENDING_PAYROLL_REVIEW')
    .sort((a, b) => (monthOf(a) < monthOf(b) ? -1 : 1))
  if (next) {
    reschedule(next, next.scheduled_amount + amount, { notes: rebalancingNote(next, changed) })
    return
  }
  const installment_number = Math.max(...all.map((one) => one.installment_number)) + 1
  addInstallment(changed, {
    installment_number,
    ...dueIn(addMonths(monthOf(changed), 1), changed.due_date, amount),
    notes: rebalancingNote({}, changed),
  })
  updateRow('employee_advances', advance_id, { installments_count: all.length + 1 })
}

const audited = (installment: AdvanceInstallment) => {
  const { installment_number, due_date, payroll_month, payroll_year } = installment
  const { scheduled_amount, remaining_amount, status } = installment
  return {
    installment_number,
    due_date,
    payroll_month,
    payroll_year,
    scheduled_amount,
    remaining_amount,
    status,
  }
}
