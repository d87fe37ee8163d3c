import { ensureColumns } from '../schema.ts'
import { rebuildStockDaysTable } from '../stockDays.ts'
import type { Migration } from './registry.ts'

export const v66: Migration = {
  version: 66,
  name: '066_stock_by_day',
  description: 'Stock of each product and warehouse by day',
  up(connection) {
    ensureColumns(connection, 'stock_moves', { stock_change: 'REAL' })
    rebuildStockDaysTable(connection)
  },
}
