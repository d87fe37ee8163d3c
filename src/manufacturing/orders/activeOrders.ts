import type { SqlClause } from '../../db/sql.ts'
import { and } from '../../db/sql.ts'
import { MOVE_DATE } from '../../ledger/fiscal/context.ts'

/** Inclusive; a missing day leaves that end open. */
interface Days {
  dateFrom?: string | null
  dateTo?: string | null
}

/** SQL for the day on which an order starts. */
export const startDateSql = (orders: string): string =>
  `COALESCE(NULLIF(${orders}.start_date, ''), NULLIF(${orders}.planned_start_date, ''), SUBSTR(${orders}.created_at, 1, 10))`

/**
 * Orders that were active on any day of a range; one that is active over New Year belongs to both years.
 * Stock moves count as activity even before the start date and after the end date. A draft counts until its
 * end date.
 */
export function activeWithin({ dateFrom, dateTo }: Days, orders = 'own'): SqlClause {
  const start = startDateSql(orders)
  const moved = (when: '<=' | '>=') =>
    `EXISTS (SELECT 1 FROM stock_moves move WHERE move.company_id = ${orders}.company_id
      AND move.reference_id = ${orders}.id AND ${MOVE_DATE('move')} ${when} ?)`
  return and(
    dateTo ? { sql: `${start} <= ? OR ${moved('<=')}`, params: [dateTo, dateTo] } : undefined,
    dateFrom
      ? {
          sql: `${start} >= ? OR ${orders}.status IN ('RELEASED', 'IN_PROGRESS', 'PARTIALLY_COMPLETED')
            OR ${orders}.status = 'DRAFT' AND ${orders}.end_date >= ? OR ${moved('>=')}`,
          params: [dateFrom, dateFrom, dateFrom],
        }
      : undefined,
  )
}

/**
 * The orders listed in a fiscal year: those active in it, those entered by its end that start later, and all
 * drafts entered by its end, because they can still be released.
 */
export function ordersOfYear(
  { start_date, end_date }: Record<'start_date' | 'end_date', string>,
  orders: string,
): SqlClause {
  const { sql, params } = activeWithin({ dateFrom: start_date, dateTo: end_date }, orders)
  const created = `SUBSTR(${orders}.created_at, 1, 10)`
  return {
    sql: `${sql} OR ${created} <= ? AND (${startDateSql(orders)} > ? OR ${orders}.status = 'DRAFT')`,
    params: [...params, end_date, end_date],
  }
}
