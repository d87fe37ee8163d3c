import type { Migration } from './registry.ts'

export const v4: Migration = {
  version: 4,
  name: '004_calculation_engine_and_lookups',
  description: '',
  up() {},
}
