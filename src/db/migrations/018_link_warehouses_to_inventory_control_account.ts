import type { Migration } from './registry.ts'

export const v18: Migration = {
  version: 18,
  name: '018_link_warehouses_to_inventory_control_account',
  description: '',
  up() {},
}
