import type { Migration } from './registry.ts'

export const v42: Migration = {
  version: 42,
  name: '042_hr_master_data_departments_positions_and_employee_fields',
  description: '',
  up() {},
}
