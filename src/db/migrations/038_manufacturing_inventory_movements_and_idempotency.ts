import type { Migration } from './registry.ts'

export const v38: Migration = {
  version: 38,
  name: '038_manufacturing_inventory_movements_and_idempotency',
  description: '',
  up() {},
}
