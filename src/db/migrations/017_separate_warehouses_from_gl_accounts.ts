import type { Migration } from './registry.ts'

export const v17: Migration = {
  version: 17,
  name: '017_separate_warehouses_from_gl_accounts',
  description: '',
  up() {},
}
