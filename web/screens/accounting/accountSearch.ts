/** How account pickers search and show accounts. */
import type { AccountWithBalance } from '../../../src/ledger/chart/accountList.ts'
import { type Comparable, matchRank, type PickerOption, phraseOf, toComparable } from '../../kit/index.ts'

export function accountOption({
  id,
  code,
  name_ar,
  name_en,
  balance_text,
}: AccountWithBalance): PickerOption {
  const english = name_en && name_en !== name_ar ? name_en : ''
  return {
    id,
    code,
    name: name_ar,
    note: english,
    figures: balance_text,
    chosenText: `${code} — ${name_ar}${english && ` (${english})`}${balance_text && ` [${balance_text}]`}`,
  }
}

const comparables = new WeakMap<AccountWithBalance, Comparable>()

/** The texts by which an account is found. Its balance is shown, but not searched. */
function comparableOf(account: AccountWithBalance): Comparable {
  const { name_ar: name, name_en: note, code } = account
  const known = comparables.get(account) ?? toComparable({ name, note, code })
  comparables.set(account, known)
  return known
}

/** Accounts whose code begins with the query come first, then those whose name does. */
export function accountRank(account: AccountWithBalance, words: readonly string[]): number | null {
  const names = comparableOf(account)
  if (matchRank(names, words) === null) return null
  const query = phraseOf(words)
  if (names.codes[0]?.startsWith(query)) return 0
  return names.name.startsWith(query) ? 1 : 2
}
