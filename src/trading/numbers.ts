import { countRows, nextFreeCode } from '../db/codes.ts'
import type { SqlClause } from '../db/sql.ts'

/** Documents numbered continuously over all years. The year in the number only shows their date: SR-2026-0107. */
export interface DocumentSeries {
  table: string
  column: string
  prefix: string
  /** Restricts which rows of the table are counted. */
  among?: SqlClause
}

/** The next free number for a document of this date. */
export function nextNumberInSeries(
  companyId: string,
  { table, column, prefix, among }: DocumentSeries,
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
