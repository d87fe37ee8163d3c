import { numberOrZero } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { db } from '../db/connections.ts'
import { and, containing, type SqlClause } from '../db/sql.ts'
import { ensureLinkedAccount } from '../ledger/chart/linked.ts'
import { getEffectiveFiscalYear } from '../ledger/fiscal/context.ts'
import { debtsOf } from '../ledger/fiscal/earlierYears.ts'
import { computePartnerBalancesForFy } from '../ledger/fiscal/maps.ts'
import type { Party, PartyKind } from './kinds.ts'

/** All customers or suppliers, the latest first, optionally only those that contain a text. */
export function getParties(companyId: string, kind: PartyKind, search?: string): Party[] {
  const columns = ['party.name', 'party.code', 'party.phone', `party.${kind.group}`]
  const codes = kind.accounts.map((account) => `${account}.code`)
  const found = findParties(companyId, kind, containing([...columns, ...codes], textOf(search)))
  return withBalances(companyId, kind, found)
}

export function getParty(companyId: string, kind: PartyKind, id: string): Party | undefined {
  const found = findParties(companyId, kind, { sql: 'party.id = ?', params: [id] })
  return withBalances(companyId, kind, found, found[0]?.account_id)[0]
}

/** The `balance` of a single party, without computing its other figures. */
export function balanceOf(companyId: string, kind: PartyKind, id: string): number | undefined {
  const [party] = findParties(companyId, kind, { sql: 'party.id = ?', params: [id] })
  const year = party && getEffectiveFiscalYear(companyId)
  return year
    ? computePartnerBalancesForFy(companyId, year, party.account_id)[kind.yearBalances].get(id)
    : party?.balance
}

/** Also creates the ledger accounts of parties that have none yet. */
function findParties(companyId: string, kind: PartyKind, condition?: SqlClause): Party[] {
  const found = readParties(companyId, kind, condition)
  const unlinked = found.filter(({ account_id }) => !account_id)
  if (unlinked.length === 0) return found
  for (const { id } of unlinked) ensureLinkedAccount(companyId, kind.holder, id)
  return readParties(companyId, kind, condition)
}

function readParties(companyId: string, kind: PartyKind, condition?: SqlClause): Party[] {
  const { table, accounts } = kind
  const columns = accounts.map((name) => `${name}.code AS ${name}_code, ${name}.name_ar AS ${name}_name`)
  const joins = accounts.map((name) => `LEFT JOIN accounts ${name} ON ${name}.id = party.${name}_id`)
  const { sql, params } = and({ sql: 'party.company_id = ?', params: [companyId] }, condition)
  return db.all<Party>(
    `SELECT party.*, ${columns.join(', ')} FROM ${table} party ${joins.join(' ')}
     WHERE ${sql} ORDER BY party.created_at DESC, party.rowid DESC`,
    ...params,
  )
}

function withBalances(
  companyId: string,
  { yearBalances, holder }: PartyKind,
  parties: Party[],
  accountId?: string,
): Party[] {
  const year = getEffectiveFiscalYear(companyId)
  const ofYear = year && computePartnerBalancesForFy(companyId, year, accountId)[yearBalances]
  const debts = year && debtsOf(year, holder, accountId ? parties.map(({ id }) => id) : undefined)
  return parties.map((party) => {
    const balance = ofYear ? (ofYear.get(party.id) ?? 0) : party.balance
    return {
      ...party,
      raw_balance: numberOrZero(party.balance),
      balance,
      owed: debts ? (debts.get(party.id) ?? 0) : balance,
    }
  })
}
