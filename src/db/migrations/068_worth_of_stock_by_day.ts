import { rebuildStockDaysTable } from '../stockDays.ts'
import type { Migration } from './registry.ts'

export const v68: Migration = {
  version: 68,
  name: '068_worth_of_stock_by_day',
  description: 'Value of the stock by day, so that reports need not read all earlier moves',
  up: rebuildStockDaysTable,
}
