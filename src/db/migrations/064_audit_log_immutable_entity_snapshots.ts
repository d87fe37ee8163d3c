import type { Migration } from './registry.ts'

export const v64: Migration = {
  version: 64,
  name: '064_audit_log_immutable_entity_snapshots',
  description: '',
  up() {},
}
