import { isCalendarDateOnly } from '../../../core/dates.ts'
import { Refusal } from '../../http/refusal.ts'
import { calendarOf, effectiveYear, isActive, isOpen } from './context.ts'
import { contains } from './ranges.ts'

/** Refuses a change while a read-only year is being viewed, or if the date lies in a closed year. */
export function assertYearOpen(companyId: string, date?: string | null, refusal?: string): void {
  const calendar = calendarOf(companyId)
  const effective = effectiveYear(calendar)
  if (effective && (effective.is_viewing || !isOpen(effective))) {
    throw new Refusal(
      refusal ??
        `السنة المالية (${effective.name}) مغلقة محاسبياً (وضع العرض والاطلاع فقط). لا يمكن تسجيل أو تعديل أي حركات مالية أو تشغيلية في سنة مغلقة.`,
    )
  }

  const day = date?.slice(0, 10) ?? ''
  if (!isCalendarDateOnly(day)) return
  const dated = calendar.years.filter((year) => contains(year, day))
  const year = dated.find(isActive) ?? dated.find(isOpen) ?? dated[0]
  if (year && !isOpen(year)) {
    throw new Refusal(
      refusal ??
        `التاريخ المحدد (${day}) يقع ضمن السنة المالية المغلقة (${year.name}: من ${year.start_date} إلى ${year.end_date}). لا يمكن تسجيل أو تعديل عمليات في سنة مغلقة.`,
    )
  }
}
