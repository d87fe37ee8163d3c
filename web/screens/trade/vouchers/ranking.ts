/** Ranks accounts by how well they match the text typed into the search of a voucher. */
import { normalizeArabic } from '../../../../core/text.ts'
import type { Account } from '../../../../src/ledger/chart/accounts.ts'

type Named = Pick<Account, 'code' | 'name_ar'> & Partial<Pick<Account, 'name_en'>>

const withoutArticle = (text: string): string => text.replace(/^ال/, '')

/**
 * Higher is better, 0 is no match. A match of the whole code or name ranks before one of its beginning, then one of a
 * word.
 */
export function accountScore({ code, name_ar, name_en }: Named, typed: string): number {
  const query = normalizeArabic(typed)
  const bare = withoutArticle(query)
  const name = normalizeArabic(name_ar)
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
