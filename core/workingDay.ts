import { round, typedAmount, wholeNumber } from './numbers.ts'
import { textOf } from './text.ts'

/** The codes that shifts use, in the order of `Date.getUTCDay`. */
export const WEEK = ['SUN', 'MON', 'TUE', 'WED', 'THU', 'FRI', 'SAT'] as const
export type DayCode = (typeof WEEK)[number]

/** The working hours against which a day is measured. Times are `HH:MM`. */
export interface Schedule {
  start_time: string
  end_time: string
  is_overnight?: unknown
  grace_in_minutes?: unknown
  grace_out_minutes?: unknown
  overtime_threshold_minutes?: unknown
  weekend_days_list?: readonly string[]
}

/** Used for employees without a shift, and for values that a shift leaves open. */
export const DEFAULT_SCHEDULE = {
  start_time: '09:00',
  end_time: '17:00',
  is_overnight: 0,
  grace_in_minutes: 15,
  grace_out_minutes: 15,
  overtime_threshold_minutes: 30,
  weekend_days_list: ['FRI', 'SAT'],
} as const satisfies Schedule

/** Minutes that a manager can set by hand. */
export interface ManualMinutes {
  late_minutes?: number
  early_leave_minutes?: number
  overtime_minutes?: number
}

export interface WorkingDay {
  attendanceDate: string
  status?: string | null
  checkIn?: string | null
  checkOut?: string | null
  shift?: Schedule | null
  /** The check-out is known to be on the calendar day of the check-in. */
  isSameDay?: boolean
  /** Half of the day is leave; the other half is worked. */
  isHalfOff?: boolean
  /** Replaces the measured minutes. */
  set?: ManualMinutes
}

export interface DayFigures extends Required<ManualMinutes> {
  status: string
  check_in: string | null
  check_out: string | null
  scheduled_start: string
  scheduled_end: string
  worked_minutes: number
  worked_hours: number
  overtime_hours: number
}

const DAY_MINUTES = 1440

export const isTimeOfDay = (text: string): boolean => /^([01]\d|2[0-3]):[0-5]\d$/.test(text)

/**
 * Turns a typed time such as "8:15", "0815" or "٨:١٥" into `HH:MM`. A text that is no time is returned as it
 * is.
 */
export function typedTimeOfDay(text: string): string {
  const [, hours = '', minutes] = /^(\d{1,2})[:.]?(\d{2})$/.exec(typedAmount(text)) ?? []
  const time = `${hours.padStart(2, '0')}:${minutes}`
  return isTimeOfDay(time) ? time : text
}

/** The message for an invalid time; `label` names the field. */
export const invalidTimeMessage = (label: string, text: string): string =>
  `صيغة ${label} (${text}) غير صحيحة. يرجى استخدام صيغة 24 ساعة (HH:MM) مثل 09:00 أو 17:00.`

/** Minutes since midnight. */
export function timeToMinutes(time: string): number {
  const [hours, minutes] = time.split(':').map(Number)
  return (hours ?? 0) * 60 + (minutes ?? 0)
}

/** Does not depend on the machine's time zone. */
export const getDayNameCode = (date: string): DayCode =>
  WEEK[new Date(`${date}T00:00:00Z`).getUTCDay()] as DayCode

/** Counts from one time of day to the next occurrence of the other: 24 hours if both are the same. */
export function minutesBetween(start: string, end: string): number {
  const minutes = timeToMinutes(end) - timeToMinutes(start)
  return minutes > 0 ? minutes : minutes + DAY_MINUTES
}

/** The longest that an employee is assumed to stay after the end of a 24-hour shift. */
const LONGEST_STAY_OVER_MINUTES = 120

/**
 * Whether an employee who left at the time of the check-in, or a little later, did so on the next day. This is only so in
 * shifts of about 24 hours: from 09:00 to 09:20 is 20 minutes more than the shift, and not a visit of 20 minutes.
 */
