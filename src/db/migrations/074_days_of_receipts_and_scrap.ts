/*
 * Adds a business date to receipts of finished goods and to scrap, then fills the dates of old
 * receipts from the stock moves of their order. The second receipt of an order takes the date of
 * its second incoming move, but only if both name the same product; otherwise its date stays null.
 * Dates that are already set are not overwritten.
 */
import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v74: Migration = {
  version: 74,
  name: '074_days_of_receipts_and_scrap',
  description: 'Business dates of receipts from production and of scrap',
  up(connection) {
    ensureColumns(connection, 'production_finished_goods_receipts', { receipt_date: 'TEXT' })
    // Existing scrap rows keep null here, so readers must expect it.
    ensureColumns(connection, 'production_scrap_logs', { scrap_date: 'TEXT' })
    // Each receipt has created one stock move, so both are matched by their order. For scrap, the
    // date cannot be recovered.
    connection.exec(`
      WITH moved AS (
        SELECT reference_id, product_id, move_date, ROW_NUMBER() OVER (PARTITION BY reference_id ORDER BY rowid) AS place
        FROM stock_moves WHERE type = 'IN' AND reference_type = 'PRODUCTION_ORDER'
      ), received AS (
        SELECT id, production_order_id, product_id,
          ROW_NUMBER() OVER (PARTITION BY production_order_id ORDER BY rowid) AS place
        FROM production_finished_goods_receipts
      )
      UPDATE production_finished_goods_receipts AS own SET receipt_date = move_date
      FROM received JOIN moved ON moved.reference_id = production_order_id
        AND moved.product_id = received.product_id AND moved.place = received.place
      WHERE received.id = own.id AND own.receipt_date IS NULL`)
  },
}
