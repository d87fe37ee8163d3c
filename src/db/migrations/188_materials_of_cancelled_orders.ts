import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v188: Migration = {
  version: 188,
  name: '188_materials_of_cancelled_orders',
  description: 'Marks materials that were in production until their order was cancelled',
  up(connection) {
    ensureColumns(connection, 'stock_moves', { was_away: 'INTEGER' })
    // Other reversals of issues correct a mistake. They are dated before the order was cancelled.
    connection.run(
      `UPDATE stock_moves AS back SET was_away = TRUE WHERE reference_type = 'PRODUCTION_REVERSAL' AND EXISTS (
         SELECT 1 FROM production_orders
         WHERE id = back.reference_id AND status = 'CANCELLED' AND ended_on = back.move_date)`,
    )
  },
}
