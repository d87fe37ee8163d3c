/** The accounts that a voucher can be posted against, as its search offers them. */
import type { AccountWithBalance } from '../../../../src/ledger/chart/accountList.ts'
import type { Account } from '../../../../src/ledger/chart/accounts.ts'
import type { Party as StoredParty } from '../../../../src/parties/kinds.ts'
import { moneyText } from '../../../engines/index.ts'
import { loadRows, type PickerOption, plainBidi } from '../../../kit/index.ts'
import { missingRight } from '../../../shell/listRights.ts'
import { hasPermission } from '../../../shell/session.ts'
import { SIDES, type Side } from '../sides.ts'
import type { VoucherType } from './kinds.ts'

export type Party = Pick<
  StoredParty,
  'id' | 'code' | 'name' | 'account_id' | 'account_code' | 'advance_account_id'
> &
  Partial<Pick<StoredParty, 'phone' | 'balance' | 'owed'>>

export type CounterAccount = Pick<Account, 'id' | 'code' | 'name_ar'> &
  Partial<Pick<AccountWithBalance, 'name_en' | 'type' | 'category' | 'balance' | 'keeps_goods'>>

const TYPES: Readonly<Record<string, string>> = {
  EXPENSE: 'مصروفات',
  REVENUE: 'إيرادات',
  ASSET: 'أصول',
  LIABILITY: 'خصوم والتزامات',
  EQUITY: 'حقوق ملكية',
}

const isPosting = ({ is_posting, is_parent, code }: Account): boolean =>
  Boolean(is_posting) || (!is_parent && code.length >= 3)

/** Customers and suppliers can be chosen in place of their own accounts. */
export type Counterpart = CounterAccount | Party

/**
 * The accounts that the user may choose, as the server checks them. Users without the right to see the chart of
 * accounts, such as sellers and buyers, choose among their parties.
 */
export async function loadCounterparts(
  type: VoucherType,
  parties: readonly Party[],
): Promise<readonly Counterpart[]> {
  if (missingRight('tenant/accounts')) return parties.filter(({ account_id }) => account_id)
  const ofParties = new Set(parties.flatMap((party) => [party.account_id, party.advance_account_id]))
  const accounts = (await loadRows<Account>('accounts')).filter(
    (account) => isPosting(account) && (account.is_active || ofParties.has(account.id)),
  )
  if (hasPermission('accounting.journal.create')) return accounts
  return accounts.filter(
    ({ id, type: kind }) => ofParties.has(id) || (type === 'CUSTOMER_RECEIPT' && kind === 'REVENUE'),
  )
}

export function accountOf(counterpart: Counterpart): CounterAccount {
  if ('name_ar' in counterpart) return counterpart
  const { account_id: id, account_code, code, name, balance } = counterpart
  return { id, code: account_code || code, name_ar: name, balance }
}

export const loadParties = (side: Side): Promise<Party[]> => loadRows<Party>(SIDES[side].paths.parties)

/**
 * The party's code and telephone number tell customers with the same name apart. Only the number finds them, because the
 * code can equal that of another account.
 */
export function counterpartOption(counterpart: Counterpart, party?: Party): PickerOption {
  const { id, code, name_ar, type, category, balance, keeps_goods } = accountOf(counterpart)
  // The account of a warehouse has its name, for example that of a building site.
  const kind = keeps_goods ? 'بضاعة المخزن فقط' : type && (TYPES[type] ?? type)
  const inLine = (...facts: (string | false | null | undefined)[]) => facts.filter(Boolean).join(' | ')
  return {
    id,
    code,
    name: name_ar,
    numbers: [party?.phone],
    note: inLine(
      kind && `${kind}${category ? ` (${category})` : ''}`,
      party?.code,
      party?.phone && `هاتف: ${party.phone}`,
    ),
    figures: balance === undefined ? '' : `الرصيد: ${moneyText(balance)}`,
    chosenText: `${code} - ${name_ar}`,
    about: inLine(
      kind,
      keeps_goods && 'مصروفات الموقع تُسجل على حساب مصروفات',
      balance !== undefined && plainBidi(`الرصيد الحالي: ${moneyText(balance)}`),
    ),
  }
}

/** The party that owns the account. Names and codes are compared only for parties without a linked account. */
export function partyOfAccount(
  parties: readonly Party[],
  account: Pick<CounterAccount, 'id' | 'code' | 'name_ar'>,
): Party | undefined {
  return (
    parties.find(({ account_id }) => account_id === account.id) ??
    parties.find(
      ({ account_id, name, code }) => !account_id && (name === account.name_ar || code === account.code),
    )
  )
}
