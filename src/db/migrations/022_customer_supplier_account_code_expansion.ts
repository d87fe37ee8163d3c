import type { Migration } from './registry.ts'

export const v22: Migration = {
  version: 22,
  name: '022_customer_supplier_account_code_expansion',
  description: '',
  up() {},
}
