import type { Connection } from '../connection.ts'
import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v130: Migration = {
  version: 130,
  name: '130_costs_of_production_by_day',
  description:
    'Links between production moves and their reversals, so that costs follow the dates of the moves',
  up(connection) {
    ensureColumns(connection, 'stock_moves', { undoes: 'TEXT', is_cost_said: 'INTEGER' })
    ensureColumns(connection, 'production_scrap_logs', { last_move: 'INTEGER' })
    ensureColumns(connection, 'production_finished_goods_receipts', { stock_move_id: 'TEXT' })
    linkReversedIssues(connection)
    linkReversedReceipts(connection)
    linkReceiptsToMoves(connection)
    connection.run(
      `UPDATE production_scrap_logs AS scrap SET last_move = (
         SELECT IFNULL(MAX(rowid), 0) FROM stock_moves WHERE reference_id = scrap.production_order_id
           AND company_id = scrap.company_id AND created_at <= scrap.created_at)
       WHERE last_move IS NULL`,
    )
  },
}

/**
 * Fills in `undoes` for returned material issues. Until now only the text of the notes
 * named the reversed move.
 */
const linkReversedIssues = (connection: Connection) =>
  connection.run(
    `UPDATE stock_moves AS back SET undoes = (
       SELECT id FROM stock_moves issue
       WHERE issue.company_id = back.company_id AND issue.reference_id = back.reference_id AND issue.type = 'OUT'
         AND INSTR(back.notes, 'عكس حركة صرف خامات رقم ' || issue.move_number || ' لأمر الإنتاج') = 1)
     WHERE reference_type = 'PRODUCTION_REVERSAL' AND undoes IS NULL`,
  )

interface ReceiptMove {
  id: string
  reference_id: string
  type: string
}

/** Fills in `undoes` for reversed receipts. A reversal always cancels the latest receipt of its order. */
function linkReversedReceipts(connection: Connection): void {
  const moves = connection.all<ReceiptMove>(
    `SELECT id, reference_id, type FROM stock_moves
     WHERE (reference_type = 'PRODUCTION_ORDER' AND type = 'IN' OR reference_type = 'FINISHED_GOODS_REVERSAL')
       AND reference_id IN (SELECT reference_id FROM stock_moves WHERE reference_type = 'FINISHED_GOODS_REVERSAL')
     ORDER BY rowid`,
  )
  for (const ofOrder of Map.groupBy(moves, ({ reference_id }) => reference_id).values()) {
    const unreversed: string[] = []
    for (const { id, type } of ofOrder)
      if (type === 'IN') unreversed.push(id)
      else connection.run('UPDATE stock_moves SET undoes = ? WHERE id = ?', unreversed.pop() ?? null, id)
  }
}

/** Links receipts to their stock moves. Both were written in the same order. */
const linkReceiptsToMoves = (connection: Connection) =>
  connection.run(
    `WITH back AS MATERIALIZED (SELECT undoes FROM stock_moves WHERE reference_type = 'FINISHED_GOODS_REVERSAL'),
     moved AS MATERIALIZED (
       SELECT id, reference_id AS own, quantity, ROW_NUMBER() OVER (PARTITION BY reference_id ORDER BY rowid) AS place
       FROM stock_moves
       WHERE reference_type = 'PRODUCTION_ORDER' AND type = 'IN' AND id NOT IN (SELECT undoes FROM back WHERE undoes <> '')),
     received AS MATERIALIZED (
       SELECT id, production_order_id AS own, quantity,
         ROW_NUMBER() OVER (PARTITION BY production_order_id ORDER BY rowid) AS place
       FROM production_finished_goods_receipts)
     UPDATE production_finished_goods_receipts AS receipt SET stock_move_id = moved.id
     FROM received JOIN moved USING (own, place, quantity)
     WHERE receipt.id = received.id AND receipt.stock_move_id IS NULL`,
  )
