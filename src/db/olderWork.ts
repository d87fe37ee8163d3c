import { COUNTED_ENTRY, reckonAccountDays } from './accountDays.ts'
import type { Connection } from './connection.ts'
import { reckonSaleCosts } from './saleCosts.ts'
import { reckonKeptStock, reckonStockDays } from './stockDays.ts'
import { reckonVoucherAllocations } from './voucherAllocations.ts'

/** What accounts have moved, as it is kept by day, as entries sum it up, and as their lines have it. */
const KEPT = 'SELECT TOTAL(debit) AS moved FROM account_days WHERE is_latest'
const SUMMED_UP = `SELECT TOTAL(total_debit) AS moved FROM journal_entries je WHERE ${COUNTED_ENTRY('je')}`
const WRITTEN = `SELECT TOTAL(line.debit) AS moved FROM journal_entries je JOIN journal_lines line ON line.entry_id = je.id
  WHERE ${COUNTED_ENTRY('je')} AND line.account_id IN (SELECT id FROM accounts)`

/** Goods may have moved without any entry, such as to another warehouse. What they have changed is only known since. */
const UNTOLD_MOVE =
  'SELECT 1 FROM stock_moves WHERE stock_change IS NULL AND product_id IN (SELECT id FROM products) LIMIT 1'

/** Sums of fractions are off by less than this part of them. */
const NOISE = 1e-12
const LEAST = 0.001

/**
 * Whoever goes back to an earlier version for a while works with one that knows nothing of the sums that are kept since. What
 * it has written is missing there, so they are all reckoned anew. It is found by the journal and the moves of goods: nothing
 * else leaves these ahead.
 */
export function takeOverOlderWork(connection: Connection): void {
  const movedBy = (sql: string) => connection.get<{ moved: number }>(sql)?.moved ?? 0
  const kept = movedBy(KEPT)
  const isKept = (moved: number) => Math.abs(kept - moved) <= LEAST + NOISE * moved
  // To add up all lines takes long, and very old entries may sum them up wrongly.
  const isJournalKept = isKept(movedBy(SUMMED_UP)) || isKept(movedBy(WRITTEN))
  if (isJournalKept && !connection.get(UNTOLD_MOVE)) return
  console.warn(
    '[Database] Entries or moves of an earlier version are missing in what is kept by day: reckoning anew.',
  )
  connection.transaction(() => {
    reckonAccountDays(connection)
    reckonStockDays(connection)
    reckonKeptStock(connection)
    reckonVoucherAllocations(connection)
    connection.exec(COSTS_OF_ACTIVE_YEARS)
    reckonSaleCosts(connection)
  })
}

/** An earlier version changes the costs of products alone, which are those of the active year. */
const COSTS_OF_ACTIVE_YEARS = `
  INSERT INTO product_costs (company_id, fiscal_year_id, product_id, cost_price)
  SELECT product.company_id, year.id, product.id, COALESCE(product.cost_price, 0)
  FROM products product JOIN fiscal_years year ON year.company_id = product.company_id AND year.is_active
  WHERE true
  ON CONFLICT (product_id, fiscal_year_id) DO UPDATE SET cost_price = excluded.cost_price`
