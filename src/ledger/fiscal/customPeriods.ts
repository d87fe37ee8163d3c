import { numberOrZero } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { assertRange, type DateRange, overlap } from './ranges.ts'
import type { PeriodDraft } from './split.ts'

export function readCustomPeriods(year: DateRange, list: readonly unknown[]): PeriodDraft[] {
  const periods = list
    .map((item, index) => readCustomPeriod(year, Object(item), index + 1))
    .sort((a, b) => a.start_date.localeCompare(b.start_date) || a.period_number - b.period_number)
  periods.forEach((period, index) => {
    const next = periods[index + 1]
    if (next && overlap(period, next)) {
      throw new Refusal(
        `يوجد تداخل في التواريخ بين الفترة (${period.name}: حتى ${period.end_date}) والفترة (${next.name}: من ${next.start_date}).`,
      )
    }
  })
  return periods.map((period, index) => ({ ...period, period_number: index + 1 }))
}

function readCustomPeriod(year: DateRange, item: RequestData, position: number): PeriodDraft {
  const period: PeriodDraft = {
    period_number: numberOrZero(item.period_number) || position,
    name: textOf(item.name),
    start_date: textOf(item.start_date),
    end_date: textOf(item.end_date),
    status: textOf(item.status).toUpperCase() === 'CLOSED' ? 'CLOSED' : 'OPEN',
  }
  const { name, start_date, end_date } = period
  const badDate = `تنسيق تواريخ الفترة (${name}) غير صحيح. يجب استخدام YYYY-MM-DD.`
  if (!name) throw new Refusal(`اسم الفترة المحاسبية مطلوب للفترة رقم (${period.period_number}).`)
  assertRange(period, {
    start: badDate,
    end: badDate,
    order: `تاريخ بداية الفترة (${name}) يجب أن يسبق أو يساوي تاريخ نهايتها.`,
  })
  if (start_date < year.start_date || end_date > year.end_date) {
    throw new Refusal(
      `تواريخ الفترة (${name}: ${start_date} إلى ${end_date}) يجب أن تقع ضمن نطاق السنة المالية (${year.start_date} إلى ${year.end_date}).`,
    )
  }
  return period
}
