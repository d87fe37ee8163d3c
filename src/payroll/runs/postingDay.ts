import { db } from '../../db/connections.ts'
import type { SqlClause } from '../../db/sql.ts'
import { fiscalYears } from '../../ledger/fiscal/context.ts'
import { contains } from '../../ledger/fiscal/ranges.ts'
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
 * The day on which a run is posted; normally the intended one. If an earlier run of the month was reversed in
 * a later fiscal year, the old year keeps the expense and the later year has the reversal. The new run is
 * then posted on the day of the reversal and offsets it.
 */
export function postingDay(
  { id, company_id, payroll_month, payroll_year }: PostedRun,
  intended: string,
): string {
  const years = fiscalYears(company_id)
  const endOfYear = (day: string) => years.find((year) => contains(year, day))?.end_date ?? '9999'
  const { sql, params } = id ? hasSameEmployee(id) : { sql: 'TRUE', params: [] }
  const takenBack = db.all<{ posted: string; day: string }>(
    `SELECT accrual.date AS posted, counter.date AS day FROM payroll_runs run
     JOIN journal_entries accrual ON accrual.id = run.journal_entry_id
     JOIN journal_entries counter ON counter.company_id = run.company_id
       AND counter.reference_type = 'PAYROLL_REVERSAL' AND counter.reference_id = run.id
     WHERE run.company_id = ? AND payroll_year = ? AND payroll_month = ? AND run.status = 'REVERSED' AND ${sql}
     ORDER BY counter.date DESC`,
    company_id,
    payroll_year,
    payroll_month,
    ...params,
  )
  const [latest] = takenBack
  const later = takenBack.find(({ posted, day }) => day > endOfYear(posted))
  return latest && later && intended <= endOfYear(later.posted) ? latest.day : intended
}
