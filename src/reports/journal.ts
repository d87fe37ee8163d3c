import { and, equal, inList, type SqlClause } from '../db/sql.ts'
import type { Account, AccountType } from '../ledger/chart/accounts.ts'
import { dated, type Movement, movementsByAccount } from '../ledger/journal/scope.ts'
import { COUNTED_ENTRY } from '../ledger/journal/writer.ts'

/** Entries by what they are for, such as CLOSING. A reversal is of the type of what it reverses. */
export interface EntryTypes {
  only?: readonly string[]
  except?: readonly string[]
}

export interface EntryFilters {
  types?: EntryTypes
  /** Whether drafts count like posted entries. */
  drafts?: boolean
  costCenterId?: string | null
}

/** Which lines of the journal count. Both `from` and `to` belong to them, `before` does not. */
export interface LineFilters extends EntryFilters {
  from?: string
  before?: string
  to?: string
  accountTypes?: readonly AccountType[]
}

/** What the lines of a company have moved, by account. */
export function sumLines(companyId: string, filters: LineFilters): Map<string, Movement> {
  const { from, before, to, types, drafts, costCenterId, accountTypes } = filters
  const counted = drafts ? `(${COUNTED_ENTRY('je')} OR je.status = 'DRAFT')` : COUNTED_ENTRY('je')
  return movementsByAccount(
    { sql: `je.company_id = ? AND ${counted}`, params: [companyId] },
    dated('>=', from),
    dated('<', before),
    dated('<=', to),
    types?.only && ofTypes(companyId, types.only),
    types?.except && not(ofTypes(companyId, types.except)),
    equal('line.cost_center_id', costCenterId),
    accountTypes && onAccountsOf(companyId, accountTypes),
  )
}

const ofTypes = (companyId: string, types: readonly string[]): SqlClause =>
  withReversals(companyId, inList('reference_type', types))

/**
 * The entries `je` that meet a condition on the columns of `journal_entries`, with what reverses them, and what
 * reverses that.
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

const not = ({ sql, params }: SqlClause): SqlClause => ({ sql: `NOT (${sql})`, params })

function onAccountsOf(companyId: string, types: readonly AccountType[]): SqlClause {
  const { sql, params } = and({ sql: 'company_id = ?', params: [companyId] }, inList('type', types))
  return { sql: `line.account_id IN (SELECT id FROM accounts WHERE ${sql})`, params }
}

/** What all accounts with certain codes have moved together. */
export function sumByCode(
  accounts: readonly Account[],
  movements: ReadonlyMap<string, Movement>,
  belongs: (code: string) => boolean,
): Movement {
  const total = { debit: 0, credit: 0 }
  for (const { id, code } of accounts) {
    const moved = movements.get(id)
    if (!moved || !belongs(code)) continue
    total.debit += moved.debit
    total.credit += moved.credit
  }
  return total
}
