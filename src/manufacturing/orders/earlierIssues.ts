import { db } from '../../db/connections.ts'
import { onStartup } from '../../startup.ts'
import { costByMoves, costsByMoves, PRICED_BEFORE } from '../../stock/costByMoves.ts'
import { shelfInYear } from '../../stock/reading.ts'

/** Of an issue that an earlier version has written, nobody knows whether somebody has said what its goods cost. */
const FROM_EARLIER = "reference_type = 'PRODUCTION_ORDER' AND type = 'OUT' AND is_cost_said IS NULL"

/**
 * Earlier versions have priced some issues by other rules. These keep what they have cost: old books change by what a
 * correction says, and by nothing else.
 */
export function keepEarlierPrices(): void {
  const issued = db.all<{ companyId: string; yearId: string | null; productId: string }>(
    `SELECT DISTINCT company_id AS companyId, fiscal_year_id AS yearId, product_id AS productId
     FROM stock_moves WHERE ${FROM_EARLIER}`,
  )
  if (issued.length === 0) return
  db.transaction(() => {
    for (const { companyId, yearId, productId } of issued)
      keepPrices(companyId, yearId ?? undefined, productId)
    db.run(`UPDATE stock_moves SET is_cost_said = 0 WHERE ${FROM_EARLIER}`)
  })
}

/**
 * If a user had said the price, the difference became a gain or a loss at once. Otherwise the goods left on the shelf bear it
 * until now. Nothing is stored about that, but only one of the two explains what these goods cost today.
 */
function keepPrices(companyId: string, yearId: string | undefined, productId: string): void {
  const { cost, mispriced } = costsByMoves(companyId, yearId, productId)
  const mark = (isCostSaid: number) => {
    for (const { moveId } of mispriced)
      db.run(
        'UPDATE stock_moves SET is_cost_said = ? WHERE id = ? AND is_cost_said IS NOT 0',
        isCostSaid,
        moveId,
      )
  }
  if (mispriced.length === 0) return
  mark(1)
  const known = shelfInYear(companyId, yearId, productId).cost
  const costIfSaid = costByMoves(companyId, yearId, productId)
  if (Math.abs(cost - known) <= Math.abs(costIfSaid - known)) mark(PRICED_BEFORE)
}

onStartup('production', keepEarlierPrices)
