import { ensureColumns, ensureTable } from '../schema.ts'
import { reckonStockDays, STOCK_DAYS } from '../stockDays.ts'
import type { Migration } from './registry.ts'

export const v66: Migration = {
  version: 66,
  name: '066_stock_by_day',
  description: 'What there is of each product in each warehouse, kept by day',
  up(connection) {
    ensureColumns(connection, 'stock_moves', {
      stock_change: 'REAL',
      is_swallowed: 'INTEGER NOT NULL DEFAULT 0',
    })
    ensureTable(connection, STOCK_DAYS)
    reckonStockDays(connection)
  },
}
