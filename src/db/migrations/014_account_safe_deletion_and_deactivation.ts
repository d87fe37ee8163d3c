import type { Migration } from './registry.ts'

export const v14: Migration = {
  version: 14,
  name: '014_account_safe_deletion_and_deactivation',
  description: '',
  up() {},
}
