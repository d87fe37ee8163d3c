import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import { flatMapInTurns } from '../../http/turns.ts'
import { costRuleOf, documentKinds } from '../../ledger/documentKinds.ts'
import type { FiscalYear } from '../../ledger/fiscal/context.ts'
import { costsByMoves } from '../costByMoves.ts'
import { withCostsOfYear } from '../yearCosts.ts'

const PRODUCTS_AT_A_TIME = 50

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
  const costs = new Map(withCostsOfYear(year, products).map(({ id, cost_price }) => [id, cost_price ?? 0]))
  const changed = productsChangedSince(year, day).filter((id) => costs.has(id))
  const portions = Array.from({ length: Math.ceil(changed.length / PRODUCTS_AT_A_TIME) }, (_, index) =>
    changed.slice(index * PRODUCTS_AT_A_TIME, (index + 1) * PRODUCTS_AT_A_TIME),
  )
  const pastCosts = await flatMapInTurns(portions, (ids) => [...costsByMoves(companyId, year.id, ids, day)])
  for (const [id, cost] of pastCosts) if (cost) costs.set(id, cost)
  return costs
}

/** Types of moves, such as sales, that use the average cost and neither change it nor reverse anything. */
const typesAtAverage = (): string[] =>
  documentKinds()
    .filter(({ undoes }) => !undoes)
    .flatMap(({ moves = {} }) => Object.keys(moves))
    .filter((type) => ['average', 'correction'].includes(costRuleOf(type)))

/**
 * The products whose cost can have changed since a day: by a move, by a user, or by a bill of materials, which sets the
 * cost of a product that has been sold out.
 */
const productsChangedSince = ({ id, company_id }: FiscalYear, day: string): string[] =>
  db
    .all<{ product_id: string }>(
      `SELECT product_id FROM stock_moves
       WHERE company_id = ? AND fiscal_year_id = ? AND move_date >= ? AND type <> 'TRANSFER'
         AND (reference_type NOT IN ('${typesAtAverage().join("', '")}')
           OR product_id IN (SELECT finished_product_id FROM boms WHERE company_id = ?))
       UNION SELECT product_id FROM product_costs WHERE fiscal_year_id = ? AND said_on >= ?`,
      company_id,
      id,
      day,
      company_id,
      id,
      day,
    )
    .map(({ product_id }) => product_id)
