import type { Migration } from './registry.ts'

export const v28: Migration = {
  version: 28,
  name: '028_cash_and_bank_account_classification_and_dashboard_sync',
  description: '',
  up() {},
}
