import type { Migration } from './registry.ts'

export const v6: Migration = {
  version: 6,
  name: '006_user_authentication_and_username_consistency',
  description: '',
  up() {},
}
