/** How tables and texts show fiscal years and periods. */
import { PERIOD_STATES } from '../../../core/choices.ts'
import type { DateRange } from '../../../core/dates.ts'
import { isolateLeftToRight } from '../../../core/text.ts'
import type { AccountingPeriod } from '../../../src/ledger/fiscal/periods.ts'
import { actionButton, badge, type RowAction, type Words, wordBadge } from '../../frame/index.ts'
import { type Html, html } from '../../kit/index.ts'
import type { EffectiveFiscalYear } from '../../shell/session.ts'
import { contains, getLocalTodayDate, mayReopenPeriods } from './rules.ts'

export const PERIOD_STATUS: Words = {
  OPEN: { text: `${PERIOD_STATES.OPEN} للترحيل ✓`, tone: 'success' },
  LOCKED: { text: PERIOD_STATES.LOCKED, tone: 'quiet' },
  other: { text: PERIOD_STATES.CLOSED, tone: 'danger' },
}

export const yearStatus = ({ is_closed }: EffectiveFiscalYear): Html =>
  is_closed ? badge('مغلقة', 'danger') : badge('مفتوحة ✓', 'success')

export const rangeOf = ({ start_date, end_date }: DateRange): Html =>
  html`<span class="nowrap"><bdi>${start_date}</bdi> إلى <bdi>${end_date}</bdi></span>`

/** For places that take no markup. Dates are isolated, because they would read backwards after Arabic words. */
export const rangeText = ({ start_date, end_date }: DateRange): string =>
  `${isolateLeftToRight(start_date)} إلى ${isolateLeftToRight(end_date)}`

export interface PeriodTable {
  year: EffectiveFiscalYear
  periods: readonly AccountingPeriod[]
  /** The working period, if the year accepts new work. The table then offers to choose another one. */
  workingPeriodId?: string
}

export function periodTable(table: PeriodTable): Html {
  const today = getLocalTodayDate()
  return html`<table class="table">
    <thead><tr>
      <th>#</th><th>اسم الفترة المحاسبية</th><th>تاريخ البداية</th><th>تاريخ النهاية</th><th>الحالة الحالية</th>
      <th>الفترة الحالية</th><th class="table-actions">إجراءات الفترة</th>
    </tr></thead>
    <tbody>${table.periods.map((period) => periodRow(table, period, today))}</tbody>
  </table>`
}

function periodRow({ year, workingPeriodId }: PeriodTable, period: AccountingPeriod, today: string): Html {
  const { id, period_number, name, start_date, end_date, status } = period
  const isToday = contains(period, today)
  const isWorking = id === workingPeriodId
  const canBeChosen = workingPeriodId !== undefined && !isWorking
  return html`<tr class="${isToday ? 'today' : isWorking && 'chosen'}">
    <td>${period_number}</td>
    <td><span class="strong">${name}</span>
      ${period_number === 1 && badge('فترة الأرصدة الافتتاحية')} ${isWorking && badge('✓ نشطة للعمل', 'info')}</td>
    <td class="nowrap"><bdi>${start_date}</bdi></td>
    <td class="nowrap"><bdi>${end_date}</bdi></td>
    <td>${wordBadge(PERIOD_STATUS, status)}</td>
    <td>${isToday ? badge('نعم (اليوم)', 'warning') : '—'}</td>
    <td class="table-actions">${periodActions(year, period, canBeChosen).map(actionButton)}</td>
  </tr>`
}

function periodActions(year: EffectiveFiscalYear, { id, status }: AccountingPeriod, canBeChosen: boolean) {
  const actions: (RowAction | false)[] = [
    canBeChosen &&
      status === 'OPEN' && {
        text: 'تفعيل',
        tooltip: 'تعيين كفترة العمل المختارة',
        call: 'setWorkingPeriod',
        args: [year.id, id],
      },
    !year.is_closed &&
      status !== 'LOCKED' && {
        text: 'تعديل',
        tooltip: 'تعديل اسم وتواريخ الفترة',
        call: 'openEditAccountingPeriodModal',
        args: [id],
      },
    status === 'OPEN' && { text: 'إغلاق الفترة', call: 'openClosePeriodModal', args: [id] },
    status === 'CLOSED' &&
      mayReopenPeriods() && { text: 'إعادة فتح الفترة', call: 'openReopenPeriodModal', args: [id] },
  ]
  return actions.filter((action) => action !== false)
}
