import type { Migration } from './registry.ts'

export const v34: Migration = {
  version: 34,
  name: '034_configurable_fiscal_year_frequency',
  description: '',
  up() {},
}
