import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import { issueMoves } from '../orders/issueReversal.ts'
import { TOLERANCE } from '../requests.ts'
import type { DateRange } from './filters.ts'

/** The share of a quantity that moved in the report's range of days. */
export interface ShareInRange {
  /** From 0 to 1. */
  share: number
  /** The last day in the range on which some of it moved. */
  day: string
}

interface Moved {
  production_order_id: string
  product_id: string
  quantity: number
  day: string
}

export const isInRange = ({ dateFrom, dateTo }: DateRange, day: string): boolean =>
  (!dateFrom || day >= dateFrom) && (!dateTo || day <= dateTo)

/**
 * If nothing has moved, the whole quantity counts for `startDay`, on which the order began or is planned to
 * begin.
 */
export function shareInRange(
  range: DateRange,
  moved: readonly Moved[],
  startDay: () => string,
): ShareInRange {
  let all = 0
  let found = 0
  let latest = ''
  for (const { quantity, day } of moved) {
    all += quantity
    if (!isInRange(range, day)) continue
    found += quantity
    if (day > latest) latest = day
  }
  if (all > TOLERANCE) return { share: found / all, day: latest }
  const day = startDay()
  return { share: isInRange(range, day) ? 1 : 0, day }
}

const byOrder = (moved: readonly Moved[]) =>
  Map.groupBy(moved, ({ production_order_id }) => production_order_id)

/**
 * Issues by order, less reversals. A reversal reduces its issue on the day of the issue, because the material
 * was never used.
 */
export const issuedFor = (companyId: string, orderIds: readonly string[]): Map<string, Moved[]> =>
  byOrder(
    issueMoves<Moved>(
      companyId,
      orderIds,
      'reference_id AS production_order_id, product_id, quantity - reversed AS quantity, day',
    ),
  )

export function receivedFrom(orderIds: readonly string[]): Map<string, Moved[]> {
  const { sql, params } = inList('production_order_id', orderIds)
  return byOrder(
    db.all<Moved>(
      `SELECT production_order_id, product_id, quantity,
         COALESCE(NULLIF(receipt_date, ''), SUBSTR(received_at, 1, 10)) AS day
       FROM production_finished_goods_receipts WHERE ${sql}`,
      ...params,
    ),
  )
}
