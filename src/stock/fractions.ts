import { round } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'

/** How many of the smallest unit of money are worth an entry. */
const WORTH_AN_ENTRY = 5

/**
 * What is to be booked to an account. Fractions that come from rounding wait until there are more of them, or until the
 * last piece has left.
 */
export function dueOf(
  companyId: string,
  accountId: string,
  { gap, isEmptied, decimals }: { gap: number; isEmptied: boolean; decimals: number },
): number {
  const added = round(gap, decimals)
  if (!added && !isEmptied) return 0
  const waiting =
    db.get<{ amount: number }>('SELECT amount FROM stock_fractions WHERE account_id = ?', accountId)
      ?.amount ?? 0
  const amount = round(waiting + added, decimals)
  const isDue = isEmptied || isWorthAnEntry(amount, decimals)
  const left = isDue ? 0 : amount
  if (left !== waiting) letWait(companyId, accountId, left)
  return isDue ? amount : 0
}

export const isWorthAnEntry = (amount: number, decimals: number): boolean =>
  round(Math.abs(amount) * 10 ** decimals, 0) >= WORTH_AN_ENTRY

export const letWait = (companyId: string, accountId: string, amount: number) =>
  db.run(
    `INSERT INTO stock_fractions (company_id, account_id, amount) VALUES (?, ?, ?)
     ON CONFLICT (account_id) DO UPDATE SET amount = excluded.amount`,
    companyId,
    accountId,
    amount,
  )
