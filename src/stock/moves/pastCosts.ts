import { addDays } from '../../../core/dates.ts'
import { db } from '../../db/connections.ts'
import type { SqlClause } from '../../db/sql.ts'
import { mapInTurns } from '../../http/turns.ts'
import { costRuleOf, documentKinds } from '../../ledger/documentKinds.ts'
import type { FiscalYear } from '../../ledger/fiscal/context.ts'
import { costBefore, readCostSources } from '../costByMoves.ts'

interface ProductsOnDay {
  day: string
  productIds: readonly string[]
}

/**
 * The unit costs of products at the beginning of earlier days, by all moves before that day that are known now. Each day
 * is later than the one before it. Products that still have the same cost are missing.
 */
export async function costsOnDays(
  year: FiscalYear,
  asked: readonly ProductsOnDay[],
): Promise<ReadonlyMap<string, number>[]> {
  // At the start of a year nothing is in stock, and all products have changed since.
  const first = asked.find(({ productIds }) => productIds.length > 0)
  const lastChanges = lastChangesSince(year, first?.day ?? year.end_date)
  const changed = asked.map(({ day, productIds }) => ({
    day,
    costs: new Map<string, number>(),
    productIds: new Set(productIds.filter((id) => (lastChanges.get(id) ?? '') >= day)),
  }))
  const all = new Set(changed.flatMap(({ productIds }) => [...productIds]))
  const lastDay = changed.findLast(({ productIds }) => productIds.size > 0)?.day ?? year.start_date
  const sources = await readCostSources(year, all, partsOfMoves(year, all, lastDay))
  await mapInTurns(sources, (one) => {
    for (const { day, costs, productIds } of changed) {
      const cost = productIds.has(one.productId) ? costBefore(day, one) : undefined
      if (cost !== undefined) costs.set(one.productId, cost)
    }
  })
  return changed.map(({ costs }) => costs)
}

/** Up to this number of products, reading the moves of each is faster than reading those of all products. */
const FEW_PRODUCTS = 500
const DAYS_AT_A_TIME = 7

/** Conditions that together select the moves before a day, each only some of them. */
function partsOfMoves({ start_date }: FiscalYear, productIds: ReadonlySet<string>, day: string): SqlClause[] {
  if (productIds.size <= FEW_PRODUCTS)
    return [...productIds].map((id) => ({ sql: 'product_id = ? AND move_date < ?', params: [id, day] }))
  const parts: SqlClause[] = []
  let next = start_date
  for (let from = ''; from < day; from = next) {
    next = addDays(next, DAYS_AT_A_TIME)
    parts.push({ sql: 'move_date >= ? AND move_date < ?', params: [from, next < day ? next : day] })
  }
  return parts
}

/** Types of moves, such as sales, that use the average cost and neither change it nor reverse anything. */
const typesAtAverage = (): string[] =>
  documentKinds()
    .filter(({ undoes }) => !undoes)
    .flatMap(({ moves = {} }) => Object.keys(moves))
    .filter((type) => ['average', 'correction'].includes(costRuleOf(type)))

/**
 * The latest day, from `day` on, on which the cost of each product can have changed: by a move, by a user, or by a bill
 * of materials, which sets the cost of a product that has been sold out.
 */
function lastChangesSince({ id, company_id }: FiscalYear, day: string): ReadonlyMap<string, string> {
  const changes = db.all<{ product_id: string; day: string }>(
    `SELECT product_id, MAX(day) AS day FROM (
       SELECT product_id, move_date AS day FROM stock_moves
       WHERE company_id = ? AND fiscal_year_id = ? AND move_date >= ? AND type <> 'TRANSFER'
         AND (reference_type NOT IN ('${typesAtAverage().join("', '")}')
           OR product_id IN (SELECT finished_product_id FROM boms WHERE company_id = ?))
       UNION ALL SELECT product_id, day FROM entered_costs WHERE fiscal_year_id = ? AND day >= ?)
     GROUP BY product_id`,
    company_id,
    id,
    day,
    company_id,
    id,
    day,
  )
  return new Map(changes.map((one) => [one.product_id, one.day]))
}
