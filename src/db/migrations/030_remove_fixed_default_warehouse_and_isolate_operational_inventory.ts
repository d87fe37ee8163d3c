import type { Migration } from './registry.ts'

export const v30: Migration = {
  version: 30,
  name: '030_remove_fixed_default_warehouse_and_isolate_operational_inventory',
  description: '',
  up() {},
}