export function isFullDayLater(
  checkIn: string,
  checkOut: string,
  { start_time, end_time }: Pick<Schedule, 'start_time' | 'end_time'>,
): boolean {
  const stay = (minutesBetween(checkIn, checkOut) % DAY_MINUTES) + DAY_MINUTES
  return stay - minutesBetween(start_time, end_time) <= LONGEST_STAY_OVER_MINUTES
}

export const hoursOf = (minutes: number): number => round(minutes / 60)

/** Reads entered minutes as a whole number, not below 0. A missing value gives the default. */
export const wholeMinutes = (value: unknown, whenMissing = 0): number =>
  value === undefined || value === null ? whenMissing : Math.max(0, wholeNumber(value) ?? 0)

/**
 * Computes an employee's working day, or returns the reason why its times are invalid. Breaks are not
 * deducted. The grace period only decides whether an arrival is late; if it is, the whole delay counts.
 */
export function calculateAttendanceMetrics(day: WorkingDay): DayFigures | { refusal: string } {
  const shift = day.shift ?? DEFAULT_SCHEDULE
  const checkIn = textOf(day.checkIn)
  const checkOut = textOf(day.checkOut)
  const refusal = refusalOf(shift, checkIn, checkOut)
  if (refusal) return { refusal }

  const isWeekend = (shift.weekend_days_list ?? DEFAULT_SCHEDULE.weekend_days_list).some(
    (code) => code === getDayNameCode(day.attendanceDate),
  )
  const enteredStatus = textOf(day.status).toUpperCase() || (isWeekend && !checkIn ? 'WEEKEND' : 'PRESENT')
  const hours = day.isHalfOff ? halfShiftFor(checkIn, shift) : shift
  const presence = { checkIn, checkOut, status: enteredStatus, isWeekend, isSameDay: day.isSameDay }
  const measured = checkIn ? measure(hours, presence) : NO_MINUTES
  const minutes = { ...measured, ...definedMinutes(day.set) }
  const dependsOnLateness = Boolean(checkIn) || day.set?.late_minutes !== undefined
  return {
    ...minutes,
    status: dependsOnLateness
      ? statusByLateness(enteredStatus, minutes.late_minutes, isWeekend)
      : enteredStatus,
    check_in: checkIn || null,
    check_out: checkOut || null,
    scheduled_start: shift.start_time,
    scheduled_end: shift.end_time,
    worked_hours: hoursOf(minutes.worked_minutes),
    overtime_hours: hoursOf(minutes.overtime_minutes),
  }
}

type Minutes = Required<ManualMinutes> & { worked_minutes: number }

const NO_MINUTES: Minutes = {
  worked_minutes: 0,
  late_minutes: 0,
  early_leave_minutes: 0,
  overtime_minutes: 0,
}

const definedMinutes = (set: ManualMinutes = {}): Partial<Minutes> =>
  Object.fromEntries(Object.entries(set).filter(([, minutes]) => minutes !== undefined))

function refusalOf(shift: Schedule, checkIn: string, checkOut: string): string | undefined {
  if (![shift.start_time, shift.end_time].every((time) => /^\d\d:\d\d$/.test(textOf(time))))
    return 'الوردية المحددة لا تحتوي على أوقات عمل صالحة (وقت البداية والنهاية). يرجى مراجعة إعدادات الوردية.'
  if (checkIn && !isTimeOfDay(checkIn)) return invalidTimeMessage('وقت الحضور', checkIn)
  if (checkOut && !isTimeOfDay(checkOut)) return invalidTimeMessage('وقت الانصراف', checkOut)
  if (checkOut && !checkIn) return 'لا يمكن تسجيل وقت الانصراف بدون تحديد وقت الحضور.'
  if (checkOut && checkOut <= checkIn && !isOvernight(shift))
    return `وقت الانصراف (${checkOut}) لا يمكن أن يكون قبل أو مساوياً لوقت الحضور (${checkIn}) في نفس اليوم.`
  return undefined
}

export const isOvernight = ({ is_overnight, start_time, end_time }: Schedule): boolean =>
  Boolean(is_overnight) || timeToMinutes(end_time) <= timeToMinutes(start_time)

