/** How accounts are searched and shown wherever one is chosen. */
import type { AccountWithBalance } from '../../../src/ledger/chart/tree.ts'
import { comparable, matchRank, type PickerOption } from '../../kit/index.ts'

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
    note: [english, balance_text].filter(Boolean).join(' · '),
    chosenText: `${code} — ${name_ar}${english && ` (${english})`} [${balance_text}]`,
  }
}

/** Accounts whose code begins like the search come first, then those whose name does. */
export function accountRank(account: AccountWithBalance, words: readonly string[]): number | null {
  const option = comparable(accountOption(account))
  if (matchRank(option, words) === null) return null
  const query = words.join(' ')
  if (option.code.startsWith(query)) return 0
  return option.name.startsWith(query) ? 1 : 2
}
