import { fillMoveDatesAndYears } from '../../db/backfills.ts'
import { repairColumns } from '../../db/columnRepairs.ts'
import type { Connection } from '../../db/connection.ts'
import { db } from '../../db/connections.ts'
import { ensureIndexes, hasTable } from '../../db/schema.ts'

const REPAIRED_TABLES = ['stock_moves', 'erp_payments', 'sales_returns', 'purchase_returns']

const repaired = new WeakSet<Connection>()

/**
 * Adds the columns for fiscal years and refunds if the current file lacks them, for instance after an older
 * file was restored without a restart. Never throws: a failed attempt is repeated on the next call.
 */
export function ensureFiscalStockColumns(): void {
  const file = db.getDatabase()
  if (repaired.has(file)) return
  // Inside a transaction, the repair could still be rolled back.
  const isLasting = !file.inTransaction
  try {
    file.savepoint(() => {
      repairColumns(file)
      ensureIndexes(file, {
        name: 'stock_moves',
        indexes: ['idx_stock_moves_fy_date (company_id, fiscal_year_id, move_date)'],
      })
      fillMoveDatesAndYears(file)
    })
    if (isLasting && REPAIRED_TABLES.every((table) => hasTable(file, table))) repaired.add(file)
  } catch {
    // The file is still being created, or another process is writing to it.
  }
}
