/** Reads what the requests of trading have in common, such as the filters of lists. */
import { wholeNumber } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { inList, type Page, type SqlClause } from '../db/sql.ts'
import type { RequestData } from '../http/requestFields.ts'
import { buildDateColumnFyClause, getEffectiveFiscalYear } from '../ledger/fiscal/context.ts'

/** The query parameters of a list. */
export type Filters = Readonly<Record<string, string | undefined>>

/** Whether a new document is to be posted at once. */
export const postsAtOnce = (data: RequestData): boolean =>
  Boolean(data.auto_post || data.post_immediately || data.post_now) || data.status === 'POSTED'

/** Limits a list to the given fiscal year, by default the viewed one. A date filter searches all years. */
export function fiscalScope(
  companyId: string,
  { fiscalYearId, ...filters }: Filters,
  column: string,
  dates: readonly string[] = ['dateFrom', 'dateTo'],
): SqlClause | undefined {
  if (dates.some((date) => filters[date])) return undefined
  return buildDateColumnFyClause(getEffectiveFiscalYear(companyId, fiscalYearId), column)
}

/** The condition for any of several statuses, separated by commas. */
export function statusIn(column: string, list: string | undefined): SqlClause | undefined {
  const states = textOf(list).split(',').map(textOf).filter(Boolean)
  return states.length > 0 ? inList(column, states) : undefined
}

/** Limit and offset of a page. */
export const paging = (
  { limit, offset }: Filters,
  defaultLimit: number,
  maxLimit: number,
): Required<Page> => ({
  limit: Math.min(maxLimit, Math.max(1, wholeNumber(limit) || defaultLimit)),
  offset: Math.max(0, wholeNumber(offset) ?? 0),
})
