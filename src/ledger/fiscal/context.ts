/** The fiscal years of a company: which one is active, and which one a request refers to. */
import { AsyncLocalStorage } from 'node:async_hooks'
import { getLocalDateString } from '../../../core/dates.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { and, type SqlClause } from '../../db/sql.ts'
import { MOVE_DATE } from '../../db/stockDays.ts'
import { Refusal } from '../../http/refusal.ts'
import { ensureFiscalStockColumns } from './columns.ts'
import { contains } from './ranges.ts'

export { MOVE_DATE }

export interface FiscalYear {
  id: string
  company_id: string
  name: string
  start_date: string
  end_date: string
  is_closed: number
  is_active: number
  period_frequency: string
  periods_count: number
  open_periods_count: number
}

/** The year that a request refers to. While `is_viewing` is set, the year is read-only. */
export interface EffectiveYear extends FiscalYear {
  is_viewing: boolean
}

/** Settings with the active year, and with the year that the company is viewing instead. */
export const ACTIVE_YEAR = 'current_fiscal_year_id'
export const VIEWED_YEAR = 'viewing_fiscal_year_id'

/** The fiscal years of a company, latest first. Cached within a transaction. */
export function fiscalYears(companyId: string): readonly FiscalYear[] {
  const periods = 'SELECT COUNT(*) FROM accounting_periods WHERE fiscal_year_id = year.id'
  return db.cachedInTransaction(`fiscal years of ${companyId}`, () =>
    db.all<FiscalYear>(
      `SELECT year.*, (${periods}) AS periods_count, (${periods} AND status = 'OPEN') AS open_periods_count
       FROM fiscal_years year WHERE company_id = ? ORDER BY start_date DESC`,
      companyId,
    ),
  )
}

export const getFiscalYear = (companyId: string, yearId: string): FiscalYear | undefined =>
  fiscalYears(companyId).find(({ id }) => id === yearId)

export function requireFiscalYear(companyId: string, yearId: string): FiscalYear {
  const year = getFiscalYear(companyId, yearId)
  if (!year) throw new Refusal('السنة المالية غير موجودة.')
  return year
}

/**
 * The previous fiscal year. Its stock never carries over. Its balances also count in this year until an opening entry
 * replaces them.
 */
export const yearBefore = (
  { company_id, start_date }: FiscalYear,
  years = fiscalYears(company_id),
): FiscalYear | undefined => years.find(({ end_date }) => end_date < start_date)

export const yearAfter = (
  { company_id, end_date }: FiscalYear,
  years = fiscalYears(company_id),
): FiscalYear | undefined => years.findLast(({ start_date }) => start_date > end_date)

/** Set while a service of `inActiveYear` runs, also in its asynchronous parts. Other requests don't see it. */
const ignoredView = new AsyncLocalStorage<true>()

/**
 * Makes a service work as if the company were viewing no other year. Documents of a year that is only in view can then be
 * undone on a day of an open one. The hint in the response still names the year in view, whose lists the user sees.
 */
export const inActiveYear =
  <Args extends unknown[], Result>(service: (...args: Args) => Result) =>
  (...args: Args): Result =>
    ignoredView.run(true, service, ...args)

/** The years and settings that determine the effective year. */
export const calendarOf = (companyId: string) => ({
  years: fiscalYears(companyId),
  yearIds: settings.read(companyId, ignoredView.getStore() ? [ACTIVE_YEAR] : [ACTIVE_YEAR, VIEWED_YEAR]),
})

type Calendar = ReturnType<typeof calendarOf>

export const isOpen = (year: FiscalYear): boolean => !year.is_closed
export const isActive = (year: FiscalYear): boolean => Boolean(year.is_active)

/**
 * The year flagged as active, or else the open year in the settings, the open year that contains today, or
 * any open year. If several open years contain today, the last parameter picks the latest (0) or the earliest
 * (-1).
 */
function activeYear(
  { years, yearIds }: Calendar,
  today = getLocalDateString(),
  indexOfToday = 0,
): FiscalYear | undefined {
  const open = years.filter(isOpen)
  return (
    years.find(isActive) ??
    open.find(({ id }) => id === yearIds[ACTIVE_YEAR]) ??
    open.filter((year) => contains(year, today)).at(indexOfToday) ??
    open[0]
  )
}

