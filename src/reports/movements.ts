import { db } from '../db/connections.ts'
import { and, equal, inList, not, type SqlClause } from '../db/sql.ts'
import { type Account, type AccountType, knownCode } from '../ledger/chart/accounts.ts'
import { AccountTree } from '../ledger/chart/accountTree.ts'
import { accountMovements, type EntryTypes } from '../ledger/journal/days.ts'
import {
  dateCondition,
  type Movement,
  movementsByAccount,
  subtractMovements,
} from '../ledger/journal/scope.ts'
import { AFFECTS_BALANCES } from '../ledger/journal/writer.ts'
import { add, NO_MOVEMENT } from './amounts.ts'

export interface EntrySelection {
  types?: EntryTypes
  /** Whether drafts count as well. */
  drafts?: boolean
  costCenterId?: string | null
  /** Opening entries to leave out, because they only repeat earlier balances. */
  repeated?: SqlClause
}

/** Filters for journal lines. `from` and `to` are inclusive, `before` is exclusive. */
export interface LineFilters extends EntrySelection {
  from?: string
  before?: string
  to?: string
  accountTypes?: readonly AccountType[]
}

export function sumLines(companyId: string, filters: LineFilters): Map<string, Movement> {
  const { from, before, to, types, drafts, costCenterId, accountTypes, repeated } = filters
  const accountIds = accountTypes && accountsOf(companyId, accountTypes)
  const counted = costCenterId
    ? readLines(companyId, filters, AFFECTS_BALANCES('je'))
    : accountMovements(companyId, { from, before, to, types, accountIds })
  const withoutRepeats = repeated
    ? subtractMovements(counted, readLines(companyId, filters, AFFECTS_BALANCES('je'), repeated))
    : counted
  return drafts
    ? addAll(withoutRepeats, readLines(companyId, filters, "je.status = 'DRAFT'"))
    : withoutRepeats
}

function readLines(
  companyId: string,
  filters: LineFilters,
  status: string,
  among?: SqlClause,
): Map<string, Movement> {
  const { from, before, to, types, costCenterId, accountTypes } = filters
  return movementsByAccount(
    { sql: `je.company_id = ? AND ${status}`, params: [companyId] },
    among,
    dateCondition('>=', from),
    dateCondition('<', before),
    dateCondition('<=', to),
    types?.only && ofTypes(companyId, types.only),
    types?.except && not(ofTypes(companyId, types.except)),
    equal('line.cost_center_id', costCenterId),
    accountTypes && inList('line.account_id', accountsOf(companyId, accountTypes)),
  )
}

const addAll = (one: ReadonlyMap<string, Movement>, other: ReadonlyMap<string, Movement>) =>
  new Map([...one, ...[...other].map(([id, moved]) => [id, add(one.get(id) ?? NO_MOVEMENT, moved)] as const)])

const ofTypes = (companyId: string, types: readonly string[]): SqlClause =>
  withReversals(companyId, inList('reference_type', types))

/**
 * SQL: entries `je` that meet a condition on the columns of `journal_entries`, with their reversals and the
 * reversals of those.
 */
export function withReversals(companyId: string, condition: SqlClause): SqlClause {
  return {
    sql: `je.id IN (
      WITH RECURSIVE kind(id) AS (
        SELECT id FROM journal_entries WHERE company_id = ? AND (${condition.sql})
        UNION SELECT reversal.id FROM kind JOIN journal_entries reversal
          ON reversal.company_id = ? AND reversal.reference_id = kind.id AND reversal.reference_type = 'REVERSAL'
      )
      SELECT id FROM kind)`,
    params: [companyId, ...condition.params, companyId],
  }
}

function accountsOf(companyId: string, types: readonly AccountType[]): string[] {
  const { sql, params } = and({ sql: 'company_id = ?', params: [companyId] }, inList('type', types))
  return db.all<{ id: string }>(`SELECT id FROM accounts WHERE ${sql}`, ...params).map(({ id }) => id)
}

/** Accounts with matching known codes. An account that a user has added matches by the code of its group. */
export function accountsByCode(accounts: readonly Account[], belongs: (code: string) => boolean): Account[] {
  const tree = new AccountTree(accounts)
  return accounts.filter((account) => belongs(codeInPlace(account, tree)))
}

/** The total movement of the accounts that `accountsByCode` would return. */
export function sumByCode(
  accounts: readonly Account[],
  movements: ReadonlyMap<string, Movement>,
  belongs: (code: string) => boolean,
): Movement {
  const total = { debit: 0, credit: 0 }
  const tree = new AccountTree(accounts)
  for (const account of accounts) {
    const moved = movements.get(account.id)
    if (!moved || !belongs(codeInPlace(account, tree))) continue
    total.debit += moved.debit
    total.credit += moved.credit
  }
  return total
}

function codeInPlace(account: Account, tree: AccountTree<Account>): string {
  const known = [...tree.path(account)].find(({ known_as }) => known_as !== '')
  if (!known) return ''
  return known.id === account.id ? knownCode(known) : `${knownCode(known)}.`
}
