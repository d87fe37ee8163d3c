import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { and, type SqlClause } from '../db/sql.ts'
import {
  buildDateColumnFyClause,
  buildJournalFyClause,
  getEffectiveFiscalYear,
} from '../ledger/fiscal/context.ts'
import { toDecimals } from './amounts.ts'

/** Does its work when it is first asked, and remembers what came of it. */
export function once<T>(work: () => T): () => T {
  let done: { result: T } | undefined
  return () => {
    done ??= { result: work() }
    return done.result
  }
}

/** A condition without values. */
export const where = (sql: string): SqlClause => ({ sql, params: [] })

export const inState = (...states: readonly string[]): SqlClause =>
  where(`status IN ('${states.join("', '")}')`)

export type YearReader = ReturnType<typeof yearReader>

/** Reads the tables of a company, and knows the fiscal year that it works in. */
export function yearReader(companyId: string) {
  const year = once(() => getEffectiveFiscalYear(companyId))
  const decimals = once(() => bookDecimals(companyId))

  function all<Row>(columns: string, table: string, conditions: readonly SqlClause[], grouping = ''): Row[] {
    const { sql, params } = and({ sql: 'company_id = ?', params: [companyId] }, ...conditions)
    return db.all<Row>(`SELECT ${columns} FROM ${table} WHERE ${sql} ${grouping}`, ...params)
  }
  /** What is aggregated over all rows that meet the conditions. */
  const one = <Row>(columns: string, table: string, ...conditions: readonly SqlClause[]): Row =>
    all<Row>(columns, table, conditions)[0] as Row

  return {
    companyId,
    year,
    /** An amount with the decimals of the company. */
    inDecimals: (amount: number) => toDecimals(amount, decimals()),
    all,
    one,
    count: (table: string, ...conditions: readonly SqlClause[]) =>
      one<{ count: number }>('COUNT(*) AS count', table, ...conditions).count,
    sum: (column: string, table: string, ...conditions: readonly SqlClause[]) =>
      one<{ total: number }>(`TOTAL(${column}) AS total`, table, ...conditions).total,
    /** Rows whose day lies in the year. Without a year, all do. */
    dated: (column: string) => buildDateColumnFyClause(year(), column),
    /** Journal entries `je` of the year. */
    inJournal: () => buildJournalFyClause(year()),
  }
}
