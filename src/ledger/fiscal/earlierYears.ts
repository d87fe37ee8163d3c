import { safeAdd } from '../../../core/numbers.ts'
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

/** Balances of customers and suppliers from a year's entries, only for the holders of the given accounts. */
export const bookedBalances = (year: FiscalYear, accountIds: readonly string[]): PartnerBalances =>
  partnerBalances(year.company_id, accountMovements(year.company_id, { year, accountIds }), accountIds)

/**
 * Balances of customers and suppliers from earlier years that this year's opening entries leave out. Parties
 * without such a balance are missing.
 */
export function balancesNotBroughtForward(year: FiscalYear, accountIds?: readonly string[]): PartnerBalances {
  const moved = movementsNotBroughtForward(year, accountIds)
  return partnerBalances(year.company_id, moved, [...moved.keys()])
}

/**
 * The balance of each customer's own account for advance payments, which reduces what the customer owes. In older files,
 * customers of the same name may share such an account. It then counts for none of them.
 */
export function customerAdvances(year: FiscalYear, customerIds?: readonly string[]): Map<string, number> {
  const { company_id } = year
  const { sql, params } = and(
    { sql: "company_id = ? AND advance_account_id <> ''", params: [company_id] },
    customerIds && inList('id', customerIds),
  )
  const owners = new Map(
    db
      .all<{ id: string; accountId: string }>(
        `SELECT id, advance_account_id AS accountId FROM customers customer
         WHERE ${sql} AND NOT EXISTS (SELECT 1 FROM customers
           WHERE advance_account_id = customer.advance_account_id AND id <> customer.id)`,
        ...params,
      )
      .map(({ id, accountId }) => [accountId, id]),
  )
  const accountIds = [...owners.keys()]
  const movements = [
    ...accountMovements(company_id, { year, accountIds }),
    ...movementsNotBroughtForward(year, accountIds),
  ]
  const balances = new Map<string, number>()
  for (const [accountId, { debit, credit }] of movements) {
    const id = owners.get(accountId) as string
    balances.set(id, safeAdd(balances.get(id), debit, -credit))
  }
  return balances
}
