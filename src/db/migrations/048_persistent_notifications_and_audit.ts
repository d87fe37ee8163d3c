import type { Migration } from './registry.ts'

export const v48: Migration = {
  version: 48,
  name: '048_persistent_notifications_and_audit',
  description: '',
  up() {},
}
