/*
 * Adds the period length to fiscal years and two indexes to their periods.
 */
import { ensureColumns, ensureIndexes } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v34: Migration = {
  version: 34,
  name: '034_configurable_fiscal_year_frequency',
  description: 'Period length of fiscal years',
  up(connection) {
    // SQLite applies the default to existing rows too, so older years count as monthly.
    ensureColumns(connection, 'fiscal_years', { period_frequency: "TEXT DEFAULT 'MONTHLY'" })
    ensureIndexes(connection, {
      name: 'accounting_periods',
      indexes: [
        'idx_accounting_periods_fy_num (fiscal_year_id, period_number)',
        'idx_accounting_periods_dates (fiscal_year_id, start_date, end_date)',
      ],
    })
  },
}