/** The half of a shift for which an employee has come: the one whose beginning is nearer to his arrival. */
function halfShiftFor(checkIn: string, shift: Schedule): Schedule {
  const start = timeToMinutes(shift.start_time)
  const length = minutesBetween(shift.start_time, shift.end_time)
  const middle = timeOf(start + Math.round(length / 2))
  const arrival = timeToMinutes(checkIn)
  const dayOfArrival = comesAfterMidnight(arrival, start, start + length) ? DAY_MINUTES : 0
  const isSecond = arrival + dayOfArrival - start > length / 4
  return { ...shift, ...(isSecond ? { start_time: middle } : { end_time: middle }) }
}

function timeOf(minutes: number): string {
  const parts = [Math.floor(minutes / 60) % 24, minutes % 60]
  return parts.map((part) => String(part).padStart(2, '0')).join(':')
}

interface Presence extends Pick<WorkingDay, 'isSameDay'> {
  checkIn: string
  checkOut: string
  status: string
  isWeekend: boolean
}

/**
 * Counts all times in minutes from the midnight at which the day begins, so those of the next day are above
 * 1440.
 */
function measure(shift: Schedule, { checkIn, checkOut, status, isWeekend, isSameDay }: Presence): Minutes {
  const start = timeToMinutes(shift.start_time)
  const scheduled = minutesBetween(shift.start_time, shift.end_time)
  const end = start + scheduled
  const { grace_in_minutes, grace_out_minutes, overtime_threshold_minutes } = DEFAULT_SCHEDULE

  const arrivalClock = timeToMinutes(checkIn)
  const dayOfArrival = comesAfterMidnight(arrivalClock, start, end) ? DAY_MINUTES : 0
  const arrival = arrivalClock + dayOfArrival
  const mustBeOnTime = !isWeekend && status !== 'HOLIDAY' && status !== 'ON_LEAVE'
  const isLate = mustBeOnTime && arrival > start + wholeMinutes(shift.grace_in_minutes, grace_in_minutes)
  const late_minutes = isLate ? arrival - start : 0
  if (!checkOut) return { ...NO_MINUTES, late_minutes }

  const leaving = timeToMinutes(checkOut) + dayOfArrival
  const isNextDay = leaving <= arrival || (!isSameDay && isFullDayLater(checkIn, checkOut, shift))
  const departure = isNextDay ? leaving + DAY_MINUTES : leaving
  const worked_minutes = departure - arrival
  const isDayOff = isWeekend || status === 'HOLIDAY' || status === 'WEEKEND'
  const isEarly = !isDayOff && departure < end - wholeMinutes(shift.grace_out_minutes, grace_out_minutes)
  const extra = isDayOff ? worked_minutes : Math.max(0, worked_minutes - scheduled, departure - end)
  const isOvertime = extra >= wholeMinutes(shift.overtime_threshold_minutes, overtime_threshold_minutes)
  return {
    worked_minutes,
    late_minutes,
    early_leave_minutes: isEarly ? end - departure : 0,
    overtime_minutes: isOvertime ? extra : 0,
  }
}

/**
 * An arrival at 00:30 for a shift from 22:00 to 06:00 is late, not a day early. An arrival at 07:50 for a
 * shift from 08:00 to 08:00 is ten minutes early.
 */
const comesAfterMidnight = (arrival: number, start: number, end: number): boolean =>
  arrival < end - DAY_MINUTES && start - arrival > DAY_MINUTES / 2

/** Whether an arrival at this time belongs to the shift that began the evening before. */
export function belongsToPreviousNight(time: string, { start_time, end_time }: Schedule): boolean {
  const start = timeToMinutes(start_time)
  return comesAfterMidnight(timeToMinutes(time), start, start + minutesBetween(start_time, end_time))
}

function statusByLateness(status: string, lateMinutes: number, isWeekend: boolean): string {
  if (status === 'PRESENT' && lateMinutes > 0) return 'LATE'
  if (status === 'LATE' && lateMinutes === 0 && !isWeekend) return 'PRESENT'
  return status
}
