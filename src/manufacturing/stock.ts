import { getEffectiveFiscalYear, resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { expectedByCount } from '../stock/days.ts'
import { heldIn, keptHoldings, stockOfYear } from '../stock/reading.ts'

/**
 * What there is of several products, in one warehouse or in all: for each the same as `availableStock` says, but the
 * year is found only once. A product may be named more than once. With a `date` it is what can leave a warehouse on that
 * day, as `availableOn` says.
 */
export function stockOf(companyId: string, productIds: readonly string[], date?: string) {
  const year = getEffectiveFiscalYear(companyId, date && resolveFiscalYearIdForDate(companyId, date))
  const holdings = new Map(
    [...new Set(productIds)].map((productId) => [
      productId,
      year ? stockOfYear(companyId, year, { productId }) : keptHoldings(productId),
    ]),
  )
  return (productId: string, warehouseId?: string | null): number => {
    const held = heldIn(holdings.get(productId) ?? [], warehouseId)
    const expected =
      date && warehouseId ? expectedByCount(companyId, { productId, warehouseId }, date) : undefined
    return Math.max(held, expected ?? held)
  }
}
