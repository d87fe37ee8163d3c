import { db } from '../db/connections.ts'
import { type Account, knownCode } from '../ledger/chart/accounts.ts'
import { getRoot121Account, paymentAccounts } from '../ledger/chart/paymentAccounts.ts'

/** Cash and bank accounts. An account is in one list only, so that no balance counts twice. */
export interface Treasury {
  cash: Account[]
  bank: Account[]
}

export function treasuryAccounts(companyId: string): Treasury {
  if (!getRoot121Account(companyId)) return treasuryByCode(companyId)
  const accounts = paymentAccounts(companyId)
  return { cash: accounts.filter((account) => !isBank(account)), bank: accounts.filter(isBank) }
}

const isBank = (account: Account): boolean =>
  account.category === 'BANK' || /^(1020|12100[456])$/.test(knownCode(account)) || /بنك/.test(account.name_ar)

/** For charts without the group 121: recognises cash and bank accounts by current and older codes. */
function treasuryByCode(companyId: string): Treasury {
  const accounts = db
    .all<Account>(
      'SELECT * FROM accounts WHERE company_id = ? AND is_posting = 1 AND is_active = 1',
      companyId,
    )
    .map((account) => ({ ...account, code: knownCode(account) }))
  const isBankCode = ({ category, code }: Account) =>
    category === 'BANK' ||
    /^102|^12100[456]$/.test(code) ||
    (/^121(?!(00[0-3])?$)/.test(code) && category && category !== 'CASH')
  const isCashCode = ({ category, code }: Account) => category === 'CASH' || /^101|^12100[0-3]$/.test(code)
  return {
    cash: accounts.filter((account) => isCashCode(account) && !isBankCode(account)),
    bank: accounts.filter(isBankCode),
  }
}
