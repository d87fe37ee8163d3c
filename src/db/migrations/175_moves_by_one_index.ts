import type { Migration } from './registry.ts'

const INDEXES = [
  'idx_stock_moves_product',
  'idx_stock_moves_prod_year',
  'idx_stock_moves_last_move_number',
  'idx_stock_days_latest',
]

export const v175: Migration = {
  version: 175,
  name: '175_moves_by_one_index',
  description: 'Drops redundant indexes of stock moves and of the stock by day',
  up: (connection) => {
    for (const index of INDEXES) connection.run(`DROP INDEX IF EXISTS ${index}`)
  },
}
