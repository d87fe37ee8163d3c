import type { Migration } from './registry.ts'

export const v43: Migration = {
  version: 43,
  name: '043_hr_phase2_attendance_shifts_and_leaves',
  description: '',
  up() {},
}
