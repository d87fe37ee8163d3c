import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v189: Migration = {
  version: 189,
  name: '189_absence_in_payroll_runs',
  description: 'Marks payroll runs that deduct absence',
  up(connection) {
    ensureColumns(connection, 'payroll_runs', {
      include_attendance_deductions: 'INTEGER NOT NULL DEFAULT 0',
    })
    // Until now, only the records of these runs named days of absence, even if there were none.
    connection.run(
      `UPDATE payroll_runs SET include_attendance_deductions = 1 WHERE total_absence_deductions > 0
         OR id IN (SELECT payroll_run_id FROM payroll_records WHERE breakdown_json LIKE '%"absent_days":%')`,
    )
  },
}
