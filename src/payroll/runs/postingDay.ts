import { db } from '../../db/connections.ts'
import { fiscalYears } from '../../ledger/fiscal/context.ts'
import { contains } from '../../ledger/fiscal/ranges.ts'
import type { PayrollRun } from './runs.ts'

type Scope = Pick<PayrollRun, 'company_id' | 'payroll_month' | 'payroll_year' | 'department_id'>

/**
 * The day on which a run is booked that was meant for another one. Wages that were taken back in a later year still
 * burden the old one, and what takes their place belongs to where they are missing now. Those of the whole company may be
 * done again by departments.
 */
export function postingDay(
  { company_id, payroll_month, payroll_year, department_id }: Scope,
  meant: string,
): string {
  const years = fiscalYears(company_id)
  const endOfYear = (day: string) => years.find((year) => contains(year, day))?.end_date ?? '9999'
  const takenBack = db
    .all<{ posted: string; day: string }>(
      `SELECT accrual.date AS posted, counter.date AS day FROM payroll_runs run
       JOIN journal_entries accrual ON accrual.id = run.journal_entry_id
       JOIN journal_entries counter ON counter.company_id = run.company_id
         AND counter.reference_type = 'PAYROLL_REVERSAL' AND counter.reference_id = run.id
       WHERE run.company_id = ? AND payroll_year = ? AND payroll_month = ? AND (department_id IS NULL OR department_id = ?)
         AND run.status = 'REVERSED' ORDER BY counter.date DESC`,
      ...[company_id, payroll_year, payroll_month, department_id],
    )
    .find(({ posted, day }) => day > endOfYear(posted))
  return takenBack && meant <= endOfYear(takenBack.posted) ? takenBack.day : meant
}
