import type { Migration } from './registry.ts'

export const v5: Migration = {
  version: 5,
  name: '005_multi_warehouse_and_chart_of_accounts',
  description: '',
  up() {},
}
