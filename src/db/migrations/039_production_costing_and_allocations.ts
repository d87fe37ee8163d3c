import type { Migration } from './registry.ts'

export const v39: Migration = {
  version: 39,
  name: '039_production_costing_and_allocations',
  description: '',
  up() {},
}
