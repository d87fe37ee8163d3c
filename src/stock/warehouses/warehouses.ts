import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { Refusal } from '../../http/refusal.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { computeWarehouseStatsMapForFy } from '../yearMaps.ts'

export interface Warehouse {
  id: string
  company_id: string
  branch_id: string | null
  code: string
  name: string
  location: string
  is_default: number
  is_active: number
  /** The inventory account for its goods. */
  account_id: string | null
  created_at: string
  updated_at: string
}

export interface NamedWarehouse extends Warehouse {
  branch_name: string | null
  account_code: string | null
  account_name: string | null
}

interface Statistics {
  /** The number of products with a quantity above zero. */
  products_count: number
  total_stock_quantity: number
}

export type WarehouseAnswer = NamedWarehouse & Statistics

/** Refuses a deactivated warehouse. */
export function assertActiveWarehouse(warehouse: Warehouse | undefined): void {
  if (warehouse && !warehouse.is_active)
    throw new Refusal(`المستودع (${warehouse.name}) غير مفعّل. اختر مستودعاً آخر، أو أعد تفعيله أولاً.`)
}

/** The warehouses of a company, the default one first. */
export function getWarehouses(companyId: string): WarehouseAnswer[] {
  const statistics = statisticsOf(companyId)
  return namedWarehouses(companyId).map((warehouse) => {
    const { products_count = 0, total_stock_quantity = 0 } = statistics.get(warehouse.id) ?? {}
    return { ...warehouse, products_count, total_stock_quantity }
  })
}

/** Includes statistics. Use `findOwned` if the row alone is enough. */
export const getWarehouse = (companyId: string, id: string): WarehouseAnswer | undefined =>
  getWarehouses(companyId).find((warehouse) => warehouse.id === id)

export function namedWarehouses(companyId: string): NamedWarehouse[] {
  return db.all<NamedWarehouse>(
    `SELECT warehouse.*, branch.name AS branch_name, account.code AS account_code, account.name_ar AS account_name
     FROM warehouses warehouse
     LEFT JOIN branches branch ON branch.id = warehouse.branch_id
     LEFT JOIN accounts account ON account.id = warehouse.account_id
     WHERE warehouse.company_id = ? ORDER BY warehouse.is_default DESC, warehouse.name`,
    companyId,
  )
}

/** Figures of each warehouse in the viewed fiscal year; over all years if the company has none. */
function statisticsOf(companyId: string): Map<string, Statistics> {
  const year = getEffectiveFiscalYear(companyId)
  if (year) return computeWarehouseStatsMapForFy(companyId, year)
  const held = db.all<Statistics & { warehouse_id: string }>(
    `SELECT warehouse_id, SUM(quantity > 0) AS products_count, TOTAL(quantity) AS total_stock_quantity
     FROM warehouse_stock WHERE company_id = ? GROUP BY warehouse_id`,
    companyId,
  )
  return new Map(
    held.map(({ warehouse_id, products_count, total_stock_quantity }) => [
      warehouse_id,
      { products_count, total_stock_quantity: round(total_stock_quantity, 4) },
    ]),
  )
}
