import { AFFECTS_BALANCES, recomputeAccountDays } from './accountDays.ts'
import type { Connection } from './connection.ts'
import { recomputeSaleCosts } from './saleCosts.ts'
import { recomputeStockDays, recomputeStockTotals } from './stockDays.ts'
import { recomputeVoucherAllocations } from './voucherAllocations.ts'

/**
 * Three totals of posted debits, which are equal if all entries are included in `account_days`: the daily
 * balances, the totals stored on entries, and the journal lines.
 */
const SUM_OF_ACCOUNT_DAYS = 'SELECT TOTAL(debit) AS moved FROM account_days WHERE is_latest'
const SUM_OF_ENTRIES = `SELECT TOTAL(total_debit) AS moved FROM journal_entries je WHERE ${AFFECTS_BALANCES('je')}`
const SUM_OF_LINES = `SELECT TOTAL(line.debit) AS moved FROM journal_entries je JOIN journal_lines line ON line.entry_id = je.id
  WHERE ${AFFECTS_BALANCES('je')} AND line.account_id IN (SELECT id FROM accounts)`

/**
 * Finds moves written by an earlier version, which does not fill `stock_change`. Journal totals do not reveal
 * all of them, because transfers between warehouses have no journal entry.
 */
const MOVE_OF_OLDER_VERSION =
  'SELECT 1 FROM stock_moves WHERE stock_change IS NULL AND product_id IN (SELECT id FROM products) LIMIT 1'

/** The relative error of sums of floating-point numbers. */
const RELATIVE_ERROR = 1e-12
const MIN_TOLERANCE = 0.001

/**
 * Users may go back to an earlier version for a while, which does not maintain the precomputed tables
 * (`account_days`, `stock_days` and others). This function detects what such a version has written, by
 * comparing totals and looking for moves without `stock_change`, and rebuilds all of these tables.
 */
export function rebuildAfterOlderVersion(connection: Connection): void {
  const readTotal = (sql: string) => connection.get<{ moved: number }>(sql)?.moved ?? 0
  const accountDaysTotal = readTotal(SUM_OF_ACCOUNT_DAYS)
  const matchesAccountDays = (moved: number) =>
    Math.abs(accountDaysTotal - moved) <= MIN_TOLERANCE + RELATIVE_ERROR * moved
  // Summing up all lines takes long, so that only happens if the first check fails. It can fail because very
  // old entries have wrong totals.
  const isJournalIncluded =
    matchesAccountDays(readTotal(SUM_OF_ENTRIES)) || matchesAccountDays(readTotal(SUM_OF_LINES))
  if (isJournalIncluded && !connection.get(MOVE_OF_OLDER_VERSION)) return
  console.warn(
    '[Database] Entries or moves of an earlier version are missing in the precomputed tables: rebuilding them.',
  )
  connection.transaction(() => {
    recomputeAccountDays(connection)
    recomputeStockDays(connection)
    recomputeStockTotals(connection)
    recomputeVoucherAllocations(connection)
    connection.exec(COSTS_OF_ACTIVE_YEARS)
    recomputeSaleCosts(connection)
  })
}

/** An earlier version only changes `products.cost_price`, which is the cost in the active year. */
const COSTS_OF_ACTIVE_YEARS = `
  INSERT INTO product_costs (company_id, fiscal_year_id, product_id, cost_price)
  SELECT product.company_id, year.id, product.id, COALESCE(product.cost_price, 0)
  FROM products product JOIN fiscal_years year ON year.company_id = product.company_id AND year.is_active
  WHERE true
  ON CONFLICT (product_id, fiscal_year_id) DO UPDATE SET cost_price = excluded.cost_price`
