import { ensureColumns, ensureIndexes } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v36: Migration = {
  version: 36,
  name: '036_manufacturing_product_classification_and_bom_foundation',
  description: 'Product types, and packaging notes of bills of materials',
  up(connection) {
    ensureColumns(connection, 'products', {
      item_type: "TEXT DEFAULT 'FINISHED_GOODS'",
      manufacturing_notes: 'TEXT',
    })
    ensureColumns(connection, 'boms', {
      is_active: 'INTEGER NOT NULL DEFAULT 1',
      packaging_notes: 'TEXT',
    })
    ensureColumns(connection, 'bom_items', { item_category: "TEXT DEFAULT 'MATERIAL'", notes: 'TEXT' })

    ensureIndexes(connection, {
      name: 'products',
      indexes: ['idx_products_item_type (company_id, item_type)'],
    })
    ensureIndexes(connection, {
      name: 'boms',
      indexes: ['idx_boms_fin_prod (company_id, finished_product_id)'],
    })
    ensureIndexes(connection, {
      name: 'bom_items',
      indexes: ['idx_bom_items_bom (bom_id)', 'idx_bom_items_raw (raw_material_id)'],
    })
  },
}
