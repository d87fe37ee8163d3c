import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'

const TEXTS = [
  'fiscalYearId',
  'periodId',
  'dateFrom',
  'dateTo',
  'orderId',
  'productId',
  'finishedProductId',
  'rawMaterialId',
  'bomId',
  'warehouseId',
  'status',
  'category',
  'search',
  'movementType',
] as const
const FLAGS = ['shortageOnly', 'showZeroStock'] as const

/** What a page asks of a report. `ALL` as a year, a warehouse, a category or a status restricts nothing. */
export type ReportFilters = Record<(typeof TEXTS)[number], string | null> &
  Record<(typeof FLAGS)[number], boolean>

export function sentFilters(query: Readonly<Record<string, string | undefined>>): ReportFilters {
  const sent: Record<string, string | undefined> = {
    ...query,
    category: query.category || query.itemCategory,
  }
  return {
    ...Object.fromEntries(TEXTS.map((name) => [name, sent[name] || null])),
    ...Object.fromEntries(FLAGS.map((name) => [name, sent[name] === 'true'])),
  } as ReportFilters
}

/** What a filter holds its report to, or nothing. */
export const chosen = (value: string | null): string | undefined => {
  const text = value?.trim()
  return text && text !== 'ALL' ? text : undefined
}

/** A year as a filter names it. One that only the calendar knows has no id. */
export interface NamedYear {
  id?: string
  start_date: string
  end_date: string
}

/**
 * The year that a filter means: one of the company's by id or name, else the calendar year that stands in the text. Without
 * a filter it is the year in which the company works, and `ALL` is no year.
 */
export function resolveYear(companyId: string, filter: string | null): NamedYear | null {
  const named = filter?.trim()
  if (named === 'ALL') return null
  if (!named) return getEffectiveFiscalYear(companyId) ?? null
  const year = db.get<NamedYear>(
    `SELECT id, start_date, end_date FROM fiscal_years WHERE company_id = ? AND ? IN (id, name)
     ORDER BY id = ? DESC, start_date DESC`,
    companyId,
    named,
    named,
  )
  const [digits] = /\d{4}/.exec(named) ?? []
  return year ?? (digits ? { start_date: `${digits}-01-01`, end_date: `${digits}-12-31` } : null)
}

/** The days that a report covers. A missing one leaves its end open. */
export interface DateRange {
  dateFrom: string | null
  dateTo: string | null
}

/** The days that are asked for, as far as they lie in the year or period. Nothing may be left of them. */
export function resolveDateRange(companyId: string, filters: ReportFilters): DateRange {
  const { fiscalYearId, periodId } = filters
  const isPeriod = periodId && fiscalYearId?.trim() !== 'ALL'
  const bounds = isPeriod
    ? findOwned<NamedYear>('accounting_periods', companyId, periodId)
    : resolveYear(companyId, fiscalYearId)
  const [first, last] = [bounds?.start_date, bounds?.end_date]
  const [from, to] = [filters.dateFrom?.trim(), filters.dateTo?.trim()]
  return {
    dateFrom: (from && first && from < first ? first : from || first) || null,
    dateTo: (to && last && to > last ? last : to || last) || null,
  }
}
