import { ensureTable } from '../schema.ts'
import { STOCK_FRACTIONS } from '../stockDays.ts'
import type { Migration } from './registry.ts'

export const v77: Migration = {
  version: 77,
  name: '077_fractions_of_stock',
  description: 'What rounding has left between the goods in stock and their inventory accounts',
  up: (connection) => ensureTable(connection, STOCK_FRACTIONS),
}
