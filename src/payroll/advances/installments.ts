import { storedNow } from '../../../core/dates.ts'
import { round } from '../../../core/numbers.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import type { Data } from '../../hr/requests.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import { known } from '../components/kinds.ts'
import { amount, calendarDate, payrollMonth, payrollYear, text } from '../fields.ts'
import { hrOperation } from '../operation.ts'
import { type EmployeeAdvance, requireAdvance } from './advances.ts'
import {
  type AdvanceInstallment,
  type AdvanceRow,
  installmentsOf,
  isClosed,
  reschedule,
  TOLERANCE,
  writeAdvanceRow,
} from './book.ts'

/** The states in which an instalment waits for its month, and into which a manager may put it. */
const WAITING = ['SCHEDULED', 'DEFERRED', 'PENDING_PAYROLL_REVIEW'] as const

/** Moves an instalment to another month or expects another amount of it. The last one that waits makes up for it. */
export function overrideAdvanceInstallment(ctx: Ctx, id: string, data: Data): EmployeeAdvance {
  const approval = { action: 'OVERRIDE_ADVANCE_INSTALLMENT', entityType: 'AdvanceInstallment', entityId: id }
  return hrOperation(ctx, { operation: 'overrideAdvanceInstallment', approval }, () => {
    const { companyId } = ctx
    const stored = openInstallment(companyId, id, {
      missing: 'قسط السلفة غير موجود.',
      closed: ({ installment_number, status }) =>
        `لا يمكن تعديل أو تأجيل القسط رقم (${installment_number}) لأن حالته الحالية هي (${status}).`,
    })
    const reason = text(data, 'override_reason', 'reason')
    if (!reason) throw new Refusal('يرجى إدخال سبب تعديل / تأجيل القسط لتوثيقه في سجل المراجعة.')
    const missing = 'سجل السلفة المرتبط بالقسط غير موجود.'
    const advance = requireOwned<AdvanceRow>('employee_advances', companyId, stored.advance_id, missing)
    const { scheduled_amount, ...plan } = planOf(stored, data)

    reschedule(stored, scheduled_amount, {
      ...plan,
      ...{
        is_overridden: 1,
        override_reason: reason,
        overridden_by: ctx.user.id,
        overridden_at: storedNow(),
      },
      notes: text(data, 'notes') || reason,
    })
    rebalance(stored, round(scheduled_amount - stored.scheduled_amount))
    writeAdvanceRow(ctx, advance, {
      ...{ transaction_type: 'INSTALLMENT_OVERRIDE', amount: scheduled_amount, installment_id: id },
      ...{ balance_before: advance.remaining_balance, balance_after: advance.remaining_balance },
      notes: `تعديل/استثناء القسط #${stored.installment_number}: ${reason}`,
    })
    _logCompensationAudit(ctx, {
      ...{
        entityType: 'AdvanceInstallment',
        entityId: id,
        action: 'OVERRIDE',
        employeeId: stored.employee_id,
      },
      oldValues: audited(stored),
      newValues: { ...audited(requireInstallment(companyId, id)), override_reason: reason },
      reason,
    })
    return requireAdvance(companyId, advance.id)
  })
}

/** Lets the next payroll take an instalment, or keeps it out of there. */
export function reviewAdvanceInstallmentForPayroll(ctx: Ctx, id: string, data: Data): AdvanceInstallment {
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
      notes: text(data, 'notes') || usualNotes,
    }
    updateRow('employee_advance_installments', id, reviewed)
    _logCompensationAudit(ctx, {
      ...{ entityType: 'AdvanceInstallment', entityId: id, employeeId: employee_id },
      action: isApproved ? 'APPROVE_FOR_PAYROLL' : 'DEFER_FROM_PAYROLL',
      ...{ oldValues: { status }, newValues: reviewed, reason: reviewed.notes },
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

/** When an instalment is due, how much of it, and whether payroll takes it, after a form has changed that. */
function planOf(stored: AdvanceInstallment, data: Data) {
  const scheduled_amount = amount(data, 'scheduled_amount') ?? stored.scheduled_amount
  if (scheduled_amount < stored.paid_amount)
    throw new Refusal('لا يمكن تخفيض قيمة القسط لأقل من المبلغ المسدد منه فعلياً.')

  const [sentMonth, sentYear, sentDate] = [
    payrollMonth(data),
    payrollYear(data),
    calendarDate(data, 'due_date'),
  ]
  const [year, month] = (sentDate ?? '').split('-')
  const payroll_month = sentMonth ?? payrollMonth({ payroll_month: month }) ?? stored.payroll_month
  const payroll_year = sentYear ?? payrollYear({ payroll_year: year }) ?? stored.payroll_year
  const firstOfMonth = `${payroll_year}-${String(payroll_month).padStart(2, '0')}-01`
  const isMoved = payroll_month !== stored.payroll_month || payroll_year !== stored.payroll_year
  return {
    scheduled_amount,
    payroll_month,
    payroll_year,
    due_date: sentDate ?? (sentMonth && sentYear ? firstOfMonth : stored.due_date),
    // Whoever moves an instalment has another look at it before payroll takes it.
    status: known(WAITING, data.status) ?? (isMoved ? 'DEFERRED' : stored.status),
  }
}

/** Takes the difference from the last other instalment that waits, so that both still add up to the advance. */
function rebalance({ id, advance_id, installment_number }: AdvanceInstallment, difference: number): void {
  if (Math.abs(difference) <= TOLERANCE) return
  const other = installmentsOf(advance_id)
    .filter((one) => one.id !== id && known(WAITING, one.status))
    .at(-1)
  if (!other || round(other.remaining_amount - difference) < 0) return
  const notes = `${other.notes ?? ''} [توازن تلقائي مع تعديل القسط ${installment_number}]`
  reschedule(other, other.scheduled_amount - difference, { notes })
}

const audited = (installment: AdvanceInstallment) => {
  const { installment_number, due_date, payroll_month, payroll_year } = installment
  const { scheduled_amount, remaining_amount, status } = installment
  return {
    ...{ installment_number, due_date, payroll_month, payroll_year },
    ...{ scheduled_amount, remaining_amount, status },
  }
}
