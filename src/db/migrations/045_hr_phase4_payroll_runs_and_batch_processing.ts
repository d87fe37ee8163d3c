import type { Migration } from './registry.ts'

export const v45: Migration = {
  version: 45,
  name: '045_hr_phase4_payroll_runs_and_batch_processing',
  description: '',
  up() {},
}
