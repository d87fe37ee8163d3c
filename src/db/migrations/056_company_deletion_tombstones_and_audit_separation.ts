import type { Migration } from './registry.ts'

export const v56: Migration = {
  version: 56,
  name: '056_company_deletion_tombstones_and_audit_separation',
  description: '',
  up() {},
}
