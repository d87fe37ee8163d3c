import type { Migration } from './registry.ts'

export const v12: Migration = {
  version: 12,
  name: '012_customer_and_supplier_subaccounts',
  description: '',
  up() {},
}
