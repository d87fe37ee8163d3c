import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import { MAY_CHANGE_COST } from '../../db/stockDays.ts'
import { mapInTurns } from '../../http/turns.ts'
import { type CostRule, hasCostRule } from '../../ledger/documentKinds.ts'
import type { FiscalYear } from '../../ledger/fiscal/context.ts'
import { costByMoves } from '../costByMoves.ts'
import { MOVE_POSITION } from '../reading.ts'
import { withCostsOfYear } from '../yearCosts.ts'

/** The unit cost that each product had at the beginning of a day, by all moves known now. */
export async function costsBefore(
  companyId: string,
  year: FiscalYear,
  day: string,
  productIds: readonly string[],
): Promise<ReadonlyMap<string, number>> {
  const { sql, params } = inList('id', productIds)
  const products = db.all<{ id: string; cost_price: number | null }>(
    `SELECT id, cost_price FROM products WHERE ${sql}`,
    ...params,
  )
  const costs = await mapInTurns(withCostsOfYear(year, products), ({ id, cost_price }) => {
    // After the end of the year, the cost is the current one.
    const document = day <= year.end_date && nextCostChange(year.id, id, day)
    const cost = document && costByMoves(companyId, year.id, id, document)
    return [id, cost || (cost_price ?? 0)] as const
  })
  return new Map(costs)
}

const hasRule = (...rules: CostRule[]): string =>
  `(${rules.map((rule) => hasCostRule('sm.reference_type', rule)).join(' OR ')})`

/**
 * The first document since a day that can have changed the average cost of a product. Each move of a production order
 * counts as a document of its own.
 */
const nextCostChange = (yearId: string, productId: string, day: string): string | undefined =>
  db.get<{ document: string }>(
    `SELECT IIF(${hasRule('production', 'materialBack', 'productBack')}, id, reference_id) AS document
     FROM stock_moves sm
     WHERE product_id = ? AND fiscal_year_id = ? AND move_date >= ? AND ${MAY_CHANGE_COST('sm')}
       AND undoes IS NULL AND reference_id <> '' AND NOT ${hasRule('average', 'correction', 'reversal')}
     ORDER BY ${MOVE_POSITION('sm')} LIMIT 1`,
    productId,
    yearId,
    day,
  )?.document
