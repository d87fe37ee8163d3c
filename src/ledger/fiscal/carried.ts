import { accountMovements } from '../journal/days.ts'
import { hasOpeningEntry } from '../journal/queries.ts'
import type { Movement } from '../journal/scope.ts'
import { type FiscalYear, fiscalYears, yearBefore } from './context.ts'
import { type PartnerBalances, partnerBalances } from './maps.ts'

/**
 * The years whose movements together give the balances of a year, earliest first: only the year itself once
 * it has an opening entry, otherwise also the years before it.
 */
export function yearsInBalance(year: FiscalYear, years = fiscalYears(year.company_id)): FiscalYear[] {
  const before = yearBefore(year, years)
  return before && !hasOpeningEntry(year.company_id, year) ? [...yearsInBalance(before, years), year] : [year]
}

/**
 * Movements of earlier years on accounts that this year's opening entries leave out. An opening entry may
 * contain only some of the accounts.
 */
export function movementsNotBroughtForward(year: FiscalYear, accountIds: readonly string[]): Movement[] {
  const { company_id } = year
  const before = yearBefore(year)
  if (!before || accountIds.length === 0) return []
  const opened = accountMovements(company_id, { year, accountIds, types: { only: ['OPENING'] } })
  const unopened = accountIds.filter((id) => {
    const { debit, credit } = opened.get(id) ?? { debit: 0, credit: 0 }
    // Equal sums mean that the opening entry was reversed.
    return debit === credit
  })
  const moved = accountMovements(company_id, { year: before, accountIds: unopened })
  return [...moved.values(), ...movementsNotBroughtForward(before, unopened)]
}

/**
 * Balances of customers and suppliers from a year's entries, optionally only for the holders of the given
 * accounts.
 */
export function bookedBalances(year: FiscalYear, accountIds?: readonly string[]): PartnerBalances {
  return partnerBalances(year.company_id, accountMovements(year.company_id, { year, accountIds }), accountIds)
}
