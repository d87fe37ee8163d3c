import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v67: Migration = {
  version: 67,
  name: '067_lots_of_stock_moves',
  description: 'The lot that a stock move takes goods from, so that it can give them back',
  up: (connection) => ensureColumns(connection, 'stock_moves', { lot_id: 'TEXT' }),
}
