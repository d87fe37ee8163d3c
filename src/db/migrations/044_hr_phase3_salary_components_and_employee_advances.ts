import type { Migration } from './registry.ts'

export const v44: Migration = {
  version: 44,
  name: '044_hr_phase3_salary_components_and_employee_advances',
  description: '',
  up() {},
}
