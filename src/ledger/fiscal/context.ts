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

/** The year that a request works in. While it is only viewed, nothing can be written. */
export interface EffectiveYear extends FiscalYear {
  is_viewing: boolean
}

/** The settings that name the year where new work goes, and the one that the company looks at instead. */
export const ACTIVE_YEAR = 'current_fiscal_year_id'
export const VIEWED_YEAR = 'viewing_fiscal_year_id'

/** A company's years, the latest first. */
export function fiscalYears(companyId: string): readonly FiscalYear[] {
  const periods = 'SELECT COUNT(*) FROM accounting_periods WHERE fiscal_year_id = year.id'
  return db.steadily(`fiscal years of ${companyId}`, () =>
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

/** The year whose balances and goods a year begins with, once somebody has brought them in. */
export const yearBefore = (
  { company_id, start_date }: FiscalYear,
  years = fiscalYears(company_id),
): FiscalYear | undefined => years.find(({ end_date }) => end_date < start_date)

/** All that decides which year a company works in. There are too few years to look for one of them at a time. */
export const calendarOf = (companyId: string) => ({
  years: fiscalYears(companyId),
  named: settings.read(companyId, [ACTIVE_YEAR, VIEWED_YEAR]),
})

type Calendar = ReturnType<typeof calendarOf>

export const isOpen = (year: FiscalYear): boolean => !year.is_closed
export const isActive = (year: FiscalYear): boolean => Boolean(year.is_active)

/**
 * The flagged year or, where none is, the open one to go on with. Where several hold today, the ledger goes on with
 * the earliest; whoever only asks is told the latest.
 */
function activeYear(
  { years, named }: Calendar,
  today = getLocalDateString(),
  ofToday = 0,
): FiscalYear | undefined {
  const open = years.filter(isOpen)
  return (
    years.find(isActive) ??
    open.find(({ id }) => id === named[ACTIVE_YEAR]) ??
    open.filter((year) => contains(year, today)).at(ofToday) ??
    open[0]
  )
}

/** The active year as it stands; nothing is written, also where no year carries the flag. */
export const getActiveFiscalYearRecord = (companyId: string): FiscalYear | undefined =>
  activeYear(calendarOf(companyId))

/** The active year, found and remembered where no year carries the flag. */
export function getActiveFiscalYear(companyId: string, today = getLocalDateString()): FiscalYear | undefined {
  const year = activeYear(calendarOf(companyId), today, -1)
  if (!year || isActive(year)) return year
  makeActive(companyId, year.id)
  return { ...year, is_active: 1 }
}

/** Makes a year the only active one of its company. */
export function makeActive(companyId: string, yearId: string): void {
  db.transaction(() => {
    flagActive(companyId, yearId)
    settings.write(companyId, ACTIVE_YEAR, yearId, 'general')
  })
}

/** The year that a company leaves, and the one that it goes on in. Between closing a year and choosing another there is none. */
export interface YearTurn {
  from?: FiscalYear
  to?: FiscalYear
}

type TurnWork = (turn: YearTurn) => void
const atYearTurn: TurnWork[] = []

/** Has something done whenever a company turns to another year, be it a new or an old one, in the transaction of that. */
export function onYearTurn(work: TurnWork): void {
  atYearTurn.push(work)
}

export function turnYear(turn: YearTurn): void {
  for (const work of atYearTurn) work(turn)
}

export function flagActive(companyId: string, yearId: string): void {
  const years = fiscalYears(companyId)
  db.run('UPDATE fiscal_years SET is_active = (id = ?) WHERE company_id = ?', yearId, companyId)
  const [from, to] = [years.find(isActive), years.find(({ id }) => id === yearId)]
  if (from !== to) turnYear({ from, to })
}

/** The year that is named, or the one that the company works in. `ALL` stands for no year at all. */
export function getEffectiveFiscalYear(companyId: string, yearId?: string | null): EffectiveYear | undefined {
  return yearId === 'ALL' || yearId === 'all' ? undefined : effectiveYear(calendarOf(companyId), yearId)
}

export function effectiveYear(calendar: Calendar, yearId?: string | null): EffectiveYear | undefined {
  const { years, named } = calendar
  const asked = years.find(({ id }) => id === yearId)
  if (asked) return { ...asked, is_viewing: !isActive(asked) || !isOpen(asked) }

  const active = activeYear(calendar)
  const viewed = years.find(({ id }) => id === named[VIEWED_YEAR])
  if (viewed) return { ...viewed, is_viewing: viewed !== active || !isOpen(viewed) }
  if (active) return { ...active, is_viewing: false }
  return years[0] && { ...years[0], is_viewing: !isOpen(years[0]) }
}

/** The year that a transaction of this date belongs to, closed ones included. */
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

/** Conditions that hold rows to one year; without a year they demand nothing. Join them with `and`. */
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

/** A row that is stamped with a year belongs to it, whatever its date; any other is placed by its date. */
function withinYear(year: FiscalYear | undefined, stamp: string, date: string): SqlClause {
  if (!year) return and()
  const dated = buildDateColumnFyClause(year, date)
  return {
    sql: `${stamp} = ? OR (COALESCE(${stamp}, '') = '' AND ${dated.sql})`,
    params: [year.id, ...dated.params],
  }
}
