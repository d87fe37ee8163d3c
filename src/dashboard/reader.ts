import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { and, type SqlClause } from '../db/sql.ts'
import {
  buildDateColumnFyClause,
  buildJournalFyClause,
  getEffectiveFiscalYear,
} from '../ledger/fiscal/context.ts'
import { toDecimals } from './amounts.ts'

/** Returns a function that runs `work` on its first call and caches the result. */
export function once<T>(work: () => T): () => T {
  let done: { result: T } | undefined
  return () => {
    done ??= { result: work() }
    return done.result
  }
}

export const where = (sql: string): SqlClause => ({ sql, params: [] })

export const inState = (...states: readonly string[]): SqlClause =>
  where(`status IN ('${states.join("', '")}')`)

export type YearReader = ReturnType<typeof yearReader>

/**
 * Queries a company's tables, with conditions for the effective fiscal year. The year is read once per
 * reader.
 */
export function yearReader(companyId: string) {
  const year = once(() => getEffectiveFiscalYear(companyId))
  const decimals = once(() => bookDecimals(companyId))

  function all<Row>(columns: string, table: string, conditions: readonly SqlClause[], grouping = ''): Row[] {
    const { sql, params } = and({ sql: 'company_id = ?', params: [companyId] }, ...conditions)
    return db.all<Row>(`SELECT ${columns} FROM ${table} WHERE ${sql} ${grouping}`, ...params)
  }
  /** Reads the single row of an aggregate query. */
  const one = <Row>(columns: string, table: string, ...conditions: readonly SqlClause[]): Row =>
    all<Row>(columns, table, conditions)[0] as Row

  return {
    companyId,
    year,
    inDecimals: (amount: number) => toDecimals(amount, decimals()),
    all,
    one,
    count: (table: string, ...conditions: readonly SqlClause[]) =>
      one<{ count: number }>('COUNT(*) AS count', table, ...conditions).count,
    sum: (column: string, table: string, ...conditions: readonly SqlClause[]) =>
      one<{ total: number }>(`TOTAL(${column}) AS total`, table, ...conditions).total,
    /** Rows with a date in the fiscal year, or all rows if there is none. */
    dated: (column: string) => buildDateColumnFyClause(year(), column),
    /** Restricts journal entries, aliased `je`, to the fiscal year. */
    inJournal: () => buildJournalFyClause(year()),
  }
}
