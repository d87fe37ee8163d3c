import { AMOUNT, COMPANY, ensureColumns, ensureTable, NOW, type Table } from '../schema.ts'
import type { Migration } from './registry.ts'

const ORDER = 'production_order_id TEXT NOT NULL REFERENCES production_orders(id) ON DELETE CASCADE'
const PRODUCT = 'product_id TEXT NOT NULL REFERENCES products(id)'
const TO_USER = 'TEXT REFERENCES users(id)'

const RECOVERY = { is_recoverable: 'INTEGER', recoverable_value: 'REAL' }

const TABLES: readonly Table[] = [
  {
    // The response to each posting by its key, so that a repeated request gets the first response again.
    name: 'manufacturing_idempotency_keys',
    columns: `id TEXT PRIMARY KEY,
      ${COMPANY},
      idempotency_key TEXT NOT NULL,
      operation_type TEXT NOT NULL,
      reference_id TEXT,
      result_payload TEXT,
      created_at ${NOW}`,
    uniqueIndexes: ['idx_mfg_idempotency (company_id, idempotency_key, operation_type)'],
  },
  {
    name: 'production_material_returns',
    columns: `id TEXT PRIMARY KEY,
      ${COMPANY},
      ${ORDER},
      warehouse_id TEXT NOT NULL REFERENCES warehouses(id),
      ${PRODUCT},
      quantity REAL NOT NULL,
      unit_cost ${AMOUNT},
      total_cost ${AMOUNT},
      stock_move_id TEXT,
      notes TEXT,
      returned_by ${TO_USER},
      returned_at ${NOW}`,
    indexes: [
      'idx_prod_mat_returns_order (production_order_id)',
      'idx_prod_mat_returns_prod (product_id)',
      'idx_prod_mat_returns_wh (warehouse_id)',
    ],
  },
  {
    name: 'production_scrap_logs',
    columns: `id TEXT PRIMARY KEY,
      ${COMPANY},
      ${ORDER},
      ${PRODUCT},
      quantity REAL NOT NULL,
      scrap_cost ${AMOUNT},
      reason TEXT,
      notes TEXT,
      reported_by ${TO_USER},
      is_recoverable ${RECOVERY.is_recoverable},
      recoverable_value ${RECOVERY.recoverable_value},
      created_at ${NOW}`,
    indexes: ['idx_prod_scrap_order (production_order_id)', 'idx_prod_scrap_prod (product_id)'],
  },
]

export const v38: Migration = {
  version: 38,
  name: '038_manufacturing_inventory_movements_and_idempotency',
  description: 'Idempotent production postings; returned material, scrap and rejected goods',
  up(connection) {
    const receiptColumns = { rejected_quantity: 'REAL DEFAULT 0.0' }
    ensureColumns(connection, 'production_finished_goods_receipts', receiptColumns, 'log')
    for (const table of TABLES) ensureTable(connection, table)
    ensureColumns(connection, 'production_scrap_logs', RECOVERY)
  },
}
