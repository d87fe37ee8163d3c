import { round } from '../../core/numbers.ts'
import type { Side } from '../../core/statements.ts'
import { readAccounts } from '../ledger/chart/accountList.ts'
import { getEffectiveFiscalYear } from '../ledger/fiscal/context.ts'
import { accountMovements } from '../ledger/journal/days.ts'
import { compareControl, onSide } from './amounts.ts'
import { sumByCode } from './movements.ts'

/**
 * Removes floating-point errors beyond the four decimals of entries. Otherwise they could round a half up on
 * one side only.
 */
const roundToEntryPrecision = (amount: number): number => round(amount, 4)

/**
 * Compares control accounts with balances that are kept over all years. Opening entries repeat the balances
 * of earlier years in the ledger, so both sides are compared without the movements of other years.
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
    /** The ledger balance in the effective year. */
    balance: (prefix: string, side: Side) => balance(prefix, side),
    compare(prefix: string, side: Side, kept: number) {
      const inYear = balance(prefix, side)
      const glControlBalance = round(roundToEntryPrecision(inYear), decimals)
      const total = round(roundToEntryPrecision(kept - (balance(prefix, side, ever) - inYear)), decimals)
      return { ...compareControl(glControlBalance, total, decimals), glControlBalance, total }
    },
  }
}
