import { db } from '../../db/connections.ts'
import { onStartup } from '../../startup.ts'
import { costsByMoves } from '../../stock/costByMoves.ts'

/** Of an issue that an earlier version has written, nobody knows whether somebody has said what its goods cost. */
const FROM_EARLIER = "reference_type = 'PRODUCTION_ORDER' AND type = 'OUT' AND is_cost_said IS NULL"

/**
 * Earlier versions have priced some issues by other rules. These keep what they have cost, as if somebody had said it: old
 * books change by what a correction says, and by nothing else.
 */
export function keepEarlierPrices(): void {
  const issued = db.all<{ companyId: string; yearId: string | null; productId: string }>(
    `SELECT DISTINCT company_id AS companyId, fiscal_year_id AS yearId, product_id AS productId
     FROM stock_moves WHERE ${FROM_EARLIER}`,
  )
  if (issued.length === 0) return
  db.transaction(() => {
    for (const { companyId, yearId, productId } of issued)
      for (const { moveId } of costsByMoves(companyId, yearId ?? undefined, productId).mispriced)
        db.run(`UPDATE stock_moves SET is_cost_said = 1 WHERE id = ? AND ${FROM_EARLIER}`, moveId)
    db.run(`UPDATE stock_moves SET is_cost_said = 0 WHERE ${FROM_EARLIER}`)
  })
}

onStartup('production', keepEarlierPrices)
