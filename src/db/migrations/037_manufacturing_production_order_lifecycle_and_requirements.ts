import type { Migration } from './registry.ts'

export const v37: Migration = {
  version: 37,
  name: '037_manufacturing_production_order_lifecycle_and_requirements',
  description: '',
  up() {},
}
