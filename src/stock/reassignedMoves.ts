import { companyToday } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { and, inList } from '../db/sql.ts'
import { WAS_COUNTED } from '../db/stockDays.ts'
import { beforeReassignment } from '../ledger/fiscal/reassignment.ts'
import { AFFECTS_BALANCES } from '../ledger/journal/writer.ts'
import { recomputeCostInYear } from './cost.ts'
import { creditedBy } from './settlement.ts'
import {
  causeOf,
  expectReassignedGoods,
  type Moved,
  type ReassignedGoods,
  rememberStockBefore,
} from './transactionChanges.ts'

interface ReassignedMoves extends Moved {
  /** Null if the company had closed all its fiscal years. */
  yearId: string | null
  /** The dates of the moves, as a JSON array. */
  days: string
}

/**
 * Stock moves can be dated into a period for which no fiscal year exists yet; they then count in another year and in
 * its average costs. When the missing year is created, these moves and the entries of their documents go over to it,
 * and the costs of both years are recomputed. A company's first year needs none of this, because its costs already
 * follow from these moves.
 */
beforeReassignment(({ id, company_id: companyId, start_date, end_date }) => {
  const going = db.all<ReassignedMoves>(
    `SELECT fiscal_year_id AS yearId, product_id, warehouse_id, reference_type, reference_type = 'MANUAL' AS isReassignedWithoutEntry,
       JSON_GROUP_ARRAY(DISTINCT move_date) AS days,
       TOTAL(IIF(type = 'TRANSFER' OR ${WAS_COUNTED('stock_moves')}, 0, stock_change * unit_cost)) AS worth
     FROM stock_moves WHERE company_id = ? AND move_date BETWEEN ? AND ? AND fiscal_year_id IS NOT ?
       AND EXISTS (SELECT 1 FROM fiscal_years WHERE company_id = stock_moves.company_id AND id <> ?)
     GROUP BY fiscal_year_id, product_id, warehouse_id, reference_type`,
    companyId,
    start_date,
    end_date,
    id,
    id,
  )
  if (going.length === 0) return undefined
  const leaving = [...Map.groupBy(going, ({ yearId }) => yearId)].flatMap(([yearId, moves]) =>
    yearId ? { yearId, ...negated({ moves, taken: creditedWith(companyId, moves, yearId) }) } : [],
  )
  const coming = { yearId: id, moves: going, taken: creditedWith(companyId, going) }
  const author = { companyId, clientLocalDate: companyToday(companyId) }
  const products = [...leaving, coming].flatMap(({ yearId, ...goods }) => {
    const cause = { ...causeOf(author), yearId }
    const productIds = new Set(goods.moves.map(({ product_id }) => product_id))
    for (const productId of productIds) rememberStockBefore(cause, productId)
    expectReassignedGoods(cause, goods)
    return [...productIds].map((productId) => ({ productId, yearId }))
  })
  return () => {
    for (const product of products) recomputeCostInYear(author, product)
  }
})

const negated = ({ moves, taken }: ReassignedGoods): ReassignedGoods => ({
  moves: moves.map((moved) => ({ ...moved, worth: -moved.worth })),
  taken: new Map([...taken].map(([account, amount]) => [account, -amount])),
})

/** Credits minus debits of the inventory accounts in the entries of the moves' days, in one fiscal year or in all. */
function creditedWith(
  companyId: string,
  moves: readonly ReassignedMoves[],
  yearId?: string,
): Map<string, number> {
  const days = moves.flatMap((moved): string[] => JSON.parse(moved.days))
  return creditedBy(
    and(
      { sql: `je.company_id = ? AND ${AFFECTS_BALANCES('je')}`, params: [companyId] },
      yearId
        ? { sql: `COALESCE(NULLIF(je.fiscal_year_id, ''), ?) = ?`, params: [yearId, yearId] }
        : undefined,
      inList('je.date', [...new Set(days)]),
    ),
  )
}
