import { getEffectiveFiscalYear, resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { expectedByCount } from '../stock/days.ts'
import { heldIn, stockOfYear, storedHoldings } from '../stock/reading.ts'

/**
 * Returns the stock of each given product, in one warehouse or in all. The result equals that of
 * `availableStock`, but the fiscal year is looked up only once. With a `date` it is the quantity that can
 * leave the warehouse on that day, as in `availableOn`.
 */
export function stockOf(companyId: string, productIds: readonly string[], date?: string) {
  const year = getEffectiveFiscalYear(companyId, date && resolveFiscalYearIdForDate(companyId, date))
  const holdings = new Map(
    [...new Set(productIds)].map((productId) => [
      productId,
      year ? stockOfYear(companyId, year, { productId }) : storedHoldings(productId),
    ]),
  )
  return (productId: string, warehouseId?: string | null): number => {
    const held = heldIn(holdings.get(productId) ?? [], warehouseId)
    const expected =
      date && warehouseId ? expectedByCount(companyId, { productId, warehouseId }, date) : undefined
    return Math.max(held, expected ?? held)
  }
}
