import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v203: Migration = {
  version: 203,
  name: '203_purposes_of_warehouse_documents',
  description: 'Why goods were received or issued, as chosen by the user',
  up(connection) {
    ensureColumns(connection, 'warehouse_documents', { purpose: 'TEXT' })
  },
}
