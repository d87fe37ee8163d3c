import { addDays } from '../../../core/dates.ts'
import { addMonths, MONTH_NAMES } from '../../../core/months.ts'
import { textOf } from '../../../core/text.ts'
import { type DateRange, freeParts, type NamedRange } from './ranges.ts'

export type Frequency = 'MONTHLY' | 'QUARTERLY' | 'SEMIANNUAL' | 'ANNUAL'

/** A proposed period that is not stored yet. */
export interface PeriodDraft extends NamedRange {
  period_number: number
  status: 'OPEN' | 'CLOSED'
}

const SPLITS: Readonly<Record<Frequency, { label: string; months: number; blocks?: readonly string[] }>> = {
  MONTHLY: { label: 'شهري', months: 1 },
  QUARTERLY: {
    label: 'ربع سنوي',
    months: 3,
    blocks: ['الربع الأول', 'الربع الثاني', 'الربع الثالث', 'الربع الرابع'],
  },
  SEMIANNUAL: { label: 'نصف سنوي', months: 6, blocks: ['النصف الأول', 'النصف الثاني'] },
  ANNUAL: { label: 'سنوي', months: 12 },
}

const MAX_PERIODS = 36

export function readFrequency(value: unknown, fallback: Frequency = 'MONTHLY'): Frequency {
  const frequency = textOf(value).toUpperCase()
  return Object.hasOwn(SPLITS, frequency) ? (frequency as Frequency) : fallback
}

export const frequencyLabel = (frequency: Frequency): string => SPLITS[frequency].label

/**
 * Splits a range into periods of whole calendar months. The first period starts and the last one ends with
 * the range. After `MAX_PERIODS` periods, the remaining days get none.
 */
export function calculateFiscalPeriods(
  start: string,
  end: string,
  frequency: unknown = 'MONTHLY',
): PeriodDraft[] {
  const kind = readFrequency(frequency)
  if (kind === 'ANNUAL')
    return [
      { period_number: 1, name: annualName(start, end), start_date: start, end_date: end, status: 'OPEN' },
    ]

  const periods: PeriodDraft[] = []
  for (let from = start; from <= end && periods.length < MAX_PERIODS; ) {
    const next = firstOfMonth(from, SPLITS[kind].months)
    const last = addDays(next, -1)
    const number = periods.length + 1
    periods.push({
      period_number: number,
      name: periodName(kind, number, from),
      start_date: from,
      end_date: last < end ? last : end,
      status: 'OPEN',
    })
    from = next
  }
  return periods
}

/**
 * Cuts proposed periods down to the days that the kept ones leave free. If one is split, its parts are
 * numbered.
 */
export function clipPeriods(drafts: readonly PeriodDraft[], kept: readonly DateRange[]): PeriodDraft[] {
  return drafts.flatMap((draft) => {
    const parts = freeParts(draft, kept)
    const name = (index: number) => (parts.length > 1 ? `${draft.name} - ${index + 1}` : draft.name)
    return parts.map((part, index) => ({ ...draft, ...part, name: name(index) }))
  })
}

const firstOfMonth = (date: string, monthsLater: number): string =>
  `${addMonths(date.slice(0, 7), monthsLater)}-01`

function annualName(start: string, end: string): string {
  const years = [...new Set([start.slice(0, 4), end.slice(0, 4)])]
  return `الفترة السنوية (${years.join(' - ')})`
}

/** The name of a quarter or half-year contains its full calendar months, even if the range cuts it short. */
function periodName(kind: Frequency, number: number, from: string): string {
  const { months, blocks } = SPLITS[kind]
  const year = from.slice(0, 4)
  const month = Number(from.slice(5, 7)) - 1
  if (!blocks) return `فترة ${number} (${MONTH_NAMES[month]} ${year})`
  return `${blocks[(number - 1) % blocks.length]} (${MONTH_NAMES[month]} - ${MONTH_NAMES[(month + months - 1) % 12]} ${year})`
}
