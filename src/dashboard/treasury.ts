import { db } from '../db/connections.ts'
import type { Account } from '../ledger/chart/accounts.ts'
import { getRoot121Account, paymentAccounts } from '../ledger/chart/paymentAccounts.ts'

/** Cash and bank accounts. An account is in one list only, so that no balance counts twice. */
export interface Treasury {
  cash: Account[]
  bank: Account[]
}

export function treasuryAccounts(companyId: string): Treasury {
  const accounts = getRoot121Account(companyId) ? paymentAccounts(companyId) : withoutGroup(companyId)
  // The name counts only if the category says neither.
  const isBank = ({ category, name_ar }: Account) =>
    category === 'BANK' || (category !== 'CASH' && name_ar.includes('بنك'))
  return { cash: accounts.filter((account) => !isBank(account)), bank: accounts.filter(isBank) }
}

/** The cash and bank accounts of a chart that lacks their group. */
const withoutGroup = (companyId: string): Account[] =>
  db.all(
    `SELECT * FROM accounts
     WHERE company_id = ? AND is_posting = 1 AND is_active = 1 AND category IN ('CASH', 'BANK')`,
    companyId,
  )
