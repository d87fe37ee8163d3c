import { wholeNumber } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { inList, type Page, type SqlClause } from '../db/sql.ts'
import { buildDateColumnFyClause, getEffectiveFiscalYear } from '../ledger/fiscal/context.ts'

/** What a page or another program sends of a document. */
export type Data = Readonly<Record<string, unknown>>

/** The filters of a list, as they stand in the address. */
export type Filters = Readonly<Record<string, string | undefined>>

/** Whether a new document is to go into the books at once, and not to be kept as a draft first. */
export const postsAtOnce = (data: Data): boolean =>
  Boolean(data.auto_post || data.post_immediately || data.post_now) || data.status === 'POSTED'

/** Holds a list to the fiscal year that is named, or worked in. Whoever names dates wants all years. */
export function fiscalScope(
  companyId: string,
  { fiscalYearId, ...filters }: Filters,
  column: string,
  dates: readonly string[] = ['dateFrom', 'dateTo'],
): SqlClause | undefined {
  if (dates.some((date) => filters[date])) return undefined
  return buildDateColumnFyClause(getEffectiveFiscalYear(companyId, fiscalYearId), column)
}

/** Any of the states that are listed with commas between them. */
export function statusIn(column: string, list: string | undefined): SqlClause | undefined {
  const states = textOf(list).split(',').map(textOf).filter(Boolean)
  return states.length > 0 ? inList(column, states) : undefined
}

/** How many rows to skip and how many to give: `usual` where no sensible number is said, and never more than `most`. */
export const paging = ({ limit, offset }: Filters, usual: number, most: number): Required<Page> => ({
  limit: Math.min(most, Math.max(1, wholeNumber(limit) || usual)),
  offset: Math.max(0, wholeNumber(offset) ?? 0),
})
