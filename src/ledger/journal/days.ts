/** Keeps running totals of each account by day, so that balances need not be summed from all entries. */
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { insertRow } from '../../db/rows.ts'
import { and, inList, not, type SqlClause } from '../../db/sql.ts'
import type { FiscalYear } from '../fiscal/context.ts'
import type { Movement } from './scope.ts'
import type { JournalEntry, NewEntry, NewLine } from './writer.ts'

/** Filter by entry type, such as CLOSING. A reversal has the type of the entry that it reverses. */
export interface EntryTypes {
  only?: readonly string[]
  except?: readonly string[]
}

/** Filters for movements. `from` and `to` are inclusive, `before` is exclusive. */
export interface MovementFilters {
  /** Entries with a fiscal year id belong to that year whatever their date. All others are placed by date. */
  year?: Pick<FiscalYear, 'id' | 'start_date' | 'end_date'>
  from?: string | null
  before?: string | null
  to?: string | null
  types?: EntryTypes
  /** All accounts if missing. */
  accountIds?: readonly string[]
}

/** The members of an entry that determine in which row of `account_days` it counts. */
export type DatedEntry = Pick<
  NewEntry,
  'company_id' | 'date' | 'reference_type' | 'reference_id' | 'fiscal_year_id'
>

/**
 * SQL: a series of `account_days` holds one account, fiscal year id and entry type. Its rows are running
 * totals by day.
 */
const SERIES = 'account_id = ? AND fiscal_year_id = ? AND reference_type = ?'

/** Adds a posted entry to the running totals of its accounts, from its date on. */
export function addToAccountDays(entry: DatedEntry, lines: readonly NewLine[]): void {
  const { company_id, date: day } = entry
  const fiscal_year_id = entry.fiscal_year_id ?? ''
  const reference_type = originalType(entry)
  for (const [account_id, { debit, credit }] of sumByAccount(lines)) {
    ensureDay({ company_id, account_id, fiscal_year_id, reference_type, day })
    db.run(
      `UPDATE account_days SET debit = debit + ?, credit = credit + ? WHERE ${SERIES} AND day >= ?`,
      debit,
      credit,
      account_id,
      fiscal_year_id,
      reference_type,
      day,
    )
  }
}

/** The entry's type, or the original entry's type for a reversal, also over several reversals. */
export function originalType({ company_id, reference_type, reference_id }: DatedEntry): string {
  const reversed =
    reference_type === 'REVERSAL' && findOwned<JournalEntry>('journal_entries', company_id, reference_id)
  return reversed ? originalType(reversed) : (reference_type ?? '')
}

function sumByAccount(lines: readonly NewLine[]): Map<string, Movement> {
  const moved = new Map<string, Movement>()
  for (const { account_id, debit = 0, credit = 0 } of lines) {
    const before = moved.get(account_id) ?? { debit: 0, credit: 0 }
    moved.set(account_id, { debit: before.debit + debit, credit: before.credit + credit })
  }
  return moved
}

/** Creates the row of a day with the totals of the previous one. */
function ensureDay(
  opened: Record<'company_id' | 'account_id' | 'fiscal_year_id' | 'reference_type' | 'day', string>,
): void {
  const { account_id, fiscal_year_id, reference_type, day } = opened
  const series = [account_id, fiscal_year_id, reference_type]
  const before = db.get<Movement & { day: string; is_latest: number }>(
    `SELECT * FROM account_days WHERE ${SERIES} AND day <= ? ORDER BY day DESC LIMIT 1`,
    ...series,
    day,
  )
  if (before?.day === day) return
  const is_latest = before
    ? before.is_latest
    : !db.get(`SELECT 1 FROM account_days WHERE ${SERIES}`, ...series)
  if (before?.is_latest)
    db.run(`UPDATE account_days SET is_latest = 0 WHERE ${SERIES} AND day = ?`, ...series, before.day)
  insertRow('account_days', { ...opened, debit: before?.debit ?? 0, credit: before?.credit ?? 0, is_latest })
}

/**
 * Movements of accounts by account id. Every balance is read through this function; only cost centres and
 * drafts require the lines themselves.
 */
export function accountMovements(
  companyId: string,
  { year, types, accountIds, ...window }: MovementFilters = {},
): Map<string, Movement> {
  const series = and(
    { sql: 'latest.is_latest AND latest.company_id = ?', params: [companyId] },
    types?.only && inList('latest.reference_type', types.only),
    types?.except && not(inList('latest.reference_type', types.except)),
    accountIds && inList('latest.account_id', accountIds),
  )
  const parts = year
    ? [
        movementsWithin(window, and(series, withFiscalYearId(year.id))),
        movementsWithin(narrowToYear(window, year), and(series, withFiscalYearId(''))),
      ]
    : [movementsWithin(window, series)]
  // Rounding to six decimals removes the error of floating-point sums.
  const rows = db.all<Movement & { account_id: string }>(
    `SELECT account_id, ROUND(SUM(debit), 6) AS debit, ROUND(SUM(credit), 6) AS credit
     FROM (${parts.map(({ sql }) => sql).join(' UNION ALL ')}) GROUP BY account_id`,
    ...parts.flatMap(({ params }) => params),
  )
  return new Map(rows.map(({ account_id, ...movement }) => [account_id, movement]))
}

type Window = Pick<MovementFilters, 'from' | 'before' | 'to'>

const withFiscalYearId = (yearId: string): SqlClause => ({
  sql: 'latest.fiscal_year_id = ?',
  params: [yearId],
})

function narrowToYear(
  { from, before, to }: Window,
  year: Pick<FiscalYear, 'start_date' | 'end_date'>,
): Window {
  return {
    from: from && from > year.start_date ? from : year.start_date,
    before,
    to: to && to < year.end_date ? to : year.end_date,
  }
}

/** Totals at the end of the window minus those before it, for each series with movements in the window. */
function movementsWithin({ from, before, to }: Window, series: SqlClause): SqlClause {
  const ended = before || to ? lastDay(dayIs('<', before), dayIs('<=', to)) : LATEST
  const opened = from ? lastDay(dayIs('<', from)) : NONE
  const moved = and(series, from ? { sql: 'ended.day >= ?', params: [from] } : undefined)
  return {
    sql: `SELECT latest.account_id, ended.debit - COALESCE(opened.debit, 0) AS debit,
        ended.credit - COALESCE(opened.credit, 0) AS credit
      FROM account_days latest JOIN account_days ended ON ended.rowid = ${ended.sql}
        LEFT JOIN account_days opened ON opened.rowid = ${opened.sql}
      WHERE ${moved.sql}`,
    params: [...ended.params, ...opened.params, ...moved.params],
  }
}

const dayIs = (comparison: '<' | '<=', day: string | null | undefined): SqlClause | undefined =>
  day ? { sql: `day ${comparison} ?`, params: [day] } : undefined

const LATEST: SqlClause = { sql: 'latest.rowid', params: [] }
const NONE: SqlClause = { sql: 'NULL', params: [] }

/** The last row in the series of `latest` that meets all conditions. */
function lastDay(...conditions: (SqlClause | undefined)[]): SqlClause {
  const { sql, params } = and(...conditions)
  return {
    sql: `(SELECT rowid FROM account_days WHERE account_id = latest.account_id
      AND fiscal_year_id = latest.fiscal_year_id AND reference_type = latest.reference_type AND ${sql}
      ORDER BY day DESC LIMIT 1)`,
    params,
  }
}
