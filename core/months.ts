/*
 * Months as texts `YYYY-MM`, the beginning of every date in them. As texts they stand in the order of time, and no
 * zone ever moves them.
 */

export const MONTH_NAMES = [
  'يناير',
  'فبراير',
  'مارس',
  'إبريل',
  'مايو',
  'يونيو',
  'يوليو',
  'أغسطس',
  'سبتمبر',
  'أكتوبر',
  'نوفمبر',
  'ديسمبر',
]

/** The month that is so many months later; earlier, for a negative number. */
export function addMonths(month: string, months: number): string {
  const count = Number(month.slice(0, 4)) * 12 + Number(month.slice(5, 7)) - 1 + months
  return `${String(Math.floor(count / 12)).padStart(4, '0')}-${String((count % 12) + 1).padStart(2, '0')}`
}

/** So many months in a row, the last of which is named. */
export function monthKeys(endKey: string, count: number): string[] {
  return Array.from({ length: count }, (_, i) => addMonths(endKey, i - count + 1))
}

/** All months from one to another, both included, or the first ones where there are too many. */
export function monthsBetween(startKey: string, endKey: string, max: number): string[] {
  const months: string[] = []
  for (let month = startKey; month <= endKey && months.length < max; month = addMonths(month, 1))
    months.push(month)
  return months
}
