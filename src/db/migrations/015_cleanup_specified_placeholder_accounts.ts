import type { Migration } from './registry.ts'

export const v15: Migration = {
  version: 15,
  name: '015_cleanup_specified_placeholder_accounts',
  description: '',
  up() {},
}
