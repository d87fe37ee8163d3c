import type { Migration } from './registry.ts'

export const v23: Migration = {
  version: 23,
  name: '023_customer_supplier_account_code_restructure',
  description: '',
  up() {},
}
