import { db } from '../../db/connections.ts'
import type { SqlClause } from '../../db/sql.ts'
import type { PayrollRun } from './runs.ts'

/** A payroll run. The id is missing while the run is being created. */
type PostedRun = Pick<PayrollRun, 'company_id' | 'payroll_month' | 'payroll_year'> & { id?: string }

/** Condition for runs that have paid at least one employee of this run. */
const hasSameEmployee = (runId: string): SqlClause => ({
  sql: `EXISTS (SELECT 1 FROM payroll_records before JOIN payroll_records again USING (employee_id)
    WHERE before.payroll_run_id = run.id AND again.payroll_run_id = ?)`,
  params: [runId],
})

/**
 * The day on which a run is posted. If an earlier run of the month was reversed, its expense stays in its own
 * month, and the new run is posted on the day of the reversal and offsets it. A user can choose a later day,
 * because the month of the reversal may be closed by now.
 */
export function postingDay(
  { id, company_id, payroll_month, payroll_year }: PostedRun,
  usual: string,
  chosen?: string,
): string {
  const { sql, params } = id ? hasSameEmployee(id) : { sql: 'TRUE', params: [] }
  const reversal = db.get<{ day: string | null }>(
    `SELECT MAX(counter.date) AS day FROM payroll_runs run
     JOIN journal_entries counter ON counter.company_id = run.company_id
       AND counter.reference_type = 'PAYROLL_REVERSAL' AND counter.reference_id = run.id
     WHERE run.company_id = ? AND payroll_year = ? AND payroll_month = ? AND run.status = 'REVERSED' AND ${sql}`,
    company_id,
    payroll_year,
    payroll_month,
    ...params,
  )
  const day = reversal?.day
  if (!day) return chosen ?? usual
  return chosen && chosen > day ? chosen : day
}
