import { db } from '../../db/connections.ts'
import type { PayrollRun } from './runs.ts'

/** What people have earned of a month by pay that was entered by hand and is in the books. */
export function paidByHand({
  company_id,
  payroll_year,
  payroll_month,
}: Pick<PayrollRun, 'company_id' | 'payroll_year' | 'payroll_month'>): Map<string, number> {
  const earned = db.all<{ employee_id: string; amount: number }>(
    `SELECT employee_id, SUM(basic_salary + IFNULL(allowances, 0)) AS amount FROM payroll_records
     WHERE company_id = ? AND year = ? AND month = ? AND payroll_run_id IS NULL AND status = 'POSTED'
     GROUP BY employee_id`,
    ...[company_id, payroll_year, payroll_month],
  )
  return new Map(earned.map(({ employee_id, amount }) => [employee_id, amount]))
}
