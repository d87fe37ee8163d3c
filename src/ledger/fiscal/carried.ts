import { accountMovements } from '../journal/days.ts'
import { hasOpeningEntry } from '../journal/queries.ts'
import type { Movement } from '../journal/scope.ts'
import { type FiscalYear, fiscalYears, yearBefore } from './context.ts'
import { type PartnerBalances, partnerBalances } from './maps.ts'

/**
 * The years whose books say together what there is in one, the earliest first: itself alone, once somebody has brought in
 * what those before have left.
 */
export function carriedYears(year: FiscalYear, years = fiscalYears(year.company_id)): FiscalYear[] {
  const before = yearBefore(year, years)
  return before && !hasOpeningEntry(year.company_id, year) ? [...carriedYears(before, years), year] : [year]
}

/**
 * The movements of earlier years on those of the given accounts that no opening entry has brought into this year. An opening
 * entry may hold some accounts and lack others.
 */
export function unopenedMovements(year: FiscalYear, accountIds: readonly string[]): Movement[] {
  const { company_id } = year
  const before = yearBefore(year)
  if (!before || accountIds.length === 0) return []
  const opened = accountMovements(company_id, { year, accountIds, types: { only: ['OPENING'] } })
  const unopened = accountIds.filter((id) => {
    const { debit, credit } = opened.get(id) ?? { debit: 0, credit: 0 }
    // The two are equal if the opening entry has been reversed.
    return debit === credit
  })
  const moved = accountMovements(company_id, { year: before, accountIds: unopened })
  return [...moved.values(), ...unopenedMovements(before, unopened)]
}

/** What customers owe and suppliers are owed by the entries of a year, or what whoever has one of some accounts does. */
export function bookedBalances(year: FiscalYear, accountIds?: readonly string[]): PartnerBalances {
  return partnerBalances(year.company_id, accountMovements(year.company_id, { year, accountIds }), accountIds)
}
