import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

/** Each new column with the older one whose values it takes over. */
const COSTS = Object.entries({
  actual_material_cost: 'material_cost',
  actual_labor_cost: 'labor_cost',
  actual_overhead_cost: 'overhead_cost',
  actual_machine_cost: 'machine_cost',
  actual_scrap_cost: 'scrap_cost',
  final_unit_cost: 'unit_cost',
  total_actual_cost: 'total_cost',
})

export const v63: Migration = {
  version: 63,
  name: '063_production_order_authoritative_actual_costs',
  description: 'Actual costs of production orders',
  up(connection) {
    const columns = COSTS.map(([actual]) => [actual, 'REAL DEFAULT 0.0'])
    ensureColumns(connection, 'production_orders', Object.fromEntries(columns))
    const copies = COSTS.map(([actual, older]) => `${actual} = COALESCE(${older}, 0.0)`)
    connection.run(
      `UPDATE production_orders SET ${copies.join(', ')} WHERE total_actual_cost = 0 AND total_cost > 0`,
    )
  },
}
