import { sum } from '../../core/aggregates.ts'
import { companyToday } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { and, inList } from '../db/sql.ts'
import { onTakeover } from '../ledger/fiscal/stockMoves.ts'
import { COUNTED_ENTRY } from '../ledger/journal/writer.ts'
import { carryCost } from './cost.ts'
import { bookedBy, carryGoods, type Moved } from './settlement.ts'

interface GoingMoves extends Moved {
  yearId: string
  quantity: number
  /** The days of their documents, as a list in JSON. */
  days: string
}

/**
 * Goods that were dated into a year before anybody had set it up have counted in another one, and in its average costs. They
 * go over at what their documents say, together with the entries of these.
 */
onTakeover(({ id, company_id: companyId, start_date, end_date }) => {
  const going = db.all<GoingMoves>(
    `SELECT fiscal_year_id AS yearId, product_id, reference_type, JSON_GROUP_ARRAY(DISTINCT move_date) AS days,
       TOTAL(IIF(type = 'TRANSFER' OR is_swallowed, 0, stock_change)) AS quantity,
       TOTAL(IIF(type = 'TRANSFER' OR is_swallowed, 0, stock_change * unit_cost)) AS worth
     FROM stock_moves WHERE company_id = ? AND move_date BETWEEN ? AND ? AND fiscal_year_id <> ?
     GROUP BY fiscal_year_id, product_id, reference_type`,
    ...[companyId, start_date, end_date, id],
  )
  for (const [yearId, moves] of Map.groupBy(going, (moved) => moved.yearId)) {
    const days = moves.flatMap((moved): string[] => JSON.parse(moved.days))
    const taken = bookedBy(
      and(
        {
          sql: `je.company_id = ? AND COALESCE(je.fiscal_year_id, '') = '' AND ${COUNTED_ENTRY('je')}`,
          params: [companyId],
        },
        inList('je.date', days),
      ),
    )
    const left = moves.map((moved) => ({ ...moved, quantity: -moved.quantity, worth: -moved.worth }))
    bringInto(companyId, yearId, left, new Map([...taken].map(([account, amount]) => [account, -amount])))
    bringInto(companyId, id, moves, taken)
  }
})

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
