import type { Migration } from './registry.ts'

export const v13: Migration = {
  version: 13,
  name: '013_dynamic_customer_and_supplier_subaccounts',
  description: '',
  up() {},
}
