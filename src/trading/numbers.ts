import { countRows, nextFreeCode } from '../db/codes.ts'
import type { SqlClause } from '../db/sql.ts'

/** Documents that are counted over all years; their number only names the year: SR-2026-0107. */
export interface CountedDocuments {
  table: string
  column: string
  prefix: string
  /** Which rows of the table are counted, where not all of them are. */
  among?: SqlClause
}

/** The number of a document of this date. It counts on in a new year, and passes over numbers that are in use. */
export function nextByCount(
  companyId: string,
  { table, column, prefix, among }: CountedDocuments,
  date: string,
): string {
  const documents = countRows(table, companyId, among)
  return nextFreeCode({
    table,
    column,
    companyId,
    prefix: `${prefix}${date.slice(0, 4)}-`,
    digits: 4,
    first: documents + 1,
  })
}
