import type { Migration } from './registry.ts'

export const v29: Migration = {
  version: 29,
  name: '029_default_warehouse_account_1200_to_123000_and_name_sync',
  description: '',
  up() {},
}
