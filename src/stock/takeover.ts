import { sum } from '../../core/aggregates.ts'
import { companyToday } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { and, inList } from '../db/sql.ts'
import { onTakeover } from '../ledger/fiscal/stockMoves.ts'
import { COUNTED_ENTRY } from '../ledger/journal/writer.ts'
import { carryCost } from './cost.ts'
import { WAS_COUNTED } from './days.ts'
import { bookedBy, carryGoods, type Moved } from './settlement.ts'

interface GoingMoves extends Moved {
  /** Missing where the company had closed all of its years. */
  yearId: string | null
  quantity: number
  /** The days of their documents, as a list in JSON. */
  days: string
}

/**
 * Goods that were dated into a year before anybody had set it up have counted in another one, and in its average costs. They
 * go over at what their documents say, together with the entries of these. All that a company has moved before its first year
 * has its costs already.
 */
onTakeover(({ id, company_id: companyId, start_date, end_date }) => {
  const going = db.all<GoingMoves>(
    `SELECT fiscal_year_id AS yearId, product_id, reference_type, JSON_GROUP_ARRAY(DISTINCT move_date) AS days,
       TOTAL(IIF(type = 'TRANSFER' OR ${WAS_COUNTED('stock_moves')}, 0, stock_change)) AS quantity,
       TOTAL(IIF(type = 'TRANSFER' OR ${WAS_COUNTED('stock_moves')}, 0, stock_change * unit_cost)) AS worth
     FROM stock_moves WHERE company_id = ? AND move_date BETWEEN ? AND ? AND fiscal_year_id IS NOT ?
       AND EXISTS (SELECT 1 FROM fiscal_years WHERE company_id = stock_moves.company_id AND id <> ?)
     GROUP BY fiscal_year_id, product_id, reference_type`,
    ...[companyId, start_date, end_date, id, id],
  )
  for (const [yearId, moves] of Map.groupBy(going, (moved) => moved.yearId)) {
    if (!yearId) continue
    const left = moves.map((moved) => ({ ...moved, quantity: -moved.quantity, worth: -moved.worth }))
    const taken = [...takenWith(companyId, moves, yearId)].map(
      ([account, amount]) => [account, -amount] as const,
    )
    bringInto(companyId, yearId, left, new Map(taken))
  }
  if (going.length > 0) bringInto(companyId, id, going, takenWith(companyId, going))
})

/** What the entries of goods have taken from each inventory account: those that have counted in one year, or all. */
function takenWith(companyId: string, moves: readonly GoingMoves[], yearId?: string): Map<string, number> {
  const days = moves.flatMap((moved): string[] => JSON.parse(moved.days))
  return bookedBy(
    and(
      { sql: `je.company_id = ? AND ${COUNTED_ENTRY('je')}`, params: [companyId] },
      yearId
        ? { sql: `COALESCE(NULLIF(je.fiscal_year_id, ''), ?) = ?`, params: [yearId, yearId] }
        : undefined,
      inList('je.date', [...new Set(days)]),
    ),
  )
}

/** Lets goods come to a year, or leave it if there are less than none of them. */
function bringInto(
  companyId: string,
  yearId: string,
  moves: readonly GoingMoves[],
  taken: ReadonlyMap<string, number>,
): void {
  const day = companyToday(companyId)
  for (const [productId, ofProduct] of Map.groupBy(moves, ({ product_id }) => product_id)) {
    const goods = { quantity: sum(ofProduct, 'quantity', 4), value: sum(ofProduct, 'worth', 6) }
    carryCost({ companyId, clientLocalDate: day }, yearId, { productId, ...goods })
  }
  carryGoods({ companyId, day, yearId }, { moves, taken })
}
