import type { Migration } from './registry.ts'

export const v35: Migration = {
  version: 35,
  name: '035_financial_reporting_account_mappings',
  description: '',
  up() {},
}
