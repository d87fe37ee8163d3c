import type { Migration } from './registry.ts'

export const v11: Migration = {
  version: 11,
  name: '011_sales_and_purchase_warehouse_tracking',
  description: '',
  up() {},
}
