import { AMOUNT, COMPANY, ensureColumns, ensureIndexes, ensureTable, NOW } from '../schema.ts'
import type { Migration } from './registry.ts'

const TO_USER = 'TEXT REFERENCES users(id)'

export const v37: Migration = {
  version: 37,
  name: '037_manufacturing_production_order_lifecycle_and_requirements',
  description: 'Lifecycle and material consumption of production orders, receipts of finished goods',
  up(connection) {
    const orderColumns = {
      released_at: 'TEXT',
      released_by: TO_USER,
      started_at: 'TEXT',
      completed_at: 'TEXT',
      cancelled_at: 'TEXT',
      cancelled_by: TO_USER,
      cancellation_reason: 'TEXT',
      destination_warehouse_id: 'TEXT REFERENCES warehouses(id)',
      planned_start_date: 'TEXT',
      planned_completion_date: 'TEXT',
    }
    ensureColumns(connection, 'production_orders', orderColumns, 'log')
    const issueColumns = { consumed_quantity: AMOUNT, notes: 'TEXT', updated_at: 'TEXT' }
    ensureColumns(connection, 'production_material_issues', issueColumns, 'log')

    ensureTable(connection, {
      name: 'production_finished_goods_receipts',
      columns: `id TEXT PRIMARY KEY,
        ${COMPANY},
        production_order_id TEXT NOT NULL REFERENCES production_orders(id) ON DELETE CASCADE,
        warehouse_id TEXT NOT NULL REFERENCES warehouses(id),
        product_id TEXT NOT NULL REFERENCES products(id),
        quantity REAL NOT NULL,
        unit_cost ${AMOUNT},
        total_cost ${AMOUNT},
        lot_number TEXT,
        notes TEXT,
        received_by ${TO_USER},
        received_at ${NOW}`,
      indexes: [
        'idx_prod_fg_receipts_order (production_order_id)',
        'idx_prod_fg_receipts_prod (product_id)',
        'idx_prod_fg_receipts_wh (warehouse_id)',
      ],
    })
    ensureIndexes(connection, {
      name: 'production_orders',
      indexes: [
        'idx_prod_orders_status (company_id, status)',
        'idx_prod_orders_dates (company_id, start_date)',
        'idx_prod_orders_source_wh (source_warehouse_id)',
        'idx_prod_orders_dest_wh (warehouse_id)',
      ],
    })
  },
}
