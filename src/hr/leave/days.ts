import { addDays, daysBetween, isRealDate } from '../../../core/dates.ts'
import { DEFAULT_SCHEDULE, getDayNameCode } from '../../../core/workingDay.ts'
import { Refusal } from '../../http/refusal.ts'
import type { Shift } from '../shifts/shifts.ts'
import type { LeaveRequest } from './requests.ts'

export interface LeaveDates {
  startDate: string
  endDate: string
  isHalfDay?: boolean
  excludeWeekends?: boolean
  /** Determines which days are the weekend. */
  shift?: Shift
}

/**
 * Approving a leave creates an attendance record for each day, which a mistyped year would make thousands.
 */
const MAX_LEAVE_DAYS = 5 * 366

/** The number of days that a leave takes from the balance. */
export function calculateLeaveDaysCount({
  startDate,
  endDate,
  isHalfDay,
  excludeWeekends,
  shift,
}: LeaveDates): number {
  if (!isRealDate(startDate) || !isRealDate(endDate))
    throw new Refusal('يرجى إدخال تاريخ بداية ونهاية الإجازة بصيغة صحيحة (YYYY-MM-DD).')
  if (endDate < startDate) throw new Refusal('تاريخ نهاية الإجازة لا يمكن أن يكون قبل تاريخ بداية الإجازة.')
  if (isHalfDay) {
    if (endDate !== startDate) throw new Refusal('إجازة نصف اليوم يجب أن تكون في نفس التاريخ.')
    return 0.5
  }
  if (daysBetween(startDate, endDate) >= MAX_LEAVE_DAYS)
    throw new Refusal('لا يمكن أن تتجاوز مدة الإجازة خمس سنوات. يرجى مراجعة التاريخين.')
  const days = datesOf(startDate, endDate)
  return excludeWeekends ? days.filter((day) => !isWeekend(day, shift)).length : days.length
}

export function isWeekend(day: string, shift?: Shift): boolean {
  const weekend: readonly string[] = shift?.weekend_days_list ?? DEFAULT_SCHEDULE.weekend_days_list
  return weekend.includes(getDayNameCode(day))
}

/**
 * The days that a leave has taken, and how much of each. Weekend days come last, because they may not have
 * been counted.
 */
export function daysTaken(
  { start_date, end_date, days_count }: Pick<LeaveRequest, 'start_date' | 'end_date' | 'days_count'>,
  shift?: Shift,
): [day: string, share: number][] {
  const days = datesOf(start_date, end_date)
  const { working = [], weekend = [] } = Object.groupBy(days, (day) =>
    isWeekend(day, shift) ? 'weekend' : 'working',
  )
  return [...working, ...weekend]
    .map((day, before): [string, number] => [day, Math.min(1, days_count - before)])
    .filter(([, share]) => share > 0)
}

/** All days of a leave, including the first and the last. */
export const datesOf = (startDate: string, endDate: string): string[] =>
  Array.from({ length: daysBetween(startDate, endDate) + 1 }, (_, day) => addDays(startDate, day))
