/*
 * Adds a flag column to the fiscal years and sets it on one year per company.
 */
import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v25: Migration = {
  version: 25,
  name: '025_fiscal_year_management_and_active_flag',
  description: 'Marks the active fiscal year: the current one, or else the latest open one',
  up(connection) {
    ensureColumns(connection, 'fiscal_years', { is_active: 'INTEGER NOT NULL DEFAULT 0' })
    // The BETWEEN test gives 1 or 0, so DESC puts a year containing today first.
    connection.run(
      `UPDATE fiscal_years SET is_active = 1 WHERE id IN (
         SELECT FIRST_VALUE(id) OVER (PARTITION BY company_id
           ORDER BY date('now') BETWEEN start_date AND end_date DESC, is_closed, start_date DESC)
         FROM fiscal_years)`,
    )
  },
}
