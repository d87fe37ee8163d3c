import { COMPANY, ensureColumns, ensureTable, NOW } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v39: Migration = {
  version: 39,
  name: '039_production_costing_and_allocations',
  description: 'Costs charged to production orders',
  up(connection) {
    const orderColumns = { packaging_cost: 'REAL DEFAULT 0.0', other_direct_cost: 'REAL DEFAULT 0.0' }
    ensureColumns(connection, 'production_orders', orderColumns, 'log')
    ensureTable(connection, {
      name: 'production_cost_allocations',
      columns: `id TEXT PRIMARY KEY,
        ${COMPANY},
        production_order_id TEXT NOT NULL REFERENCES production_orders(id) ON DELETE CASCADE,
        cost_type TEXT NOT NULL,
        description TEXT,
        quantity REAL DEFAULT 1.0,
        rate REAL DEFAULT 0.0,
        amount REAL NOT NULL,
        cost_center_id TEXT REFERENCES cost_centers(id),
        journal_entry_id TEXT REFERENCES journal_entries(id),
        notes TEXT,
        allocated_by TEXT REFERENCES users(id),
        created_at ${NOW}`,
      indexes: ['idx_prod_cost_alloc_order (production_order_id)', 'idx_prod_cost_alloc_type (cost_type)'],
    })
  },
}
