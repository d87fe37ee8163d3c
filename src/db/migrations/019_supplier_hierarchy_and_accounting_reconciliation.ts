import type { Migration } from './registry.ts'

export const v19: Migration = {
  version: 19,
  name: '019_supplier_hierarchy_and_accounting_reconciliation',
  description: '',
  up() {},
}
