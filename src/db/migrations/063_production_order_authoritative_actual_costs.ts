import type { Migration } from './registry.ts'

export const v63: Migration = {
  version: 63,
  name: '063_production_order_authoritative_actual_costs',
  description: '',
  up() {},
}
