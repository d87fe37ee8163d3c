import type { Migration } from './registry.ts'

export const v7: Migration = {
  version: 7,
  name: '007_superadmin_login_attempts',
  description: '',
  up() {},
}
