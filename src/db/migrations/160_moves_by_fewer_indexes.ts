import type { Migration } from './registry.ts'

export const v160: Migration = {
  version: 160,
  name: '160_moves_by_fewer_indexes',
  description: 'Drops two redundant indexes of stock moves',
  up: (connection) => {
    for (const index of ['idx_stock_moves_prod_date', 'idx_stock_moves_documents'])
      connection.run(`DROP INDEX IF EXISTS ${index}`)
  },
}
