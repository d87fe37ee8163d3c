import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { businessDate } from '../../http/dates.ts'
import type { RequestData } from '../../http/requestFields.ts'
import type { TradeSide } from '../sides.ts'
import { assertGoodsStillInStock, cancelReturn } from './cancelling.ts'
import { createReturn } from './creation.ts'
import { type ReturnAnswer, requireReturn } from './reading.ts'

/**
 * Replaces a wrong return by a new one. Goods of the old return may be sold already, and the new one may need goods
 * that the old one still holds, so the stock is checked only after both are written.
 */
export function replaceReturn(ctx: Ctx, side: TradeSide, id: string, data: RequestData): ReturnAnswer {
  const replaced = requireReturn(ctx.companyId, side, id)
  const replacing = db.transaction(() => {
    cancelReturn(ctx, side, id, 'تصحيح، وحل محله مردود آخر', {
      replacedOn: businessDate(data.return_date) ?? ctx.clientLocalDate,
      date: data.cancellation_date,
    })
    const returned = createReturn(ctx, side, data)
    assertGoodsStillInStock(side, replaced)
    ctx.setWrittenDay(returned.return_date)
    return returned.id
  })
  // Products have their new costs only after the transaction.
  return requireReturn(ctx.companyId, side, replacing)
}
