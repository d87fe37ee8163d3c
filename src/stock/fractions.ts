import { round } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'

/** How many of the smallest unit of money are worth an entry. */
const WORTH_AN_ENTRY = 5

/** The inventory account of some goods, in their year if the company has any. */
interface GoodsAccount {
  companyId: string
  accountId: string
  yearId: string | undefined
}

/**
 * What is to be booked to an account. Fractions that come from rounding wait until there are more of them, or until the
 * last piece has left.
 */
export function dueOf(
  place: GoodsAccount,
  { gap, isEmptied, decimals }: { gap: number; isEmptied: boolean; decimals: number },
): number {
  const added = round(gap, decimals)
  if (!added && !isEmptied) return 0
  const waiting =
    db.get<{ amount: number }>(
      'SELECT amount FROM stock_fractions WHERE account_id = ? AND fiscal_year_id = ?',
      place.accountId,
      place.yearId ?? '',
    )?.amount ?? 0
  const amount = round(waiting + added, decimals)
  const isDue = isEmptied || isWorthAnEntry(amount, decimals)
  const left = isDue ? 0 : amount
  if (left !== waiting) letWait(place, left)
  return isDue ? amount : 0
}

export const isWorthAnEntry = (amount: number, decimals: number): boolean =>
  round(Math.abs(amount) * 10 ** decimals, 0) >= WORTH_AN_ENTRY

export const letWait = ({ companyId, accountId, yearId }: GoodsAccount, amount: number) =>
  db.run(
    `INSERT INTO stock_fractions (company_id, account_id, fiscal_year_id, amount) VALUES (?, ?, ?, ?)
     ON CONFLICT (account_id, fiscal_year_id) DO UPDATE SET amount = excluded.amount`,
    companyId,
    accountId,
    yearId ?? '',
    amount,
  )
