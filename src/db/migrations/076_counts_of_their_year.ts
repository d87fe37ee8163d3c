import { decimalPlaces } from '../../../core/numbers.ts'
import { reckonStockDays } from '../stockDays.ts'
import type { Migration } from './registry.ts'

export const v76: Migration = {
  version: 76,
  name: '076_counts_of_their_year',
  description: 'A count speaks for its own year, and goods are worth all decimals of their company',
  up(connection) {
    const exact = connection
      .all<{ company_id: string; places: unknown }>(
        "SELECT company_id, setting_value AS places FROM company_settings WHERE setting_key = 'number_decimal_places'",
      )
      .filter(({ places }) => decimalPlaces(places) > 2)
    for (const { company_id } of exact) reckonStockDays(connection, company_id)
    // A move that was counted in a later year alone is undone like any other. What counts have changed where another
    // year had left something is read from the moves again, like that of the oldest documents.
    connection.exec(`
      UPDATE stock_moves AS sm SET is_swallowed = 0
      WHERE is_swallowed AND NOT EXISTS (
        SELECT 1 FROM stock_days WHERE product_id = sm.product_id
          AND (warehouse_id IS sm.warehouse_id OR warehouse_id = sm.destination_warehouse_id)
          AND fiscal_year_id IS sm.fiscal_year_id AND day > sm.move_date AND is_counted);
      UPDATE stock_moves AS sm SET stock_change = NULL
      WHERE type = 'ADJUSTMENT' AND stock_change IS NOT NULL AND EXISTS (
        SELECT 1 FROM stock_days WHERE product_id = sm.product_id AND warehouse_id IS sm.warehouse_id
          AND fiscal_year_id IS NOT sm.fiscal_year_id AND day < sm.move_date)`)
  },
}
