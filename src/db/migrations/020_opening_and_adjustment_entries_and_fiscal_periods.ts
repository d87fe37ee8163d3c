import type { Migration } from './registry.ts'

export const v20: Migration = {
  version: 20,
  name: '020_opening_and_adjustment_entries_and_fiscal_periods',
  description: '',
  up() {},
}
