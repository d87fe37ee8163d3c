import type { Migration } from './registry.ts'

export const v1: Migration = {
  version: 1,
  name: '001_baseline_v1_0_0',
  description: '',
  up() {},
}
