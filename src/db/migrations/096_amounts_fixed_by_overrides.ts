/*
 * Adds a mark for overridden salary components whose amount is fixed, and sets it by trying to
 * derive the amount again. Each basic salary of the employee, current or from a payroll record, is
 * put into the calculation method; a result within 0.01 of the stored amount prevents the mark.
 * Methods not listed compare the amount with the value itself, so an allowance of 300 that pays
 * 300 stays unmarked.
 */
import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v96: Migration = {
  version: 96,
  name: '096_amounts_fixed_by_overrides',
  description: 'Marks overridden salary components that pay a fixed amount instead of following the salary',
  up(connection) {
    ensureColumns(connection, 'employee_salary_components', {
      is_amount_fixed: 'INTEGER NOT NULL DEFAULT 0',
    })
    // The amount is taken as fixed if it results from none of the salaries that the
    // employee has or has been paid.
    connection.exec(`
      UPDATE employee_salary_components AS given SET is_amount_fixed = 1
      WHERE is_overridden = 1 AND NOT EXISTS (
        SELECT 1 FROM (
          SELECT id AS employee_id, basic_salary AS basic FROM employees
          UNION SELECT employee_id, basic_salary FROM payroll_records) earned
        WHERE earned.employee_id = given.employee_id AND ABS(given.calculated_amount - given.value
          * CASE calculation_method
              WHEN 'PERCENT_OF_BASIC' THEN basic / 100
              WHEN 'POLICY_CONFIGURED_RATE' THEN basic / 100
              WHEN 'DAILY_RATE_MULTIPLIER' THEN basic / 30 * units_count
              WHEN 'HOURLY_RATE_MULTIPLIER' THEN basic / 240 * units_count
              ELSE 1 END) < 0.01)`)
  },
}
