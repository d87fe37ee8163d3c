import type { Connection } from '../connection.ts'
import { columnsOf, ensureColumns } from '../schema.ts'
import { rebuildStockDaysTable, recomputeStockTotals } from '../stockDays.ts'
import type { Migration } from './registry.ts'

export const v102: Migration = {
  version: 102,
  name: '102_counts_as_differences',
  description: 'Stock counts are kept as differences, and total quantities are sums over all fiscal years',
  up(connection) {
    ensureColumns(connection, 'stock_moves', { found: 'REAL' })
    ensureColumns(connection, 'product_costs', { said_cost: 'REAL', said_since: 'INTEGER' })
    const isOld = columnsOf(connection, 'stock_moves').has('is_swallowed')
    // Earlier versions recorded a cancelled count as its own replacement, and corrections were never counts.
    if (isOld)
      connection.run(
        `UPDATE stock_moves AS sm SET found = stock_change
         WHERE type = 'ADJUSTMENT' AND quantity >= 0 AND in_place_of IS NOT id AND NOT EXISTS (
           SELECT 1 FROM warehouse_documents WHERE id = sm.reference_id AND doc_type <> 'COUNT')`,
      )
    rebuildStockDaysTable(connection)
    connection.run(
      `UPDATE stock_moves SET found = NULL WHERE found IS NOT NULL AND reference_id IN (
         SELECT id FROM warehouse_documents WHERE reversal_document_id <> '')`,
    )
    if (isOld) connection.exec('ALTER TABLE stock_moves DROP COLUMN is_swallowed')
    recomputeStockTotals(connection)
    markManualCosts(connection)
  },
}

/**
 * Marks costs that a user has set by hand, so that later corrections of stock moves do not change them.
 * Whether an edit changed the cost shows in the old values of its audit row, because earlier versions wrote
 * all fields of the form to the new values. The first versions recorded no old values: there it shows in a
 * journal entry for the new cost, written within a second.
 */
const markManualCosts = (connection: Connection) =>
  connection.run(`
    UPDATE product_costs SET said_cost = cost_price, said_since = (SELECT IFNULL(MAX(rowid), 0) FROM stock_moves)
    WHERE (product_id, fiscal_year_id) IN (
      SELECT log.entity_id, year.id FROM audit_logs log JOIN fiscal_years year ON year.company_id = log.company_id
        AND SUBSTR(log.created_at, 1, 10) BETWEEN year.start_date AND year.end_date
      WHERE log.action = 'UPDATE_PRODUCT' AND IIF(json_valid(log.old_values),
        json_type(log.old_values, '$.cost_price') IS NOT NULL,
        EXISTS (SELECT 1 FROM journal_entries WHERE company_id = log.company_id AND +reference_type = 'COST_CHANGE'
          AND reference_id = log.entity_id AND ABS(unixepoch(created_at) - unixepoch(log.created_at)) <= 1)))`)
