import type { Ctx } from '../http/context.ts'
import { getEffectiveFiscalYear, resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { bringInAtCost } from '../stock/cost.ts'
import { countedOf, placeOfUndoing } from '../stock/days.ts'
import { heldIn, keptHoldings, stockOfYear } from '../stock/reading.ts'
import { type NewStockMove, type WrittenStockMove, writeStockMove } from '../stock/writer.ts'

/**
 * What there is of several products, in one warehouse or in all: for each the same as `availableStock` says, but the
 * year is found only once. A product may be named more than once.
 */
export function stockOf(companyId: string, productIds: readonly string[], date?: string) {
  const year = getEffectiveFiscalYear(companyId, date && resolveFiscalYearIdForDate(companyId, date))
  const holdings = new Map(
    [...new Set(productIds)].map((productId) => [
      productId,
      year ? stockOfYear(companyId, year, { productId }) : keptHoldings(productId),
    ]),
  )
  return (productId: string, warehouseId?: string | null): number =>
    heldIn(holdings.get(productId) ?? [], warehouseId)
}

/**
 * Brings what production has made, or gives back, to a shelf. It is averaged with what lies there: materials that cost
 * something else by now would bring a gain or a loss with them.
 */
export function bringIn(
  ctx: Ctx,
  goods: Omit<NewStockMove, 'companyId' | 'type' | 'warehouseId' | 'createdBy'> & {
    warehouseId: string | null
  },
): WrittenStockMove {
  const { companyId, user } = ctx
  const { date } = placeOfUndoing(companyId, goods.undoes, goods.date) ?? goods
  bringInAtCost(ctx, { ...goods, counted: countedOf(companyId, [goods], date) })
  return writeStockMove({ ...goods, companyId, type: 'IN', createdBy: user.id })
}
