import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import { mapInTurns } from '../../http/turns.ts'
import { costRuleOf, documentKinds } from '../../ledger/documentKinds.ts'
import type { FiscalYear } from '../../ledger/fiscal/context.ts'
import { costByMoves } from '../costByMoves.ts'
import { withCostsOfYear } from '../yearCosts.ts'

/** The unit cost that each product had at the beginning of a day, by all earlier moves known now. */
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
    const cost = hasChangedSince(year, id, day) && costByMoves(companyId, year.id, id, { day })
    return [id, cost || (cost_price ?? 0)] as const
  })
  return new Map(costs)
}

/** Types of moves, such as sales, that use the average cost and neither change it nor reverse anything. */
const typesAtAverage = (): string[] =>
  documentKinds()
    .filter(({ undoes }) => !undoes)
    .flatMap(({ moves = {} }) => Object.keys(moves))
    .filter((type) => ['average', 'correction'].includes(costRuleOf(type)))

/** Whether a move since a day can have changed the cost of a product. */
const hasChangedSince = ({ id, company_id }: FiscalYear, productId: string, day: string): boolean =>
  db.get(
    `SELECT 1 FROM stock_moves
     WHERE product_id = ? AND company_id = ? AND fiscal_year_id = ? AND move_date >= ? AND type <> 'TRANSFER'
       AND reference_type NOT IN ('${typesAtAverage().join("', '")}')`,
    productId,
    company_id,
    id,
    day,
  ) !== undefined
