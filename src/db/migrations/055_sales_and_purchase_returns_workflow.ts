import type { Migration } from './registry.ts'

export const v55: Migration = {
  version: 55,
  name: '055_sales_and_purchase_returns_workflow',
  description: '',
  up() {},
}
