import { getLocalDateString, isRealDate } from '../../core/dates.ts'
import { findOwned } from '../db/owned.ts'
import type { SqlClause } from '../db/sql.ts'
import { Refusal } from '../http/refusal.ts'
import { type FiscalYear, getEffectiveFiscalYear, getFiscalYear } from '../ledger/fiscal/context.ts'
import type { AccountingPeriod } from '../ledger/fiscal/periods.ts'
import { repeatedOpenings } from '../ledger/journal/repeatedOpenings.ts'
import type { Movement } from '../ledger/journal/scope.ts'
import { NO_MOVEMENT } from './amounts.ts'
import { type EntrySelection, sumLines } from './movements.ts'

export interface WindowFilters {
  /** "ALL" for all years. */
  fiscalYearId?: string | null
  periodId?: string | null
  dateFrom?: string | null
  dateTo?: string | null
}

/** The dates that a report covers, and the year that determines opening balances. */
export interface ReportWindow {
  year?: FiscalYear
  period?: AccountingPeriod
  allYears: boolean
  yearStart: string
  yearEnd: string
  from: string
  to: string
}

/**
 * When the effective year is used instead of a missing one: always, only if no year was requested, or only if
 * no dates were given.
 */
export type EffectiveYearUse = 'always' | 'unnamed' | 'undated'

/** A period takes precedence over dates. If no year is found, the calendar year of the last day is used. */
export function reportWindow(
  companyId: string,
  filters: WindowFilters,
  effectiveYearUse: EffectiveYearUse = 'always',
): ReportWindow {
  const { fiscalYearId, periodId } = filters
  const dateFrom = dayOf(filters.dateFrom)
  const dateTo = dayOf(filters.dateTo)
  const allYears = fiscalYearId === 'ALL'
  const period = findOwned<AccountingPeriod>('accounting_periods', companyId, periodId)
  const requestedYear = getFiscalYear(companyId, fiscalYearId || period?.fiscal_year_id || '')
  const usesEffectiveYear = { always: true, unnamed: !fiscalYearId, undated: !dateFrom && !dateTo }[
    effectiveYearUse
  ]
  const year = allYears
    ? undefined
    : (requestedYear ?? (usesEffectiveYear ? getEffectiveFiscalYear(companyId) : undefined))

  const calendar = (dateTo || getLocalDateString()).slice(0, 4)
  const yearStart = year?.start_date ?? `${calendar}-01-01`
  const yearEnd = year?.end_date ?? `${calendar}-12-31`
  const from = period?.start_date ?? (dateFrom || yearStart)
  const to = period?.end_date ?? (dateTo || yearEnd)
  assertInOrder(from, to)
  return { year, period, allYears, yearStart, yearEnd, from, to }
}

export function assertInOrder(from = '', to = from): void {
  if (to < from) throw new Refusal('تاريخ البداية يجب أن يسبق تاريخ النهاية.')
}

/** Reads a date from a request. Returns an empty text if it is missing, and refuses an invalid one. */
export function dayOf(given: string | null | undefined): string {
  const day = given?.trim() ?? ''
  if (day && !isRealDate(day))
    throw new Refusal(`التاريخ (${day.slice(0, 20)}) غير صحيح. الصيغة المطلوبة: YYYY-MM-DD.`)
  return day
}

/** Opening entries that only repeat earlier balances, if the window spans several years. */
export function repeatedIn(
  companyId: string,
  { allYears, yearStart, yearEnd, from, to }: ReportWindow,
): SqlClause | undefined {
  if (allYears) return repeatedOpenings(companyId)
  return from < yearStart || to > yearEnd ? repeatedOpenings(companyId, from) : undefined
}

export interface AccountMovements {
  opening: Movement
  period: Movement
}

/**
 * Each fiscal year starts at zero, so the opening balance contains only its own movements before the window.
 * Over all years, balance sheet accounts keep their whole history.
 */
export function openingAndPeriod(
  companyId: string,
  { allYears, yearStart, from, to }: ReportWindow,
  selection: EntrySelection,
): Map<string, AccountMovements> {
  const opening = new Map([
    ...(from > yearStart ? sumLines(companyId, { ...selection, from: yearStart, before: from }) : []),
    ...(allYears
      ? sumLines(companyId, { ...selection, before: from, accountTypes: ['ASSET', 'LIABILITY', 'EQUITY'] })
      : []),
  ])
  const period = sumLines(companyId, { ...selection, from, to })
  return new Map(
    [...new Set([...opening.keys(), ...period.keys()])].map((id) => [
      id,
      { opening: opening.get(id) ?? NO_MOVEMENT, period: period.get(id) ?? NO_MOVEMENT },
    ]),
  )
}
