import { round } from './numbers.ts'

/** As a rule, only one of the two is set. */
export interface LineAmounts {
  debit?: unknown
  credit?: unknown
}

export interface EntryTotals {
  debit: number
  credit: number
  /** Debit minus credit. */
  difference: number
  /** Whether the entry can be posted: both sides are equal and above 0. */
  isBalanced: boolean
}

/** Journal entries keep at least two decimals, even if the company shows whole units only. */
export const entryDecimals = (companyDecimals: number): number => Math.max(2, companyDecimals)

/** Adds up whole minor units, because rounding errors of fractions would make equal sides differ. */
export function entryTotals(lines: readonly LineAmounts[], companyDecimals: number): EntryTotals {
  const decimals = entryDecimals(companyDecimals)
  const unitsInOne = 10 ** decimals
  const units = (amount: unknown) => Math.round(round(amount, decimals) * unitsInOne)
  const debit = lines.reduce((sum, line) => sum + units(line.debit), 0)
  const credit = lines.reduce((sum, line) => sum + units(line.credit), 0)
  return {
    debit: debit / unitsInOne,
    credit: credit / unitsInOne,
    difference: (debit - credit) / unitsInOne,
    isBalanced: debit === credit && debit > 0,
  }
}
