import { round } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'

/*
 * Keeps differences between stock and inventory accounts that are too small for an entry, until they add up. They come
 * from rounding.
 */

/** The smallest difference to book, in the smallest unit of the currency. */
const MIN_UNITS_TO_BOOK = 5

/** An inventory account in one fiscal year. */
interface GoodsAccount {
  companyId: string
  accountId: string
  /** Undefined if the company has no fiscal year. */
  yearId: string | undefined
}

/**
 * Adds a difference to what is waiting for an inventory account, and returns the amount to book now. Differences from
 * rounding wait until they add up to `MIN_UNITS_TO_BOOK`, or until a product has run out.
 */
export function takeAmountToBook(
  account: GoodsAccount,
  { gap, isEmptied, decimals }: { gap: number; isEmptied: boolean; decimals: number },
): number {
  const added = round(gap, decimals)
  if (!added && !isEmptied) return 0
  const waiting = waitingAmount(account)
  const amount = round(waiting + added, decimals)
  const isDue = isEmptied || isLargeEnoughToBook(amount, decimals)
  const left = isDue ? 0 : amount
  if (left !== waiting) storeWaitingAmount(account, left)
  return isDue ? amount : 0
}

export const waitingAmount = ({ accountId, yearId }: GoodsAccount): number =>
  db.get<{ amount: number }>(
    'SELECT amount FROM stock_fractions WHERE account_id = ? AND fiscal_year_id = ?',
    accountId,
    yearId ?? '',
  )?.amount ?? 0

export const isLargeEnoughToBook = (amount: number, decimals: number): boolean =>
  round(Math.abs(amount) * 10 ** decimals, 0) >= MIN_UNITS_TO_BOOK

export const storeWaitingAmount = ({ companyId, accountId, yearId }: GoodsAccount, amount: number) =>
  db.run(
    `INSERT INTO stock_fractions (company_id, account_id, fiscal_year_id, amount) VALUES (?, ?, ?, ?)
     ON CONFLICT (account_id, fiscal_year_id) DO UPDATE SET amount = excluded.amount`,
    companyId,
    accountId,
    yearId ?? '',
    amount,
  )
