import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v186: Migration = {
  version: 186,
  name: '186_ends_of_orders',
  description: 'The business date on which a production order was closed or cancelled',
  up(connection) {
    ensureColumns(connection, 'production_orders', { ended_on: 'TEXT' })
    // Closing and cancelling write the last journal entry of an order. Without a ledger, only the time of entry is known.
    connection.exec(`
      UPDATE production_orders AS own SET ended_on = COALESCE(
        (SELECT date FROM journal_entries
         WHERE company_id = own.company_id AND reference_id = own.id AND reference_type = 'PRODUCTION_ORDER'
         ORDER BY rowid DESC LIMIT 1),
        SUBSTR(COALESCE(cancelled_at, completed_at, updated_at), 1, 10))
      WHERE status = 'CANCELLED'
        OR EXISTS (SELECT 1 FROM production_cost_variances WHERE production_order_id = own.id)`)
  },
}
