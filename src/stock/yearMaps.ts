import { numberOrZero, round } from '../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import type { FiscalYear } from '../ledger/fiscal/context.ts'
import { stockOfYear } from './reading.ts'
import { withCostsOfYear } from './yearCosts.ts'

export interface WarehouseStats {
  products_count: number
  total_stock_quantity: number
  /** At the costs of the same fiscal year. */
  stock_valuation: number
}

/** The balance of each product that has moved in a fiscal year, in one warehouse or in all. */
export function computeProductStockMapForFy(
  companyId: string,
  year: FiscalYear,
  warehouseId?: string | null,
): Map<string, number> {
  const balances = new Map<string, number>()
  for (const { product_id, quantity } of stockOfYear(companyId, year, { warehouseId }))
    balances.set(product_id, (balances.get(product_id) ?? 0) + quantity)
  return new Map([...balances].map(([productId, quantity]) => [productId, round(quantity, 4)]))
}

/** Figures for each warehouse in a fiscal year, by warehouse id. */
export function computeWarehouseStatsMapForFy(
  companyId: string,
  year: FiscalYear,
): Map<string, WarehouseStats> {
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const costs = productCosts(companyId, year)
  const stats = new Map<string, WarehouseStats>()
  for (const held of stockOfYear(companyId, year)) {
    const cost = costs.get(held.product_id)
    if (!held.warehouse_id || cost === undefined) continue
    const quantity = round(held.quantity, 4)
    const before = stats.get(held.warehouse_id)
    stats.set(held.warehouse_id, {
      products_count: (before?.products_count ?? 0) + (quantity > 0.0001 ? 1 : 0),
      total_stock_quantity: round((before?.total_stock_quantity ?? 0) + quantity, 4),
      stock_valuation: round((before?.stock_valuation ?? 0) + quantity * cost, decimals),
    })
  }
  return stats
}

function productCosts(companyId: string, year: FiscalYear): Map<string, number> {
  const rows = db.all<{ id: string; cost_price: unknown }>(
    'SELECT id, cost_price FROM products WHERE company_id = ?',
    companyId,
  )
  return new Map(withCostsOfYear(year, rows).map(({ id, cost_price }) => [id, numberOrZero(cost_price)]))
}
