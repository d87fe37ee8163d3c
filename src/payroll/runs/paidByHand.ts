import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import type { PayrollRun } from './runs.ts'

/**
 * The pay for a month that was entered by hand and posted, by employee. A payroll run deducts it from the
 * salary. Pay that was posted after a run had paid the employee, and before that run was reversed, is left
 * out: it was additional pay, and stays additional if the run is repeated.
 */
export function paidByHand({
  company_id,
  payroll_year,
  payroll_month,
}: Pick<PayrollRun, 'company_id' | 'payroll_year' | 'payroll_month'>): Map<string, number> {
  const earned = db.all<{ employee_id: string; amount: number }>(
    `SELECT employee_id, SUM(basic_salary + IFNULL(allowances, 0)) AS amount FROM payroll_records entered
     WHERE company_id = ? AND year = ? AND month = ? AND payroll_run_id IS NULL AND status = 'POSTED'
       AND NOT EXISTS (SELECT 1 FROM payroll_records paid JOIN payroll_runs run ON run.id = paid.payroll_run_id
         JOIN journal_entries accrual ON accrual.id = run.journal_entry_id
         JOIN journal_entries extra ON extra.company_id = entered.company_id
           AND extra.reference_id = entered.id AND extra.reference_type = 'PAYROLL'
         LEFT JOIN journal_entries counter ON counter.company_id = entered.company_id
           AND counter.reference_id = run.id AND counter.reference_type = 'PAYROLL_REVERSAL'
         WHERE (paid.company_id, paid.employee_id, paid.year, paid.month)
             = (entered.company_id, entered.employee_id, entered.year, entered.month)
           AND extra.rowid > accrual.rowid AND (counter.id IS NULL OR extra.rowid < counter.rowid))
     GROUP BY employee_id`,
    company_id,
    payroll_year,
    payroll_month,
  )
  const decimals = bookDecimals(company_id)
  return new Map(earned.map(({ employee_id, amount }) => [employee_id, round(amount, decimals)]))
}