/** The active year. Writes nothing, even if no year has the flag. */
export const getActiveFiscalYearRecord = (companyId: string): FiscalYear | undefined =>
  activeYear(calendarOf(companyId))

/** The active year. Sets the flag if no year has it. */
export function getActiveFiscalYear(companyId: string, today = getLocalDateString()): FiscalYear | undefined {
  const year = activeYear(calendarOf(companyId), today, -1)
  if (!year || isActive(year)) return year
  makeActive(companyId, year.id)
  return { ...year, is_active: 1 }
}

export function makeActive(companyId: string, yearId: string): void {
  db.transaction(() => {
    flagActive(companyId, yearId)
    settings.write(companyId, ACTIVE_YEAR, yearId, 'general')
  })
}

/** A change of the active year. `to` is missing between closing one year and choosing the next. */
export interface YearChange {
  from?: FiscalYear
  to?: FiscalYear
}

type YearChangeListener = (change: YearChange) => void
const yearChangeListeners: YearChangeListener[] = []

/** The listener runs whenever the company's active year changes, inside the same transaction. */
export function onYearChange(work: YearChangeListener): void {
  yearChangeListeners.push(work)
}

export function notifyYearChange(change: YearChange): void {
  for (const work of yearChangeListeners) work(change)
}

export function flagActive(companyId: string, yearId: string): void {
  const years = fiscalYears(companyId)
  db.run('UPDATE fiscal_years SET is_active = (id = ?) WHERE company_id = ?', yearId, companyId)
  const from = years.find(isActive)
  const to = years.find(({ id }) => id === yearId)
  if (from !== to) notifyYearChange({ from, to })
}

/**
 * The given year, or else the one that the company views or works in. `ALL` returns undefined, for all years.
 */
export function getEffectiveFiscalYear(companyId: string, yearId?: string | null): EffectiveYear | undefined {
  return yearId === 'ALL' || yearId === 'all' ? undefined : effectiveYear(calendarOf(companyId), yearId)
}

export function effectiveYear(calendar: Calendar, yearId?: string | null): EffectiveYear | undefined {
  const { years, yearIds } = calendar
  const requested = years.find(({ id }) => id === yearId)
  if (requested) return { ...requested, is_viewing: !isActive(requested) || !isOpen(requested) }

  const active = activeYear(calendar)
  const viewed = years.find(({ id }) => id === yearIds[VIEWED_YEAR])
  if (viewed) return { ...viewed, is_viewing: viewed !== active || !isOpen(viewed) }
  if (active) return { ...active, is_viewing: false }
  return years[0] && { ...years[0], is_viewing: !isOpen(years[0]) }
}

/** The fiscal year for a transaction on this date, including closed years. */
export function resolveFiscalYearIdForDate(
  companyId: string,
  date?: string | null,
  preferred?: string | null,
): string | undefined {
  if (preferred) return preferred
  const day = date?.slice(0, 10) ?? ''
  const dated = fiscalYears(companyId).filter((year) => contains(year, day))
  return (dated.find(isActive) ?? dated[0] ?? getActiveFiscalYearRecord(companyId))?.id
}

/** Conditions that restrict rows to one year, or allow all rows without a year. Combine them with `and`. */
export function buildJournalFyClause(year: FiscalYear | undefined, alias = 'je'): SqlClause {
  return withinYear(year, `${alias}.fiscal_year_id`, `${alias}.date`)
}

export function buildStockMoveFyClause(year: FiscalYear | undefined, alias = 'sm'): SqlClause {
  ensureFiscalStockColumns()
  return withinYear(year, `${alias}.fiscal_year_id`, MOVE_DATE(alias))
}

export function buildDateColumnFyClause(year: FiscalYear | undefined, column: string): SqlClause {
  return year ? { sql: `${column} BETWEEN ? AND ?`, params: [year.start_date, year.end_date] } : and()
}

/** Rows with a fiscal year id belong to that year whatever their date. All others are placed by date. */
function withinYear(year: FiscalYear | undefined, yearColumn: string, dateColumn: string): SqlClause {
  if (!year) return and()
  const dated = buildDateColumnFyClause(year, dateColumn)
  return {
    sql: `${yearColumn} = ? OR (COALESCE(${yearColumn}, '') = '' AND ${dated.sql})`,
    params: [year.id, ...dated.params],
  }
}
