import type { Migration } from './registry.ts'

export const v25: Migration = {
  version: 25,
  name: '025_fiscal_year_management_and_active_flag',
  description: '',
  up() {},
}
