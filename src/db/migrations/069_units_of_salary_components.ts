import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v69: Migration = {
  version: 69,
  name: '069_units_of_salary_components',
  description: 'Number of hours or days of an assigned salary component',
  up: (connection) =>
    ensureColumns(connection, 'employee_salary_components', { units_count: 'REAL NOT NULL DEFAULT 1' }),
}
