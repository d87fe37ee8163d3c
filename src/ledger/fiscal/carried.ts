import { accountMovements } from '../journal/days.ts'
import { hasOpeningEntry } from '../journal/queries.ts'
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

/** What customers owe and suppliers are owed by the entries of a year, or what whoever has one of some accounts does. */
export function bookedBalances(year: FiscalYear, accountIds?: readonly string[]): PartnerBalances {
  return partnerBalances(year.company_id, accountMovements(year.company_id, { year, accountIds }), accountIds)
}
