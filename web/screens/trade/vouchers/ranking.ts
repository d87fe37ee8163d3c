/** In which order accounts fit what somebody types to find the other side of a voucher. */
import type { Account } from '../../../../src/ledger/chart/accounts.ts'

type Named = Pick<Account, 'code' | 'name_ar'> & Partial<Pick<Account, 'name_en'>>

/** Without marks, and with one form for the letters that people write differently. */
export const normalizeSearchArabic = (text: string | null | undefined): string =>
  (text ?? '')
    .replace(/[\u064B-\u065F\u0670]/g, '')
    .replace(/[إأآ]/g, 'ا')
    .replaceAll('ة', 'ه')
    .replaceAll('ى', 'ي')
    .trim()

const withoutArticle = (text: string): string => text.replace(/^ال/, '')

/** How well an account fits; 0 when it does not. The whole name counts before its beginning, that before a word of it. */
export function accountScore({ code, name_ar, name_en }: Named, typed: string): number {
  const query = normalizeSearchArabic(typed.toLowerCase())
  const bare = withoutArticle(query)
  const name = normalizeSearchArabic(name_ar?.toLowerCase())
  const english = name_en?.toLowerCase() ?? ''
  const begins = (text: string) =>
    text.startsWith(query) || (bare !== '' && text.startsWith(bare)) || withoutArticle(text).startsWith(query)

  if ([code.toLowerCase(), name, english].includes(query)) return 1000
  if (code.toLowerCase().startsWith(query)) return 850 + 20 - Math.min(20, code.length)
  if (begins(name)) return 800 + 30 - Math.min(30, name.length)
  const word = name.split(/\s+/).findIndex(begins)
  if (word >= 0) return Math.max(0, 700 - 15 * word)
  const position = name.indexOf(query)
  if (position >= 0) return 400 - Math.min(100, position)
  if (code.toLowerCase().includes(query)) return 350
  return english.includes(query) ? 300 : 0
}
