import { textOf } from '../../../core/text.ts'
import { requireApproval } from '../../access/approval.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { FiscalYear } from './context.ts'
import { validatePeriodPreClosing } from './periodReview.ts'
import { type AccountingPeriod, auditPeriod, requirePeriod, requireYearOf } from './periods.ts'
import { approveReopening } from './reopening.ts'

type Status = AccountingPeriod['status']

export interface PeriodChange {
  success: true
  message: string
  period: AccountingPeriod
}

const ACTIONS: Readonly<Record<Status, string>> = {
  OPEN: 'REOPEN_ACCOUNTING_PERIOD',
  CLOSED: 'CLOSE_ACCOUNTING_PERIOD',
  LOCKED: 'LOCK_ACCOUNTING_PERIOD',
}

export function closeAccountingPeriod(ctx: Ctx, periodId: string): PeriodChange {
  const { canClose, blockingErrors, period, fiscalYear } = validatePeriodPreClosing(ctx.companyId, periodId)
  if (!canClose) throw new Refusal(blockingErrors.join(' | '))
  approve(ctx, periodId, 'CLOSED')
  if (period.status === 'CLOSED') return { success: true, message: 'الفترة المحاسبية مغلقة بالفعل.', period }
  return {
    success: true,
    message: `تم إغلاق الفترة المحاسبية (${period.name}) بنجاح واعتمادها.`,
    period: setStatus(ctx, period, 'CLOSED', factsOf(period, fiscalYear), {
      note: 'Closed period. Zero blocking errors verified.',
    }),
  }
}

export function reopenAccountingPeriod(ctx: Ctx, periodId: string, givenReason: unknown): PeriodChange {
  const reason = textOf(givenReason)
  if (reason.length < 5) {
    throw new Refusal(
      'يرجى كتابة سبب معتبر وتفصيلي لإعادة فتح الفترة المحاسبية (5 أحرف على الأقل) لتوثيقه في سجل التدقيق المالي.',
    )
  }
  approveReopening(ctx, periodId)

  const period = requirePeriod(ctx.companyId, periodId)
  const year = requireYearOf(period)
  if (year.is_closed)
    throw new Refusal(`لا يمكن إعادة فتح فترة محاسبية تابعة لسنة مالية مقفلة نهائياً (${year.name}).`)
  if (period.status === 'LOCKED') {
    throw new Refusal(
      `الفترة المحاسبية (${period.name}) مقفلة نهائياً (LOCKED) ولا يمكن إعادة فتحها إطلاقاً للحفاظ على سلامة الإقفال السنوي والقوائم المالية.`,
    )
  }
  return {
    success: true,
    message: `تم إعادة فتح الفترة المحاسبية (${period.name}) بنجاح.`,
    period: setStatus(ctx, period, 'OPEN', factsOf(period, year), { reason }),
  }
}

/** Sets the given status. Without one, closes an open period and reopens any other. */
export function toggleAccountingPeriodStatus(
  ctx: Ctx,
  periodId: string,
  requested: unknown,
): PeriodChange | AccountingPeriod {
  const isOpen = () => requirePeriod(ctx.companyId, periodId).status === 'OPEN'
  const status = requested ? textOf(requested).toUpperCase() : isOpen() ? 'CLOSED' : 'OPEN'
  if (status === 'CLOSED') return closeAccountingPeriod(ctx, periodId)
  if (status === 'OPEN') {
    const { reason, reopen_reason } = ctx.approval
    const defaultReason = 'إعادة فتح الفترة بواسطة الإدارة'
    return reopenAccountingPeriod(ctx, periodId, reason || reopen_reason || defaultReason)
  }
  if (status !== 'LOCKED') throw new Refusal('حالة الفترة المحاسبية المطلوبة غير صالحة.')
  approve(ctx, periodId, 'LOCKED')
  return setStatus(ctx, requirePeriod(ctx.companyId, periodId), 'LOCKED')
}

const approve = (ctx: Ctx, periodId: string, status: Status) =>
  requireApproval(ctx, { action: ACTIONS[status], entityType: 'AccountingPeriod', entityId: periodId })

const factsOf = ({ name, start_date, end_date }: AccountingPeriod, year: FiscalYear) => ({
  periodName: name,
  startDate: start_date,
  endDate: end_date,
  fiscalYear: year.name,
})

function setStatus(
  ctx: Ctx,
  period: AccountingPeriod,
  status: Status,
  facts?: object,
  reason?: object,
): AccountingPeriod {
  db.transaction(() => {
    updateRow('accounting_periods', period.id, { status })
    auditPeriod(ctx, ACTIONS[status], period.id, {
      oldValues: { ...facts, status: period.status },
      newValues: { ...facts, status, ...reason },
    })
  })
  return requirePeriod(ctx.companyId, period.id)
}
