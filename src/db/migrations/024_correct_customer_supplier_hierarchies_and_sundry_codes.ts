import type { Migration } from './registry.ts'

export const v24: Migration = {
  version: 24,
  name: '024_correct_customer_supplier_hierarchies_and_sundry_codes',
  description: '',
  up() {},
}
