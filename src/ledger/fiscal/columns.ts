import { placeStockMoves } from '../../db/backfills.ts'
import { repairColumns } from '../../db/columnRepairs.ts'
import type { Connection } from '../../db/connection.ts'
import { db } from '../../db/connections.ts'
import { ensureIndexes, hasTable } from '../../db/schema.ts'

const REPAIRED_TABLES = ['stock_moves', 'erp_payments', 'sales_returns', 'purchase_returns']

const repaired = new WeakSet<Connection>()

/**
 * Every start gives the file the columns that fiscal years and refunds rely on. This does it for an older file that
 * has become the active one since. It never fails: what cannot be done yet is tried again by the next call.
 */
export function ensureFiscalStockColumns(): void {
  const file = db.getDatabase()
  if (repaired.has(file)) return
  // What is done within somebody's transaction may be undone with it.
  const isLasting = !file.inTransaction
  try {
    file.savepoint(() => {
      repairColumns(file)
      ensureIndexes(file, {
        name: 'stock_moves',
        indexes: ['idx_stock_moves_fy_date (company_id, fiscal_year_id, move_date)'],
      })
      placeStockMoves(file)
    })
    if (isLasting && REPAIRED_TABLES.every((table) => hasTable(file, table))) repaired.add(file)
  } catch {
    // The file is still being made, or another process is writing to it.
  }
}
