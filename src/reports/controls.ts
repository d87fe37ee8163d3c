import { round } from '../../core/numbers.ts'
import type { Side } from '../../core/statements.ts'
import { readAccounts } from '../ledger/chart/tree.ts'
import { getEffectiveFiscalYear } from '../ledger/fiscal/context.ts'
import { accountMovements } from '../ledger/journal/days.ts'
import { compareControl, onSide } from './amounts.ts'
import { sumByCode } from './journal.ts'

/** Entries have no more than four decimals. What sums are off by beyond these would lift a half on one side only. */
const exactly = (amount: number): number => round(amount, 4)

/**
 * Sets control accounts against the books beside them, which are kept over all years. Each year has brought in again what the
 * one before has left, so what the ledger says of other years is left out on both sides: the difference stays the same.
 */
export function controlAccounts(companyId: string, decimals: number) {
  const accounts = readAccounts(companyId)
  const ever = accountMovements(companyId)
  const ofYear = accountMovements(companyId, { year: getEffectiveFiscalYear(companyId) })
  const balance = (prefix: string, side: Side, movements = ofYear) =>
    onSide(
      side,
      sumByCode(accounts, movements, (code) => code.startsWith(prefix)),
    )
  return {
    /** What the ledger says in the year that the company looks at. */
    balance: (prefix: string, side: Side) => balance(prefix, side),
    compare(prefix: string, side: Side, kept: number) {
      const inYear = balance(prefix, side)
      const glControlBalance = round(exactly(inYear), decimals)
      const total = round(exactly(kept - (balance(prefix, side, ever) - inYear)), decimals)
      return { ...compareControl(glControlBalance, total, decimals), glControlBalance, total }
    },
  }
}
