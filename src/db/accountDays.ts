import type { Connection } from './connection.ts'
import { COMPANY, type Table } from './schema.ts'

/*
 * Movements of each account, accumulated per day, so that a balance is read from one row instead of being
 * summed from all journal lines. The journal writer keeps the table up to date.
 */

/**
 * SQL condition for journal entries that count in the books. A reversed entry counts,
 * and so does its reversal.
 */
export const AFFECTS_BALANCES = (alias: string): string =>
  `(${alias}.status = 'POSTED' OR (${alias}.status = 'CANCELLED' AND ${alias}.reversal_entry_id IS NOT NULL))`

/**
 * `debit` and `credit` are running totals at the end of the day. Rows with the same account, fiscal year and
 * entry type form a series, and `is_latest` marks its last row. A reversal has the type of the entry that it
 * reverses. `fiscal_year_id` is empty for entries without a year, which belong to the year of their date.
 */
export const ACCOUNT_DAYS: Table = {
  name: 'account_days',
  columns: `${COMPANY},
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    fiscal_year_id TEXT NOT NULL,
    reference_type TEXT NOT NULL,
    day TEXT NOT NULL,
    debit REAL NOT NULL,
    credit REAL NOT NULL,
    is_latest INTEGER NOT NULL`,
  indexes: ['idx_account_days_latest (company_id, fiscal_year_id, account_id) WHERE is_latest'],
  uniqueIndexes: ['idx_account_days_series (account_id, fiscal_year_id, reference_type, day)'],
}

/**
 * Rebuilds `account_days` from the journal lines, for one company or for all. Needed for entries that the
 * journal writer has not written, such as those of an earlier version.
 */
export function recomputeAccountDays(connection: Pick<Connection, 'run'>, companyId?: string): void {
  connection.run('DELETE FROM account_days WHERE company_id = COALESCE(?, company_id)', companyId ?? null)
  connection.run(
    `INSERT INTO account_days (company_id, account_id, fiscal_year_id, reference_type, day, debit, credit, is_latest)
     WITH RECURSIVE reversal(id, type) AS (
       SELECT je.id, reversed.reference_type
       FROM journal_entries je JOIN journal_entries reversed
         ON reversed.id = je.reference_id AND reversed.company_id = je.company_id
       WHERE je.reference_type = 'REVERSAL' AND reversed.reference_type IS NOT 'REVERSAL'
       UNION
       SELECT je.id, reversal.type
       FROM reversal JOIN journal_entries reversed ON reversed.id = reversal.id
         JOIN journal_entries je ON je.company_id = reversed.company_id AND je.reference_id = reversed.id
       WHERE je.reference_type = 'REVERSAL'),
     moved AS (
       SELECT je.company_id, line.account_id, COALESCE(je.fiscal_year_id, '') AS year,
         COALESCE(IIF(reversal.id IS NULL, je.reference_type, reversal.type), '') AS type,
         COALESCE(je.date, '') AS day, TOTAL(line.debit) AS debit, TOTAL(line.credit) AS credit
       FROM journal_entries je
         JOIN journal_lines line ON line.entry_id = je.id
         JOIN accounts account ON account.id = line.account_id AND account.company_id = je.company_id
         LEFT JOIN reversal ON reversal.id = je.id
       WHERE je.company_id = COALESCE(?, je.company_id) AND ${AFFECTS_BALANCES('je')}
       GROUP BY 1, 2, 3, 4, 5)
     SELECT company_id, account_id, year, type, day, SUM(debit) OVER series, SUM(credit) OVER series,
       LEAD(day) OVER series IS NULL
     FROM moved WINDOW series AS (PARTITION BY account_id, year, type ORDER BY day)`,
    companyId ?? null,
  )
}
