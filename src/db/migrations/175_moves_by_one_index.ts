import type { Migration } from './registry.ts'

export const v175: Migration = {
  version: 175,
  name: '175_moves_by_one_index',
  description: 'One index finds the moves of a product, and one its shelves, where there were two for each',
  up: (connection) => {
    for (const index of ['idx_stock_moves_product', 'idx_stock_moves_prod_year', 'idx_stock_days_latest'])
      connection.run(`DROP INDEX IF EXISTS ${index}`)
  },
}
