import type { Migration } from './registry.ts'

export const v16: Migration = {
  version: 16,
  name: '016_restore_hierarchy_and_warehouse_integration',
  description: '',
  up() {},
}
