import type { Migration } from './registry.ts'

export const v33: Migration = {
  version: 33,
  name: '033_safely_delete_empty_account_125004',
  description: '',
  up() {},
}
