import { AMOUNT, ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v104: Migration = {
  version: 104,
  name: '104_materials_in_goods',
  description: 'The part of the material costs of production orders that has gone into finished goods',
  up(connection) {
    ensureColumns(connection, 'production_material_issues', { used_cost: AMOUNT })
    // Until now, a receipt took the same share of all costs: its part of the quantity that
    // was still to be produced.
    connection.exec(`
      UPDATE production_material_issues AS line SET used_cost = total_cost * share
      FROM (
        SELECT id, MIN(1, produced_quantity / target_quantity) AS share FROM production_orders
        WHERE status = 'PARTIALLY_COMPLETED' AND target_quantity > 0
      ) own WHERE own.id = production_order_id AND issued_quantity > 0 AND used_cost = 0`)
  },
}
