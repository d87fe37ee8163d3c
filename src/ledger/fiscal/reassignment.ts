import { recomputeAccountDays } from '../../db/accountDays.ts'
import { db } from '../../db/connections.ts'
import { recomputeStockDays, recomputeStockTotals } from '../../db/stockDays.ts'
import type { FiscalYear } from './context.ts'

type YearOfRecords = Pick<FiscalYear, 'id' | 'company_id' | 'start_date' | 'end_date'>

type ReassignmentListener = (year: YearOfRecords) => (() => void) | undefined
const reassignmentListeners: ReassignmentListener[] = []

/**
 * The listener runs before existing moves and entries are reassigned to a year. The function that it returns
 * runs afterwards.
 */
export function beforeReassignment(work: ReassignmentListener): void {
  reassignmentListeners.push(work)
}

/**
 * Assigns all stock moves and entries in its date range to a new or changed year. Earlier versions allowed
 * them before their year existed and counted them in the active one.
 */
export function reassignRecords(year: YearOfRecords): void {
  const { id, company_id, start_date, end_date } = year
  const afterwards = reassignmentListeners.map((work) => work(year))
  const dated = [company_id, start_date, end_date, id] as const
  const moves = db.run(
    `UPDATE stock_moves SET fiscal_year_id = ?
     WHERE company_id = ? AND move_date BETWEEN ? AND ? AND fiscal_year_id IS NOT ?`,
    id,
    ...dated,
  )
  if (moves.changes > 0) {
    recomputeStockDays(db, company_id)
    recomputeStockTotals(db, company_id)
  }
  // Without a fiscal year id, entries are placed by date.
  const entries = db.run(
    `UPDATE journal_entries SET fiscal_year_id = NULL, period_id = NULL
     WHERE company_id = ? AND date BETWEEN ? AND ? AND fiscal_year_id <> ?`,
    ...dated,
  )
  if (entries.changes > 0) recomputeAccountDays(db, company_id)
  for (const finish of afterwards) finish?.()
}
