/** How pickers offer a customer or supplier: found by name, code, telephone or tax number. */
import type { Party as StoredParty } from '../../../src/parties/kinds.ts'
import { moneyText } from '../../engines/index.ts'
import { type PickerOption, plainBidi } from '../../kit/index.ts'

/** Users who may only choose a party get no balances. */
export type Party = Pick<StoredParty, 'id' | 'code' | 'name' | 'phone' | 'tax_number'> &
  Partial<Pick<StoredParty, 'balance' | 'owed'>>

export function partyOption({ id, name, code, phone, tax_number, balance }: Party): PickerOption {
  const note = phone && `هاتف: ${phone}`
  const figures = balance === undefined ? '' : plainBidi(`رصيد: ${moneyText(balance)}`)
  const about = [code, note, figures].filter(Boolean).join(' | ')
  return { id, name, code, numbers: [phone, tax_number], note, figures, about }
}
