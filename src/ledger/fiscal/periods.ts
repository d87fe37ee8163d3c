import { textOf } from '../../../core/text.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import { and, type SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { type FiscalYear, getFiscalYear } from './context.ts'
import { assertRange, type NamedRange, overlap, rangeText, sameRange } from './ranges.ts'
import { approveLostDays } from './reopening.ts'

export interface AccountingPeriod {
  id: string
  company_id: string
  fiscal_year_id: string
  name: string
  period_number: number
  start_date: string
  end_date: string
  status: 'OPEN' | 'CLOSED' | 'LOCKED'
}

/** A period with columns of its year, for lists. */
export interface ListedPeriod extends AccountingPeriod {
  fiscal_year_name: string
  fiscal_year_closed: number
  fiscal_year_active: number
}

export function getAccountingPeriods(companyId: string, yearId?: string): ListedPeriod[] {
  return db.all<ListedPeriod>(
    `SELECT period.*, year.name AS fiscal_year_name, year.is_closed AS fiscal_year_closed,
       year.is_active AS fiscal_year_active
     FROM accounting_periods period JOIN fiscal_years year ON year.id = period.fiscal_year_id
     WHERE period.company_id = ? AND period.fiscal_year_id = COALESCE(?, period.fiscal_year_id)
     ORDER BY period.start_date, period.period_number`,
    companyId,
    yearId || null,
  )
}

export const periodsOfYear = (yearId: string): AccountingPeriod[] =>
  db.all<AccountingPeriod>(
    'SELECT * FROM accounting_periods WHERE fiscal_year_id = ? ORDER BY period_number, start_date',
    yearId,
  )

export const periodOn = (yearId: string, day: string): AccountingPeriod | undefined =>
  db.get<AccountingPeriod>(
    `SELECT * FROM accounting_periods WHERE fiscal_year_id = ? AND ? BETWEEN start_date AND end_date
     ORDER BY period_number LIMIT 1`,
    yearId,
    day,
  )

export const requirePeriod = (companyId: string, periodId: string): AccountingPeriod =>
  requireOwned('accounting_periods', companyId, periodId, 'الفترة المحاسبية غير موجودة.')

export function requireYearOf({ company_id, fiscal_year_id }: AccountingPeriod): FiscalYear {
  const year = getFiscalYear(company_id, fiscal_year_id)
  if (!year) throw new Refusal('السنة المالية التابعة لها الفترة غير موجودة.')
  return year
}

export function updateAccountingPeriod(ctx: Ctx, periodId: string, data: RequestData): AccountingPeriod {
  const period = requirePeriod(ctx.companyId, periodId)
  const year = requireYearOf(period)
  if (year.is_closed) throw new Refusal('لا يمكن تعديل فترات سنة مالية مغلقة.')
  if (period.status === 'LOCKED') throw new Refusal('الفترة المحاسبية مقفلة نهائياً ولا يمكن تعديلها.')

  const changed: NamedRange = {
    name: textOf(data.name ?? period.name),
    start_date: textOf(data.start_date ?? period.start_date),
    end_date: textOf(data.end_date ?? period.end_date),
  }
  assertFits(changed, period, year)
  approveLostDays(ctx, period, changed)
  db.transaction(() => {
    updateRow('accounting_periods', periodId, { ...changed })
    auditPeriod(ctx, 'UPDATE_ACCOUNTING_PERIOD', periodId, {
      oldValues: auditedRange(period),
      newValues: auditedRange(changed),
    })
  })
  return requirePeriod(ctx.companyId, periodId)
}

export function auditPeriod(
  ctx: Ctx,
  action: string,
  periodId: string,
  values: { oldValues?: object; newValues?: object } = {},
): void {
  auditBy(ctx, {
    action,
    module: 'ACCOUNTING',
    entityType: 'AccountingPeriod',
    entityId: periodId,
    ...values,
  })
}

export const auditedRange = ({ name, start_date, end_date }: NamedRange) => ({
  name,
  startDate: start_date,
  endDate: end_date,
})

/** A period must lie within its year, must not overlap others and must contain its entries. */
function assertFits(changed: NamedRange, period: AccountingPeriod, year: FiscalYear): void {
  if (!changed.name) throw new Refusal('اسم الفترة المحاسبية مطلوب.')
  assertRange(changed, {
    start: 'تاريخ بداية الفترة غير صحيح.',
    end: 'تاريخ نهاية الفترة غير صحيح.',
    order: 'تاريخ بداية الفترة يجب أن يكون مساوياً أو سابقاً لتاريخ النهاية.',
  })
  const { start_date, end_date } = changed
  if (start_date < year.start_date || end_date > year.end_date) {
    throw new Refusal(
      `يجب أن تقع تواريخ الفترة ضمن نطاق السنة المالية (${year.start_date} إلى ${year.end_date}).`,
    )
  }
  const other = periodsOfYear(year.id).find(({ id, ...range }) => id !== period.id && overlap(range, changed))
  if (other) throw new Refusal(`يوجد تعارض في التواريخ مع فترة أخرى (${rangeText(other)}).`)

  // An opening entry may be dated before its period. Renaming must still work then, so entries are checked only
  // if the range changes.
  const count = sameRange(changed, period)
    ? 0
    : entriesOutside({ sql: 'je.period_id = ?', params: [period.id] }, changed)
  if (count > 0) {
    throw new Refusal(
      `لا يمكن تعديل نطاق التواريخ لوجود (${count}) قيد يومية مسجل بهذه الفترة خارج النطاق الجديد.`,
    )
  }
}

/** Counts the entries that are dated outside a range. The condition refers to them as `je`. */
export function entriesOutside(condition: SqlClause, { start_date, end_date }: NamedRange): number {
  const { sql, params } = and(condition, {
    sql: 'je.date NOT BETWEEN ? AND ?',
    params: [start_date, end_date],
  })
  const row = db.get<{ count: number }>(
    `SELECT COUNT(*) AS count FROM journal_entries je WHERE ${sql}`,
    ...params,
  )
  return row?.count ?? 0
}
