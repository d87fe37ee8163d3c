import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v67: Migration = {
  version: 67,
  name: '067_lots_of_stock_moves',
  description: 'The lot of each stock move, so that a reversal can return the goods to it',
  up: (connection) => ensureColumns(connection, 'stock_moves', { lot_id: 'TEXT' }),
}
