import type { Migration } from './registry.ts'

export const v3: Migration = {
  version: 3,
  name: '003_erp_payments_and_accounting_v1_0_2',
  description: '',
  up() {},
}
