/*
 * Drops the index before ensuring the table, because SQLite cannot change the columns of an index
 * that already exists.
 */
import { ensureTable } from '../schema.ts'
import { STOCK_DAYS } from '../stockDays.ts'
import type { Migration } from './registry.ts'

export const v97: Migration = {
  version: 97,
  name: '097_shelves_by_index',
  description: 'The index for the stock of a fiscal year also covers the quantities',
  up: (connection) => {
    connection.run('DROP INDEX IF EXISTS idx_stock_days_latest')
    ensureTable(connection, STOCK_DAYS)
  },
}
