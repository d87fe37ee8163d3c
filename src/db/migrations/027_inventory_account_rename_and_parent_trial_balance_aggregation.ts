import type { Migration } from './registry.ts'

export const v27: Migration = {
  version: 27,
  name: '027_inventory_account_rename_and_parent_trial_balance_aggregation',
  description: '',
  up() {},
}
