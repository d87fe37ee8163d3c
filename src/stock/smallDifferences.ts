import { round } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'

/*
 * Keeps differences between stock and inventory accounts that are too small for an entry, until they add up. They come
 * from rounding.
 */

/** The smallest difference to book, in the smallest unit of the currency. */
const MIN_UNITS_TO_BOOK = 5

/**
 * Waiting amounts keep more decimals than entries have, because a company may have used more for its amounts before. What
 * an entry cannot book goes on waiting.
 */
const WAITING_DECIMALS = 6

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
  const added = round(gap, WAITING_DECIMALS)
  if (!added && !isEmptied) return 0
  const waiting = waitingAmount(account)
  const total = waiting + added
  const amount = round(total, decimals)
  const isDue = isEmptied || isLargeEnoughToBook(amount, decimals)
  const left = round(isDue ? total - amount : total, WAITING_DECIMALS)
  if (left !== waiting) storeWaitingAmount(account, left)
  return isDue ? amount : 0
}

const waitingAmount = ({ accountId, yearId }: GoodsAccount): number =>
  db.get<{ amount: number }>(
    'SELECT amount FROM stock_fractions WHERE account_id = ? AND fiscal_year_id = ?',
    accountId,
    yearId ?? '',
  )?.amount ?? 0

/** Lets an amount wait for the next entry of an inventory account. */
export const addWaitingAmount = (account: GoodsAccount, amount: number): void => {
  storeWaitingAmount(account, round(waitingAmount(account) + amount, WAITING_DECIMALS))
}

export const isLargeEnoughToBook = (amount: number, decimals: number): boolean =>
  round(Math.abs(amount) * 10 ** decimals, 0) >= MIN_UNITS_TO_BOOK

const storeWaitingAmount = ({ companyId, accountId, yearId }: GoodsAccount, amount: number) =>
  db.run(
    `INSERT INTO stock_fractions (company_id, account_id, fiscal_year_id, amount) VALUES (?, ?, ?, ?)
     ON CONFLICT (account_id, fiscal_year_id) DO UPDATE SET amount = excluded.amount`,
    companyId,
    accountId,
    yearId ?? '',
    amount,
  )
