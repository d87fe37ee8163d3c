/** The periods of a year that is being set up, before they are stored. */
import type { DateRange } from '../../../../core/dates.ts'
import type { PeriodDraft } from '../../../../src/ledger/fiscal/split.ts'
import { isUsable, periodForToday } from '../rules.ts'

/** The period to start in: the one that the user has picked if it is open, or else today's. */
export function startingPeriod(
  periods: readonly PeriodDraft[],
  picked: PeriodDraft | undefined,
  today: string,
): PeriodDraft | undefined {
  const isKept = picked && periods.includes(picked) && isUsable(picked)
  return isKept ? picked : (periodForToday(periods, today) ?? periods[0])
}

/** Closes all periods that ended before today, and returns their number. */
export function closePast(periods: readonly PeriodDraft[], today: string): number {
  const past = periods.filter((period) => period.end_date < today && isUsable(period))
  for (const period of past) period.status = 'CLOSED'
  return past.length
}

/** The reason why a year cannot be saved with these periods. The server checks whether they overlap. */
export function faultOf(year: DateRange, periods: readonly PeriodDraft[]): string | undefined {
  if (year.start_date > year.end_date) return 'تاريخ بداية السنة يجب أن يسبق تاريخ النهاية.'
  if (periods.length > 0 && !periods.some(isUsable))
    return 'يجب أن تكون هناك فترة محاسبية مفتوحة واحدة على الأقل.'
  for (const period of periods) {
    const fault = faultOfPeriod(year, period)
    if (fault) return fault
  }
  return undefined
}

function faultOfPeriod(year: DateRange, { name, period_number, start_date, end_date }: PeriodDraft) {
  if (!name.trim()) return `يرجى إدخال اسم الفترة رقم ${period_number}.`
  if (!start_date || !end_date || start_date > end_date) return `تواريخ الفترة (${name}) غير صحيحة.`
  if (start_date < year.start_date || end_date > year.end_date)
    return `تواريخ الفترة (${name}) يجب أن تقع ضمن نطاق السنة المالية (${year.start_date} إلى ${year.end_date}).`
  return undefined
}
