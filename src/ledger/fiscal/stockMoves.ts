import { db } from '../../db/connections.ts'
import { reckonStockDays } from '../../db/stockDays.ts'
import type { FiscalYear } from './context.ts'

type YearOfMoves = Pick<FiscalYear, 'id' | 'company_id' | 'start_date' | 'end_date'>

type TakeoverWork = (year: YearOfMoves) => void
const beforeTakeover: TakeoverWork[] = []

/** Has something done before a year takes in moves that have counted in another one so far. */
export function onTakeover(work: TakeoverWork): void {
  beforeTakeover.push(work)
}

/**
 * Goods move also before anybody has set up their year, and count in the active one until then. A year that comes
 * later takes them in, or its stock would not be what its entries say.
 */
export function takeInStockMoves(year: YearOfMoves): void {
  const { id, company_id, start_date, end_date } = year
  for (const work of beforeTakeover) work(year)
  const { changes } = db.run(
    `UPDATE stock_moves SET fiscal_year_id = ?
     WHERE company_id = ? AND move_date BETWEEN ? AND ? AND fiscal_year_id IS NOT ?`,
    id,
    company_id,
    start_date,
    end_date,
    id,
  )
  if (changes > 0) reckonStockDays(db, company_id)
}
