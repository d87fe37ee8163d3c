import { isPeriodAdministrator } from '../../../core/permissions.ts'
import { requireApproval } from '../../access/approval.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { AccountingPeriod } from './periods.ts'
import { contains, type DateRange } from './ranges.ts'

/** Reopening a year requires the same right, because it reopens its closed periods as well. */
export function assertMayReopen(ctx: Ctx): void {
  if (!isPeriodAdministrator(ctx))
    throw new Refusal('غير مصرح: إعادة فتح الفترات المحاسبية المغلقة تتطلب صلاحيات إدارية عليا.')
}

export function approveReopening(ctx: Ctx, periodId: string): void {
  assertMayReopen(ctx)
  const action = 'REOPEN_ACCOUNTING_PERIOD'
  requireApproval(ctx, { action, entityType: 'AccountingPeriod', entityId: periodId })
}

/**
 * Checks a new date range for a closed period. Days that leave the period could be posted to again, so this
 * needs the same approval as reopening it. A locked period never loses days.
 */
export function approveLostDays(ctx: Ctx, period: AccountingPeriod, range: DateRange): void {
  const { id, status, start_date, end_date } = period
  if (status === 'OPEN' || (contains(range, start_date) && contains(range, end_date))) return
  if (status === 'LOCKED') throw new Refusal('الفترة المحاسبية مقفلة نهائياً ولا يمكن تعديلها.')
  approveReopening(ctx, id)
}
