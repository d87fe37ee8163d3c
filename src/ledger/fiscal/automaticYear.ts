import { addDays, getLocalDateString, isRealDate } from '../../../core/dates.ts'
import { wholeNumber } from '../../../core/numbers.ts'
import { settings } from '../../company/settings.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { type FiscalYear, fiscalYears, requireFiscalYear } from './context.ts'
import { planPeriods, splitYear } from './generation.ts'
import { type AccountingPeriod, periodOn } from './periods.ts'
import { contains, type DateRange, freeParts } from './ranges.ts'
import { reassignRecords } from './reassignment.ts'
import { readFrequency } from './split.ts'

/** Finds the fiscal year and period of a date, and creates them if they are missing. */
export function ensureFiscalYearAndPeriods(
  companyId: string,
  date?: string | null,
): { fiscalYear: FiscalYear; period: AccountingPeriod | undefined } {
  const given = date?.trim().slice(0, 10) ?? ''
  const day = isRealDate(given) ? given : getLocalDateString()
  return db.transaction(() => {
    const years = fiscalYears(companyId)
    const year = years.find((known) => contains(known, day)) ?? addYear(companyId, day, years)
    if (year.periods_count === 0 && !year.is_closed)
      splitYear(year, planPeriods(year, readFrequency(year.period_frequency)))
    return { fiscalYear: requireFiscalYear(companyId, year.id), period: periodOn(year.id, day) }
  })
}

function addYear(companyId: string, day: string, years: readonly FiscalYear[]): FiscalYear {
  const id = newRowId('fy_', 'fiscal_years')
  const range = yearAround(companyId, day, years)
  insertRow('fiscal_years', {
    id,
    company_id: companyId,
    name: `السنة المالية ${range.start_date.slice(0, 4)}`,
    ...range,
    is_closed: 0,
    is_active: years.length === 0,
    period_frequency: 'MONTHLY',
  })
  reassignRecords({ id, company_id: companyId, ...range })
  return requireFiscalYear(companyId, id)
}

/** The fiscal year that would have to be created for a day without one. */
export const yearAround = (companyId: string, day: string, years: readonly DateRange[]): DateRange =>
  freeYearAround(day, yearStart(companyId, day, years), years)

/**
 * The twelve months around a day that begin at the company's start of year, cut down to the part that other
 * years leave free.
 */
function freeYearAround(day: string, monthAndDay: string, years: readonly DateRange[]): DateRange {
  const startIn = (year: number) => addDays(`${String(year).padStart(4, '0')}-${monthAndDay}`, 0)
  const ofDay = Number(day.slice(0, 4))
  const year = startIn(ofDay) <= day ? ofDay : ofDay - 1
  const whole = { start_date: startIn(year), end_date: addDays(startIn(year + 1), -1) }
  return freeParts(whole, years).find((part) => contains(part, day)) ?? whole
}

/**
 * Month and day on which the company's fiscal years begin. January is also the default of the setting, so
 * existing years take precedence over it.
 */
function yearStart(companyId: string, day: string, years: readonly DateRange[]): string {
  const parts = settings.read(companyId, 'fiscal_year_start')?.split('-') ?? []
  const start = parts.map((part) => String(wholeNumber(part) || 1).padStart(2, '0')).join('-')
  if (isRealDate(`2024-${start}`) && start !== '01-01') return start
  const known = years.find(({ end_date }) => end_date < day) ?? years.at(-1)
  return known ? addDays(known.end_date, 1).slice(5) : '01-01'
}
