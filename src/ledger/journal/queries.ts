import { db } from '../../db/connections.ts'
import { LongList } from '../../db/longList.ts'
import { and, containing, equal, type SqlClause } from '../../db/sql.ts'
import { buildJournalFyClause, getEffectiveFiscalYear, getFiscalYear } from '../fiscal/context.ts'
import type { DateRange } from '../fiscal/ranges.ts'
import {
  DAILY_JOURNAL,
  type IncludeFlag,
  outsideDailyJournal,
  SELECTIONS,
  type Selection,
} from './families.ts'
import type { JournalEntry } from './writer.ts'

export interface JournalLine {
  id: string
  entry_id: string
  account_id: string
  account_code: string
  account_name: string
  account_type: string
  debit: number
  credit: number
  memo: string | null
  cost_center_id: string | null
}

interface EntryWithPeriod extends JournalEntry {
  fiscal_year_name: string | null
  period_name: string | null
}

export interface EntryWithLines extends EntryWithPeriod {
  /** Debit lines first, then by descending amount. */
  lines: JournalLine[]
}

export interface ListedEntry extends EntryWithPeriod {
  lines_count: number
}

export interface EntryFilters extends Partial<Record<IncludeFlag, boolean>> {
  /** A type or a family of types. ALL returns every entry; if missing, the daily journal. */
  reference_type?: string
  status?: string
  dateFrom?: string
  dateTo?: string
  /** ALL for every year. Defaults to the effective year, unless dates are given. */
  fiscal_year_id?: string
  search?: string
  /** Page size and number of skipped entries. All entries if both are missing. */
  limit?: number
  offset?: number
}

const SELECT_ENTRY = `SELECT je.*, year.name AS fiscal_year_name, period.name AS period_name`
/** Entries without a year and period of their own, such as reversals, belong to those of their day. */
const JOIN_YEAR_AND_PERIOD = `LEFT JOIN fiscal_years year ON year.id = COALESCE(NULLIF(je.fiscal_year_id, ''), (
    SELECT id FROM fiscal_years WHERE company_id = je.company_id AND je.date BETWEEN start_date AND end_date
    ORDER BY is_active DESC, start_date DESC LIMIT 1))
  LEFT JOIN accounting_periods period ON period.id = COALESCE(NULLIF(je.period_id, ''), (
    SELECT id FROM accounting_periods WHERE fiscal_year_id = year.id AND je.date BETWEEN start_date AND end_date
    ORDER BY period_number LIMIT 1))`

export function getJournalEntry(companyId: string, id: string): EntryWithLines | undefined {
  const entry = db.get<EntryWithPeriod>(
    `${SELECT_ENTRY} FROM journal_entries je ${JOIN_YEAR_AND_PERIOD} WHERE je.id = ? AND je.company_id = ?`,
    id,
    companyId,
  )
  if (!entry) return undefined
  const lines = db.all<JournalLine>(
    `SELECT line.*, account.code AS account_code, account.name_ar AS account_name, account.type AS account_type
     FROM journal_lines line JOIN accounts account ON account.id = line.account_id
     WHERE line.entry_id = ? ORDER BY line.debit DESC, line.credit DESC, line.rowid`,
    id,
  )
  return { ...entry, lines }
}

/** Entries for a list, latest first. */
export function entryList(companyId: string, filters: EntryFilters = {}): LongList<ListedEntry> {
  const { status, dateFrom, dateTo, search, limit, offset = 0 } = filters
  return new LongList({
    table: 'journal_entries je',
    by: 'je.date',
    scope: and(
      { sql: 'je.company_id = ?', params: [companyId] },
      dateFrom ? { sql: 'je.date >= ?', params: [dateFrom] } : undefined,
      dateTo ? { sql: 'je.date <= ?', params: [dateTo] } : undefined,
      withinYear(companyId, filters),
      filters.reference_type?.trim() ? undefined : notOfTypes(outsideDailyJournal(filters)),
    ),
    filters: [inSelection(filters), equal('je.status', status?.toUpperCase()), matchingText(search ?? '')],
    page: limit !== undefined || offset ? { limit, offset } : undefined,
    read: (where, page) =>
      db.all<ListedEntry>(
        `${SELECT_ENTRY}, (SELECT COUNT(*) FROM journal_lines WHERE entry_id = je.id) AS lines_count
         FROM journal_entries je ${JOIN_YEAR_AND_PERIOD}
         WHERE ${where.sql} ORDER BY je.date DESC, je.created_at DESC, je.rowid DESC ${page.sql}`,
        ...where.params,
        ...page.params,
      ),
  })
}

export const getJournalEntries = (...args: Parameters<typeof entryList>): ListedEntry[] =>
  entryList(...args).all()

/**
 * Whether a user has entered opening balances for the year. Opening entries of new products do not count. The
 * plus sign stops SQLite from using the date index, so that it uses the one on the type.
 */
export const hasOpeningEntry = (companyId: string, { start_date, end_date }: DateRange): boolean =>
  db.get(
    `SELECT 1 FROM journal_entries WHERE company_id = ? AND +date BETWEEN ? AND ? AND reference_type = 'OPENING'
       AND status = 'POSTED' AND COALESCE(reference_id, '') = ''`,
    companyId,
    start_date,
    end_date,
  ) !== undefined

const notOfTypes = (types: readonly string[]): SqlClause => ({
  sql: "COALESCE(je.reference_type, '') NOT IN (SELECT value FROM json_each(?))",
  params: [JSON.stringify(types)],
})

function inSelection(filters: EntryFilters): SqlClause {
  const type = filters.reference_type?.trim().toUpperCase()
  const selection: Selection | undefined = type ? SELECTIONS[type] : DAILY_JOURNAL
  if (!selection) return { sql: 'je.reference_type = ?', params: [type] }
  const { keep, remove = [] } = selection
  const conditions = remove
    .filter(([, ...flags]) => !flags.some((flag) => filters[flag]))
    .map(([family]) => `NOT ${family('je')}`)
  if (keep) conditions.unshift(keep('je'))
  return { sql: conditions.join(' AND ') || 'TRUE', params: [] }
}

function withinYear(companyId: string, filters: EntryFilters): SqlClause | undefined {
  const { fiscal_year_id: yearId, dateFrom, dateTo } = filters
  if (yearId === 'ALL' || (!yearId && (dateFrom || dateTo))) return undefined
  if (!yearId) return buildJournalFyClause(getEffectiveFiscalYear(companyId))
  const year = getFiscalYear(companyId, yearId)
  return year ? buildJournalFyClause(year) : { sql: 'je.fiscal_year_id = ?', params: [yearId] }
}

/** Entries that contain a text themselves or in one of their accounts. */
function matchingText(text: string): SqlClause | undefined {
  const own = containing(['je.entry_number', 'je.description', 'je.notes'], text)
  const account = containing(['account.code', 'account.name_ar'], text)
  if (!own || !account) return undefined
  return {
    sql: `${own.sql} OR EXISTS (SELECT 1 FROM journal_lines line JOIN accounts account ON account.id = line.account_id
      WHERE line.entry_id = je.id AND ${account.sql})`,
    params: [...own.params, ...account.params],
  }
}
