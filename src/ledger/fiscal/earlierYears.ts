import { round } from '../../../core/numbers.ts'
import { companyDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { and, inList } from '../../db/sql.ts'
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
 * Movements of earlier years on accounts that this year's opening entries leave out, by account id. An
 * opening entry may contain only some of the accounts. All accounts if none are given.
 */
export function movementsNotBroughtForward(
  year: FiscalYear,
  accountIds?: readonly string[],
): Map<string, Movement> {
  const { company_id } = year
  const before = yearBefore(year)
  if (!before) return new Map()
  const moved = accountMovements(company_id, { year: before, accountIds })
  for (const [id, earlier] of movementsNotBroughtForward(before, accountIds)) {
    const { debit, credit } = moved.get(id) ?? NONE
    moved.set(id, { debit: debit + earlier.debit, credit: credit + earlier.credit })
  }
  const unsettled = [...moved].filter(([, { debit, credit }]) => debit !== credit)
  if (unsettled.length === 0) return new Map()
  const opened = accountMovements(company_id, {
    year,
    accountIds: unsettled.map(([id]) => id),
    types: { only: ['OPENING'] },
  })
  const isLeftOut = ([id]: [string, Movement]) => {
    const { debit, credit } = opened.get(id) ?? NONE
    // Equal sums mean that the opening entry was reversed.
    return debit === credit
  }
  return new Map(unsettled.filter(isLeftOut))
}

const NONE: Movement = { debit: 0, credit: 0 }
const netDebit = ({ debit, credit } = NONE): number => debit - credit

/**
 * Balances of customers and suppliers from earlier years that this year's opening entries leave out. Parties
 * without such a balance are missing.
 */
export function balancesNotBroughtForward(year: FiscalYear): PartnerBalances {
  const moved = movementsNotBroughtForward(year)
  return partnerBalances(year.company_id, moved, [...moved.keys()])
}

const PARTY_ACCOUNTS = {
  supplier: 'SELECT id, company_id, account_id FROM suppliers',
  // In older files, customers of the same name may share an account for advance payments. It then counts for none of them.
  customer: `SELECT id, company_id, account_id FROM customers
    UNION ALL SELECT id, company_id, advance_account_id FROM customers customer
    WHERE NOT EXISTS (SELECT 1 FROM customers
      WHERE advance_account_id = customer.advance_account_id AND id <> customer.id)`,
}

/**
 * What each customer has to pay, less advance payments, or what the company has to pay each supplier. This includes balances
 * of earlier years that this year's opening entries leave out.
 */
export function debtsOf(
  year: FiscalYear,
  party: 'customer' | 'supplier',
  ids?: readonly string[],
): Map<string, number> {
  const { company_id } = year
  const { sql, params } = and(
    { sql: "company_id = ? AND account_id <> ''", params: [company_id] },
    ids && inList('id', ids),
  )
  const accounts = db.all<{ id: string; account_id: string }>(
    `SELECT id, account_id FROM (${PARTY_ACCOUNTS[party]}) WHERE ${sql}`,
    ...params,
  )
  const accountIds = ids && accounts.map(({ account_id }) => account_id)
  const ofYear = accountMovements(company_id, { year, accountIds })
  const left = movementsNotBroughtForward(year, accountIds)
  const decimals = companyDecimals(company_id)
  const sign = party === 'customer' ? 1 : -1
  const debts = new Map<string, number>()
  for (const { id, account_id } of accounts) {
    const moved = netDebit(ofYear.get(account_id)) + netDebit(left.get(account_id))
    debts.set(id, round((debts.get(id) ?? 0) + sign * moved, decimals))
  }
  return debts
}
