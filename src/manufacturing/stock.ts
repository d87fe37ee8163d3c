import { getEffectiveFiscalYear, resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { heldIn, keptHoldings, stockOfYear } from '../stock/reading.ts'

/**
 * What there is of several products, in one warehouse or in all: for each the same as `availableStock` says, but read
 * at once.
 */
export function stockOf(companyId: string, productIds: readonly string[], date?: string) {
  const year = getEffectiveFiscalYear(companyId, date && resolveFiscalYearIdForDate(companyId, date))
  const held = productIds.flatMap((productId) =>
    year
      ? stockOfYear(companyId, year, { productId })
      : keptHoldings(productId).map((holding) => ({ product_id: productId, ...holding })),
  )
  const ofProduct = Map.groupBy(held, ({ product_id }) => product_id)
  return (productId: string, warehouseId?: string | null): number =>
    heldIn(ofProduct.get(productId) ?? [], warehouseId)
}
