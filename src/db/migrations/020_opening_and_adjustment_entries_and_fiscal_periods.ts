/*
 * Gives each company a fiscal year for today with monthly periods and places journal entries in
 * years and periods. Years are also created for the dates of entries not yet assigned, so that the
 * final updates can find them. Only the current year receives missing periods here. Dates are
 * handled as YYYY-MM-DD text, whose alphabetical order is the order of time.
 */
import { addDays, getLocalDateString } from '../../../core/dates.ts'
import type { Connection } from '../connection.ts'
import { ensureColumns, ensureIndexes } from '../schema.ts'
import { companyIds, insert, newId } from './chart.ts'
import type { Migration } from './registry.ts'

export const v20: Migration = {
  version: 20,
  name: '020_opening_and_adjustment_entries_and_fiscal_periods',
  description:
    'A current fiscal year with monthly periods; every journal entry is placed in its year and period',
  up(connection) {
    ensureColumns(connection, 'journal_entries', {
      fiscal_year_id: 'TEXT REFERENCES fiscal_years(id)',
      period_id: 'TEXT REFERENCES accounting_periods(id)',
      notes: 'TEXT',
    })
    ensureIndexes(connection, {
      name: 'journal_entries',
      indexes: [
        'idx_journal_reference_type (reference_type)',
        'idx_journal_fiscal_year (fiscal_year_id)',
        'idx_journal_period (period_id)',
      ],
    })
    // Taken once, so that all companies are measured against the same day.
    const today = getLocalDateString()
    for (const companyId of companyIds(connection)) {
      const current = ensureYear(connection, companyId, today)
      addMissingPeriods(connection, current)
      // Must run before the assignment, which only looks up years. Each call reads the years
      // again, so two dates in 2023 lead to one new year, not two.
      for (const date of unassignedDates(connection, companyId)) ensureYear(connection, companyId, date)
      assignEntries(connection, current)
    }
  },
}

interface FiscalYear {
  id: string
  company_id: string
  start_date: string
  end_date: string
}

/** The fiscal year that contains a date. If years overlap, the one created first. */
function ensureYear(connection: Connection, companyId: string, date: string): FiscalYear {
  // The BETWEEN also drops unusable years: an unreadable start or end becomes NULL, and a start
  // after the end fails the test.
  const years = connection.all<FiscalYear>(
    `SELECT id, company_id, date(start_date) AS start_date, date(end_date) AS end_date FROM fiscal_years
     WHERE company_id = ? AND date(start_date) BETWEEN '0' AND date(end_date) ORDER BY rowid`,
    companyId,
  )
  const year = years.find(({ start_date, end_date }) => start_date <= date && date <= end_date)
  return year ?? addYear(connection, companyId, date, years)
}

/** Creates the calendar year of a date, shortened so that it does not overlap the company's other years. */
function addYear(
  connection: Connection,
  companyId: string,
  date: string,
  others: readonly FiscalYear[],
): FiscalYear {
  // With 2024-05-10 and neighbours that end on 2024-03-31 and start on 2024-10-01, the new year
  // runs from 2024-04-01 to 2024-09-30.
  const calendarYear = date.slice(0, 4)
  // No other year contains the date, because the caller has checked that, so each one lies wholly
  // before or wholly after it.
  const earlier = others.filter(({ end_date }) => end_date < date)
  const later = others.filter(({ start_date }) => start_date > date)
  const starts = [`${calendarYear}-01-01`, ...earlier.map(({ end_date }) => addDays(end_date, 1))]
  const ends = [`${calendarYear}-12-31`, ...later.map(({ start_date }) => addDays(start_date, -1))]

  // The latest possible start and the earliest possible end win, which keeps the year clear of its
  // neighbours on both sides.
  const year = {
    id: newId(connection, 'fy_', 'fiscal_years'),
    company_id: companyId,
    start_date: starts.sort().at(-1) as string,
    end_date: ends.sort()[0] as string,
  }
  // The name carries the calendar year even if the range was shortened.
  insert(connection, 'fiscal_years', { ...year, name: `السنة المالية ${calendarYear}`, is_closed: 0 })
  return year
}

