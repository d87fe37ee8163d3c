import { addDays, contains, type DateRange, isRealDate } from '../../../core/dates.ts'
import { Refusal } from '../../http/refusal.ts'

export { contains, type DateRange }

export interface NamedRange extends DateRange {
  name: string
}

export const overlap = (one: DateRange, other: DateRange): boolean =>
  one.start_date <= other.end_date && other.start_date <= one.end_date

export const sameRange = (one: DateRange, other: DateRange): boolean =>
  one.start_date === other.start_date && one.end_date === other.end_date

/** The parts of a range that do not overlap any of the taken ones. */
export function freeParts(range: DateRange, taken: readonly DateRange[]): DateRange[] {
  return taken.reduce<DateRange[]>(
    (free, other) => free.flatMap((part) => subtractRange(part, other)),
    [{ start_date: range.start_date, end_date: range.end_date }],
  )
}

function subtractRange(part: DateRange, taken: DateRange): DateRange[] {
  if (!overlap(part, taken)) return [part]
  const before = { start_date: part.start_date, end_date: addDays(taken.start_date, -1) }
  const after = { start_date: addDays(taken.end_date, 1), end_date: part.end_date }
  return [before, after].filter((rest) => rest.start_date <= rest.end_date)
}

export const rangeText = ({ name, start_date, end_date }: NamedRange): string =>
  `${name}: من ${start_date} إلى ${end_date}`

export interface RangeTexts {
  start: string
  end: string
  order: string
}

export function assertRange({ start_date, end_date }: DateRange, texts: RangeTexts): void {
  if (!isRealDate(start_date)) throw new Refusal(texts.start)
  if (!isRealDate(end_date)) throw new Refusal(texts.end)
  if (start_date > end_date) throw new Refusal(texts.order)
}
