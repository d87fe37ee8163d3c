import type { Migration } from './registry.ts'

export const v32: Migration = {
  version: 32,
  name: '032_safely_remove_empty_rent_accounts_and_unblock_customer_codes',
  description: '',
  up() {},
}