const MONTHS = [
  'يناير',
  'فبراير',
  'مارس',
  'إبريل',
  'مايو',
  'يونيو',
  'يوليو',
  'أغسطس',
  'سبتمبر',
  'أكتوبر',
  'نوفمبر',
  'ديسمبر',
]

/**
 * Creates a monthly period for each number that the year lacks. The first and last period are cut at
 * the limits of the year.
 */
function addMissingPeriods(
  connection: Connection,
  { id, company_id, start_date, end_date }: FiscalYear,
): void {
  // The recursion takes one step per month, and next is the first day of the following one. A year
  // from 2024-04-15 to 2024-06-10 gives 04-15 to 04-30, 05-01 to 05-31 and 06-01 to 06-10. A
  // number that already exists in the year is left out, whatever its dates are.
  const missing = connection.all<{ period_number: number; start_date: string; end_date: string }>(
    `WITH RECURSIVE months (period_number, start_date, next) AS (
       SELECT 1, ?, date(?, 'start of month', '+1 month')
       UNION ALL SELECT period_number + 1, next, date(next, '+1 month') FROM months WHERE next <= ?)
     SELECT period_number, start_date, MIN(date(next, '-1 day'), ?) AS end_date FROM months
     WHERE NOT EXISTS (SELECT 1 FROM accounting_periods existing
       WHERE existing.fiscal_year_id = ? AND existing.period_number = months.period_number)`,
    start_date,
    start_date,
    end_date,
    end_date,
    id,
  )
  for (const period of missing) {
    // The month comes from the start date, since period 1 need not be January: in a year that
    // starts in April it is named after April.
    const [year, month] = period.start_date.split('-')
    insert(connection, 'accounting_periods', {
      id: newId(connection, 'per_', 'accounting_periods'),
      company_id,
      fiscal_year_id: id,
      name: `فترة ${period.period_number} (${MONTHS[Number(month) - 1]} ${year})`,
      ...period,
      status: 'OPEN',
    })
  }
}

/**
 * Contains one placeholder for the company id, so each statement that uses it must pass that id at
 * the right position.
 */
const UNASSIGNED = 'company_id = ? AND (fiscal_year_id IS NULL OR period_id IS NULL)'

function unassignedDates(connection: Connection, companyId: string): string[] {
  // The GLOB test drops entries whose date is missing or unreadable, as no year could be derived
  // from them.
  const rows = connection.all<{ day: string }>(
    `SELECT DISTINCT date(date) AS day FROM journal_entries WHERE ${UNASSIGNED} AND day GLOB '[0-9]*'`,
    companyId,
  )
  return rows.map(({ day }) => day)
}

/** Entries without a date are assigned to the current year, but to none of its periods. */
function assignEntries(connection: Connection, current: FiscalYear): void {
  // Builds the condition for the range around an entry's date; among overlapping ranges the lowest
  // rowid wins, as in ensureYear.
  const around = (range: string) =>
    `date(journal_entries.date) BETWEEN date(${range}.start_date) AND date(${range}.end_date)
     ORDER BY ${range}.rowid LIMIT 1`
  // An entry that lacks either link gets both anew, so its old period is cleared: it might belong
  // to a different year. If no year contains the date, the current one is used.
  connection.run(
    `UPDATE journal_entries SET period_id = NULL, fiscal_year_id = COALESCE((
       SELECT id FROM fiscal_years year
       WHERE year.company_id = journal_entries.company_id AND ${around('year')}), ?)
     WHERE ${UNASSIGNED}`,
    current.id,
    current.company_id,
  )
  // Needs the years set by the statement before, because it searches only the periods of the
  // entry's own year. Without a matching period, period_id stays NULL.
  connection.run(
    `UPDATE journal_entries SET period_id = (
       SELECT id FROM accounting_periods period
       WHERE period.fiscal_year_id = journal_entries.fiscal_year_id AND ${around('period')})
     WHERE company_id = ? AND period_id IS NULL`,
    current.company_id,
  )
}
