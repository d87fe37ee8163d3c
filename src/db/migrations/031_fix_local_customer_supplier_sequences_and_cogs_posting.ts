import type { Migration } from './registry.ts'

export const v31: Migration = {
  version: 31,
  name: '031_fix_local_customer_supplier_sequences_and_cogs_posting',
  description: '',
  up() {},
}
