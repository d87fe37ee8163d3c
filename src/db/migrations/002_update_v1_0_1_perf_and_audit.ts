import type { Migration } from './registry.ts'

export const v2: Migration = {
  version: 2,
  name: '002_update_v1_0_1_perf_and_audit',
  description: '',
  up() {},
}
