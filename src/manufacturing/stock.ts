import { and, inList } from '../db/sql.ts'
import {
  buildStockMoveFyClause,
  getEffectiveFiscalYear,
  resolveFiscalYearIdForDate,
} from '../ledger/fiscal/context.ts'
import { COUNTED_MOVES, heldIn, keptHoldings, stockQuantities } from '../stock/reading.ts'

/**
 * What there is of several products, in one warehouse or in all: for each the same as `availableStock` says, but read
 * at once.
 */
export function stockOf(companyId: string, productIds: readonly string[], date?: string) {
  const year = getEffectiveFiscalYear(companyId, date && resolveFiscalYearIdForDate(companyId, date))
  const held = year
    ? stockQuantities(
        and(
          inList('sm.product_id', productIds),
          { sql: '+sm.company_id = ?', params: [companyId] },
          buildStockMoveFyClause(year),
          { sql: COUNTED_MOVES('sm'), params: [] },
        ),
      )
    : productIds.flatMap((id) => keptHoldings(id).map((holding) => ({ product_id: id, ...holding })))
  const ofProduct = Map.groupBy(held, ({ product_id }) => product_id)
  return (productId: string, warehouseId?: string | null): number =>
    heldIn(ofProduct.get(productId) ?? [], warehouseId)
}
