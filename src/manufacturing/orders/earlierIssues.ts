import { db } from '../../db/connections.ts'
import { onStartup } from '../../startup.ts'
import { costByMoves, PRICED_BY_EARLIER_VERSION, replayMoves } from '../../stock/costByMoves.ts'
import { stockInYear } from '../../stock/reading.ts'

/** Issues of earlier versions, which did not store whether a user had entered the cost. */
const UNMARKED_ISSUES = "reference_type = 'PRODUCTION_ORDER' AND type = 'OUT' AND is_cost_said IS NULL"

/**
 * Earlier versions priced some issues by other rules. Marks them so that they keep their cost, because an
 * update must not change old books; only corrections do.
 */
export function keepEarlierPrices(): void {
  const issued = db.all<{ companyId: string; yearId: string | null; productId: string }>(
    `SELECT DISTINCT company_id AS companyId, fiscal_year_id AS yearId, product_id AS productId
     FROM stock_moves WHERE ${UNMARKED_ISSUES}`,
  )
  if (issued.length === 0) return
  db.transaction(() => {
    for (const { companyId, yearId, productId } of issued)
      keepPricesOfProduct(companyId, yearId ?? undefined, productId)
    db.run(`UPDATE stock_moves SET is_cost_said = 0 WHERE ${UNMARKED_ISSUES}`)
  })
}

/**
 * Marks each of the product's differently priced issues as priced by a user or by an earlier version. The
 * database does not say which it was, but the product's current cost does: with a user's price the difference
 * became a gain or loss at once, otherwise it stayed in the cost of the remaining stock.
 */
function keepPricesOfProduct(companyId: string, yearId: string | undefined, productId: string): void {
  const { cost = 0, mispriced } = replayMoves(companyId, yearId, productId)
  const mark = (costOrigin: number) => {
    for (const { moveId } of mispriced)
      db.run(
        'UPDATE stock_moves SET is_cost_said = ? WHERE id = ? AND is_cost_said IS NOT 0',
        costOrigin,
        moveId,
      )
  }
  if (mispriced.length === 0) return
  mark(1)
  const known = stockInYear(companyId, yearId, productId).cost
  const costIfSaid = costByMoves(companyId, yearId, productId)
  if (Math.abs(cost - known) <= Math.abs(costIfSaid - known)) mark(PRICED_BY_EARLIER_VERSION)
}

onStartup('production', keepEarlierPrices)
