/** How pickers show accounts. */
import type { AccountWithBalance } from '../../../src/ledger/chart/accountList.ts'
import type { PickerOption } from '../../kit/index.ts'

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
