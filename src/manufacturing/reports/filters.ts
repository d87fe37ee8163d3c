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

/** The filters that a page sends. `ALL` as a year, warehouse, category or status means no restriction. */
export type ReportFilters = Record<(typeof TEXTS)[number], string | null> &
  Record<(typeof FLAGS)[number], boolean>

export function readFilters(query: Readonly<Record<string, string | undefined>>): ReportFilters {
  const sent: Record<string, string | undefined> = {
    ...query,
    category: query.category || query.itemCategory,
  }
  return {
    ...Object.fromEntries(TEXTS.map((name) => [name, sent[name] || null])),
    ...Object.fromEntries(FLAGS.map((name) => [name, sent[name] === 'true'])),
  } as ReportFilters
}

/** The value of a filter, or undefined if it restricts nothing. */
export const filterValue = (value: string | null): string | undefined => {
  const text = value?.trim()
  return text && text !== 'ALL' ? text : undefined
}

/** A year named by a filter. A calendar year that is no fiscal year of the company has no id. */
export interface NamedYear {
  id?: string
  start_date: string
  end_date: string
}

/**
 * The company's fiscal year with this id or name, otherwise the calendar year that the text contains. Without
 * a filter the effective fiscal year; null for `ALL`.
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

/** Inclusive; null leaves that end open. */
export interface DateRange {
  dateFrom: string | null
  dateTo: string | null
}

/** The requested days, limited to the year or period. The result may contain no day at all. */
export function resolveDateRange(companyId: string, filters: ReportFilters): DateRange {
  const { fiscalYearId, periodId } = filters
  const isPeriod = periodId && fiscalYearId?.trim() !== 'ALL'
  const bounds = isPeriod
    ? findOwned<NamedYear>('accounting_periods', companyId, periodId)
    : resolveYear(companyId, fiscalYearId)
  const first = bounds?.start_date
  const last = bounds?.end_date
  const from = filters.dateFrom?.trim()
  const to = filters.dateTo?.trim()
  return {
    dateFrom: (from && first && from < first ? first : from || first) || null,
    dateTo: (to && last && to > last ? last : to || last) || null,
  }
}
