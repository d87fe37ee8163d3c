import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import { issueMoves } from '../orders/reversal.ts'
import { TOLERANCE } from '../requests.ts'
import type { DateRange } from './filters.ts'

/** What of something falls on the days of a report. */
export interface Part {
  /** 1 for all of it. */
  share: number
  /** The latest of the days on which that has moved. */
  day: string
}

/** A quantity of a product that has moved for an order. */
interface Moved {
  production_order_id: string
  product_id: string
  quantity: number
  day: string
}

export const isIn = ({ dateFrom, dateTo }: DateRange, day: string): boolean =>
  (!dateFrom || day >= dateFrom) && (!dateTo || day <= dateTo)

/** What has not moved belongs to the day on which its order has begun, or is to. */
export function partIn(range: DateRange, moved: readonly Moved[], begun: () => string): Part {
  let [all, found, latest] = [0, 0, '']
  for (const { quantity, day } of moved) {
    all += quantity
    if (!isIn(range, day)) continue
    found += quantity
    if (day > latest) latest = day
  }
  if (all > TOLERANCE) return { share: found / all, day: latest }
  const day = begun()
  return { share: isIn(range, day) ? 1 : 0, day }
}

const byOrder = (moved: readonly Moved[]) =>
  Map.groupBy(moved, ({ production_order_id }) => production_order_id)

/** What orders have been issued. What came back was never used, and so counts for the day on which it had left. */
export const issuedFor = (companyId: string, orderIds: readonly string[]): Map<string, Moved[]> =>
  byOrder(
    issueMoves<Moved>(
      companyId,
      orderIds,
      'reference_id AS production_order_id, product_id, quantity - reversed AS quantity, day',
    ),
  )

/** What has been received of them. */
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
