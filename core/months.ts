/*
 * Months are texts `YYYY-MM`, the first seven characters of a date. They sort in chronological order and have
 * no time zone.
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

/** `months` may be negative. */
export function addMonths(month: string, months: number): string {
  const count = Number(month.slice(0, 4)) * 12 + Number(month.slice(5, 7)) - 1 + months
  return `${String(Math.floor(count / 12)).padStart(4, '0')}-${String((count % 12) + 1).padStart(2, '0')}`
}

/** So many consecutive months, ending with `endKey`. */
export function monthKeys(endKey: string, count: number): string[] {
  return Array.from({ length: count }, (_, i) => addMonths(endKey, i - count + 1))
}

/** The months from `startKey` to `endKey`, both included, but only the first `max` of them. */
export function monthsBetween(startKey: string, endKey: string, max: number): string[] {
  const months: string[] = []
  for (let month = startKey; month <= endKey && months.length < max; month = addMonths(month, 1))
    months.push(month)
  return months
}
