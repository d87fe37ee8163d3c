import type { CurrencyUnits } from './currency.ts'
import { groupDigits, readNumber } from './numbers.ts'
import { textOf } from './text.ts'

const TO_TWELVE = '|واحد|اثنان|ثلاثة|أربعة|خمسة|ستة|سبعة|ثمانية|تسعة|عشرة|أحد عشر|اثنا عشر'.split('|')
const ONES = [...TO_TWELVE, ...TO_TWELVE.slice(3, 10).map((one) => `${one} عشر`)]
const TENS = '||عشرون|ثلاثون|أربعون|خمسون|ستون|سبعون|ثمانون|تسعون'.split('|')
const HUNDREDS = '|مائة|مئتان|ثلاثمائة|أربعمائة|خمسمائة|ستمائة|سبعمائة|ثمانمائة|تسعمائة'.split('|')
/** One, two, and three to ten of each thousandfold, from the largest down. */
const SCALES = [
  ['تريليون', 'تريليونان', 'تريليونات'],
  ['مليار', 'ملياران', 'مليارات'],
  ['مليون', 'مليونان', 'ملايين'],
  ['ألف', 'ألفان', 'آلاف'],
] as const

/**
 * An amount as it is written on cheques and vouchers, without its sign. It is rounded as the figures beside it are, so
 * that the two never differ. What is no amount, or more than anybody writes out, gives an empty text.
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

/** A whole number, given with its thousands grouped: 1,250. */
function wholeInWords(grouped: string): string {
  const groups = grouped.split(',').map(Number)
  const scales = SCALES.slice(SCALES.length + 1 - groups.length)
  return joined(groups.map((count, i) => scaled(count, scales[i])))
}

function scaled(count: number, scale: (typeof SCALES)[number] | undefined): string {
  if (!scale || count === 0) return groupInWords(count)
  const [one, two, few] = scale
  if (count <= 2) return count === 1 ? one : two
  return `${groupInWords(count)} ${count <= 10 ? few : one}`
}

/** Up to 999. The ones stand before the tens: one and twenty. */
function groupInWords(count: number): string {
  const rest = count % 100
  const below100 = rest < 20 ? [ONES[rest]] : [ONES[rest % 10], TENS[Math.floor(rest / 10)]]
  return joined([HUNDREDS[Math.floor(count / 100)], ...below100])
}

const joined = (words: readonly (string | undefined)[]): string => words.filter(Boolean).join(' و')
