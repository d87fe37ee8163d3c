import type { CurrencyUnits } from './currency.ts'
import { groupDigits, readNumber } from './numbers.ts'
import { textOf } from './text.ts'

const TO_TWELVE = '|واحد|اثنان|ثلاثة|أربعة|خمسة|ستة|سبعة|ثمانية|تسعة|عشرة|أحد عشر|اثنا عشر'.split('|')
const ONES = [...TO_TWELVE, ...TO_TWELVE.slice(3, 10).map((one) => `${one} عشر`)]
const TENS = '||عشرون|ثلاثون|أربعون|خمسون|ستون|سبعون|ثمانون|تسعون'.split('|')
const HUNDREDS = '|مائة|مئتان|ثلاثمائة|أربعمائة|خمسمائة|ستمائة|سبعمائة|ثمانمائة|تسعمائة'.split('|')
/** The Arabic nouns for one, for two, and for three to ten trillions, billions, millions and thousands. */
const SCALES = [
  ['تريليون', 'تريليونان', 'تريليونات'],
  ['مليار', 'ملياران', 'مليارات'],
  ['مليون', 'مليونان', 'ملايين'],
  ['ألف', 'ألفان', 'آلاف'],
] as const

/**
 * An amount as written out on cheques and vouchers, without its sign. It is rounded like the figures beside
 * it, so that both agree. The text is empty if the value is no number, or 10^15 or more.
 */
export function amountInWords(
  amount: unknown,
  { majorSg, minorSg, factor }: Pick<CurrencyUnits, 'majorSg' | 'minorSg' | 'factor'>,
): string {
  const value = textOf(amount) ? Math.abs(readNumber(amount)) : Number.NaN
  if (!(value < 1e15)) return ''

  const [major = '', minor] = groupDigits(value, Math.log10(factor)).split('.')
  const parts = [
    { count: wholeInWords(major), unit: majorSg },
    { count: groupInWords(Number(minor)), unit: minorSg },
  ].filter(({ count }) => count)
  if (parts.length === 0) return `صفر ${majorSg} فقط لا غير`
  return `فقط ${joined(parts.map(({ count, unit }) => `${count} ${unit}`))} لا غير`
}

/** Takes a whole number with its thousands grouped, such as 1,250. */
function wholeInWords(grouped: string): string {
  const groups = grouped.split(',').map(Number)
  const scales = SCALES.slice(SCALES.length + 1 - groups.length)
  return joined(groups.map((count, i) => groupWithScale(count, scales[i])))
}

function groupWithScale(count: number, scale: (typeof SCALES)[number] | undefined): string {
  if (!scale || count === 0) return groupInWords(count)
  const [one, two, few] = scale
  if (count <= 2) return count === 1 ? one : two
  return `${groupInWords(count)} ${count <= 10 ? few : one}`
}

/** Takes 0 to 999. In Arabic the ones stand before the tens. */
function groupInWords(count: number): string {
  const rest = count % 100
  const below100 = rest < 20 ? [ONES[rest]] : [ONES[rest % 10], TENS[Math.floor(rest / 10)]]
  return joined([HUNDREDS[Math.floor(count / 100)], ...below100])
}

const joined = (words: readonly (string | undefined)[]): string => words.filter(Boolean).join(' و')
