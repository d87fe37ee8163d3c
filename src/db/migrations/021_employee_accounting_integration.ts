import type { Migration } from './registry.ts'

export const v21: Migration = {
  version: 21,
  name: '021_employee_accounting_integration',
  description: '',
  up() {},
}
