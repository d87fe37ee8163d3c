import { db } from '../../db/connections.ts'
import { and, equal } from '../../db/sql.ts'
import { MOVE_DATE } from '../../db/stockDays.ts'
import { foldStock, heldIn, readMoves, type StockQuantity, stockOfYear } from '../../stock/reading.ts'
import { filterValue, type NamedYear, resolveYear } from './filters.ts'
import type { ReportRun } from './run.ts'

export interface Warehouse {
  id: string
  name: string
}

/** All active warehouses, or the filtered one if it is active. */
export function activeWarehouses({ companyId, filters }: ReportRun): Warehouse[] {
  const { sql, params } = and(
    { sql: 'company_id = ? AND is_active = 1', params: [companyId] },
    equal('id', filterValue(filters.warehouseId)),
  )
  return db.all<Warehouse>(`SELECT id, name FROM warehouses WHERE ${sql} ORDER BY name`, ...params)
}

type Holding = Pick<StockQuantity, 'product_id' | 'warehouse_id' | 'quantity'>

/**
 * Returns the stock of a product in the filtered year, in one warehouse or in all. Without a year it is the
 * current stock.
 */
export function stockInYear({
  companyId,
  filters,
}: ReportRun): (productId: string, warehouseId?: string) => number {
  const holdings = Map.groupBy(
    holdingsOf(companyId, resolveYear(companyId, filters.fiscalYearId)),
    ({ product_id }) => product_id,
  )
  return (productId, warehouseId) => heldIn(holdings.get(productId) ?? [], warehouseId)
}

function holdingsOf(companyId: string, year: NamedYear | null): Holding[] {
  if (year?.id) return stockOfYear(companyId, { id: year.id })
  if (year) return stockMovedIn(companyId, year)
  return db.all<Holding>(
    'SELECT product_id, warehouse_id, quantity FROM warehouse_stock WHERE company_id = ?',
    companyId,
  )
}

/** For a calendar year that is no fiscal year: the sum of its stock moves. */
function stockMovedIn(companyId: string, { start_date, end_date }: NamedYear): Holding[] {
  const moves = readMoves(companyId, {
    sql: `${MOVE_DATE('sm')} BETWEEN ? AND ?`,
    params: [start_date, end_date],
  })
  const warehouseIds = new Set(moves.flatMap((move) => [move.warehouse_id, move.destination_warehouse_id]))
  return [...warehouseIds].flatMap((warehouse_id) =>
    warehouse_id
      ? [...foldStock(moves, { warehouseId: warehouse_id })].map(([product_id, quantity]) => ({
          product_id,
          warehouse_id,
          quantity,
        }))
      : [],
  )
}
