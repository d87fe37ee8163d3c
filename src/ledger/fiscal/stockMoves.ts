import { reckonAccountDays } from '../../db/accountDays.ts'
import { db } from '../../db/connections.ts'
import { reckonKeptStock, reckonStockDays } from '../../db/stockDays.ts'
import type { FiscalYear } from './context.ts'

type YearOfRecords = Pick<FiscalYear, 'id' | 'company_id' | 'start_date' | 'end_date'>

type TakeoverWork = (year: YearOfRecords) => (() => void) | undefined
const beforeTakeover: TakeoverWork[] = []

/**
 * Has something done before a year takes in moves and entries that have counted in another one so far. What that gives is done
 * once they stand there.
 */
export function onTakeover(work: TakeoverWork): void {
  beforeTakeover.push(work)
}

/**
 * Earlier versions have let goods move, and workshops work, before anybody had set up their year. All that counted in the
 * active one until then. A year that comes later takes it in: what is dated into it belongs to it.
 */
export function takeInRecords(year: YearOfRecords): void {
  const { id, company_id, start_date, end_date } = year
  const afterwards = beforeTakeover.map((work) => work(year))
  const dated = [company_id, start_date, end_date, id] as const
  const moves = db.run(
    `UPDATE stock_moves SET fiscal_year_id = ?
     WHERE company_id = ? AND move_date BETWEEN ? AND ? AND fiscal_year_id IS NOT ?`,
    id,
    ...dated,
  )
  if (moves.changes > 0) {
    reckonStockDays(db, company_id)
    reckonKeptStock(db, company_id)
  }
  // Without a stamp they are placed by their day.
  const entries = db.run(
    `UPDATE journal_entries SET fiscal_year_id = NULL, period_id = NULL
     WHERE company_id = ? AND date BETWEEN ? AND ? AND fiscal_year_id <> ?`,
    ...dated,
  )
  if (entries.changes > 0) reckonAccountDays(db, company_id)
  for (const finish of afterwards) finish?.()
}
