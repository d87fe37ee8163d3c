import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { and, not, type SqlClause } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import { buildJournalFyClause, type FiscalYear, getEffectiveFiscalYear } from '../fiscal/context.ts'
import { accountMovements, type MovementFilters } from './days.ts'
import { repeatedOpenings } from './repeatedOpenings.ts'
import { AFFECTS_BALANCES } from './writer.ts'

export interface ReportFilters {
  dateFrom?: string
  dateTo?: string
  /** ALL for all years. Defaults to the effective year. */
  fiscalYearId?: string
  allYears?: boolean
}

/** What a ledger report covers. Entries outside the scope count nowhere, not even in opening balances. */
export interface ReportScope {
  year?: FiscalYear
  dateFrom: string | null
  dateTo: string | null
  /** Condition for the entries that count, without regard to dates. */
  entries: SqlClause
  /** Opening entries that only repeat earlier balances. Set if the report covers several years. */
  repeated?: SqlClause
  /** Decimals of amounts: those of the company, or more if its entries have more. */
  decimals: number
}

export interface Movement {
  debit: number
  credit: number
}

export function reportScope(companyId: string, filters: ReportFilters): ReportScope {
  if (filters.dateFrom && filters.dateTo && filters.dateFrom > filters.dateTo)
    throw new Refusal('تاريخ البداية يجب أن يسبق تاريخ النهاية.')
  const year = filters.allYears ? undefined : getEffectiveFiscalYear(companyId, filters.fiscalYearId)
  const counted = { sql: `je.company_id = ? AND ${AFFECTS_BALANCES('je')}`, params: [companyId] }
  const repeated = year ? undefined : repeatedOpenings(companyId)
  return {
    year,
    repeated,
    dateFrom: filters.dateFrom || year?.start_date || null,
    dateTo: filters.dateTo || year?.end_date || null,
    entries: and(counted, buildJournalFyClause(year), repeated && not(repeated)),
    decimals: bookDecimals(companyId),
  }
}

/** A condition on the entry date, or undefined without a date. */
export function dateCondition(
  comparison: '<' | '<=' | '>=',
  date: string | null | undefined,
): SqlClause | undefined {
  return date ? { sql: `je.date ${comparison} ?`, params: [date] } : undefined
}

export function movementsIn(
  companyId: string,
  { year, repeated }: Pick<ReportScope, 'year' | 'repeated'>,
  filters: Pick<MovementFilters, 'from' | 'before' | 'to' | 'accountIds'>,
): Map<string, Movement> {
  const moved = accountMovements(companyId, { year, ...filters })
  const { from, before, to } = filters
  return repeated
    ? subtractMovements(
        moved,
        movementsByAccount(
          repeated,
          dateCondition('>=', from),
          dateCondition('<', before),
          dateCondition('<=', to),
        ),
      )
    : moved
}

export const subtractMovements = (
  moved: ReadonlyMap<string, Movement>,
  part: ReadonlyMap<string, Movement>,
): Map<string, Movement> =>
  new Map(
    [...moved].map(([id, { debit, credit }]) => {
      const { debit: lessDebit = 0, credit: lessCredit = 0 } = part.get(id) ?? {}
      return [id, { debit: round(debit - lessDebit, 6), credit: round(credit - lessCredit, 6) }]
    }),
  )

/**
 * Movements by account of all entries `je` and lines that meet the conditions. Reads every line, so use
 * `accountMovements` wherever its filters are sufficient.
 */
export function movementsByAccount(...conditions: (SqlClause | undefined)[]): Map<string, Movement> {
  const where = and(...conditions)
  const rows = db.all<Movement & { account_id: string }>(
    `SELECT line.account_id, SUM(line.debit) AS debit, SUM(line.credit) AS credit
     FROM journal_entries je JOIN journal_lines line ON line.entry_id = je.id
     WHERE ${where.sql} GROUP BY line.account_id`,
    ...where.params,
  )
  return new Map(rows.map(({ account_id, ...movement }) => [account_id, movement]))
}
