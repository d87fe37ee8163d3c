import type { Migration } from './registry.ts'

export const v26: Migration = {
  version: 26,
  name: '026_warehouse_subaccount_integration_and_remove_1200',
  description: '',
  up() {},
}
