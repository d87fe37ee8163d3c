import { rebuildStockDaysTable } from '../stockDays.ts'
import type { Migration } from './registry.ts'

export const v68: Migration = {
  version: 68,
  name: '068_worth_of_stock_by_day',
  description: 'What the goods of each day were worth, so that reports need not follow all moves before it',
  up: rebuildStockDaysTable,
}
