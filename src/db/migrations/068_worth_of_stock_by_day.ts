import { ensureColumns } from '../schema.ts'
import { reckonStockDays } from '../stockDays.ts'
import type { Migration } from './registry.ts'

export const v68: Migration = {
  version: 68,
  name: '068_worth_of_stock_by_day',
  description: 'What the goods of each day were worth, so that reports need not follow all moves before it',
  up(connection) {
    ensureColumns(connection, 'stock_days', {
      worth_in_year: 'REAL NOT NULL DEFAULT 0',
      uncosted_in_year: 'REAL NOT NULL DEFAULT 0',
    })
    reckonStockDays(connection)
  },
}
