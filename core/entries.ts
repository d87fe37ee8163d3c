import { round } from './numbers.ts'

/** What a line of a journal entry moves: one of the two, as a rule. */
export interface LineAmounts {
  debit?: unknown
  credit?: unknown
}

export interface EntryTotals {
  debit: number
  credit: number
  /** Debit less credit. */
  difference: number
  /** Whether it can be posted: both sides are the same, and there is something on them. */
  isBalanced: boolean
}

/** An entry is kept in hundredths at least, also in a company that shows whole pounds. */
export const entryDecimals = (companyDecimals: number): number => Math.max(2, companyDecimals)

/** Sums in whole numbers of the smallest unit: a difference of one of them is a difference. */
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
