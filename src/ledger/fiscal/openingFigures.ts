import { db } from '../../db/connections.ts'
import { IS_COUNT } from '../../db/stockDays.ts'
import type { FiscalYear } from './context.ts'

/** SQL: manual opening entries of a later year that were posted after the document or entry. */
const IN_BALANCES = `SELECT 1 FROM journal_entries written
  JOIN journal_entries opening ON opening.company_id = written.company_id AND opening.date > ?
    AND opening.reference_type = 'OPENING' AND opening.status = 'POSTED' AND COALESCE(opening.reference_id, '') = ''
  WHERE written.company_id = ? AND (written.id = ? OR written.reference_id = ?)
    AND (COALESCE(opening.posted_at, opening.created_at), opening.rowid)
      > (COALESCE(written.posted_at, written.created_at), written.rowid)`

/** A day on which a later year has received a product in a warehouse where the document has moved it. */
interface DayOfReceipts {
  productId: string
  warehouseId: string | null
  /** The quantity received in the later year until the end of this day. */
  received: number
  /** The quantity that the document's year has left, with the document and without it. */
  left: number
  leftWithout: number
  /** Whether a receipt of this day was written after the document. */
  isLater: 0 | 1
  /** Whether the document had been written before this day. */
  isExpected: 0 | 1
}

/**
 * Moves that were written after a count of a later day have not changed what their year has left. The unary plus keeps
 * SQLite from reading all moves of the warehouse.
 */
const RECEIPTS_BY_DAY = `WITH moved AS (
    SELECT product_id, warehouse_id, fiscal_year_id, move_date, created_at, stock_change AS change, rowid AS row
    FROM stock_moves WHERE company_id = ? AND reference_id = ?
    UNION ALL
    SELECT product_id, destination_warehouse_id, fiscal_year_id, move_date, created_at, quantity, rowid
    FROM stock_moves WHERE company_id = ? AND reference_id = ? AND type = 'TRANSFER'),
  changed AS (
    SELECT product_id, warehouse_id, SUM(change) AS change, MAX(row) AS row, MAX(created_at) AS written,
      (SELECT TOTAL(held_in_year) FROM stock_days WHERE product_id = moved.product_id AND is_latest
         AND warehouse_id IS moved.warehouse_id AND fiscal_year_id IS moved.fiscal_year_id) AS left
    FROM moved WHERE NOT EXISTS (
      SELECT 1 FROM stock_moves counted
      WHERE counted.product_id = moved.product_id AND counted.warehouse_id IS moved.warehouse_id
        AND counted.fiscal_year_id IS moved.fiscal_year_id AND counted.move_date > moved.move_date
        AND counted.rowid < moved.row AND ${IS_COUNT('counted')})
    GROUP BY product_id, warehouse_id, fiscal_year_id)
  SELECT changed.product_id AS productId, changed.warehouse_id AS warehouseId,
    ROUND(SUM(SUM(received.quantity)) OVER (
      PARTITION BY changed.product_id, changed.warehouse_id ORDER BY received.move_date), 4) AS received,
    ROUND(left, 4) AS left, ROUND(left - change, 4) AS leftWithout, MAX(received.rowid) > row AS isLater,
    written < received.move_date AS isExpected
  FROM changed JOIN stock_moves received ON received.product_id = changed.product_id
    AND +received.warehouse_id IS changed.warehouse_id AND received.move_date > ? AND received.type = 'IN'
    AND received.reference_type = 'WAREHOUSE_DOCUMENT' AND received.undoes IS NULL
  JOIN warehouse_documents document ON document.id = received.reference_id
    AND document.doc_type = 'RECEIPT' AND document.reversal_document_id IS NULL
  GROUP BY changed.product_id, changed.warehouse_id, received.move_date ORDER BY received.move_date`

/**
 * Whether a later year has opened with the document's goods: its first receipts have brought in exactly what the
 * document's year has left with it.
 *
 * Example: 100 pieces were left and received on 1 January. 19 more came on 8 January, but were also entered into the old
 * year by mistake, which now has 119 left. The later year has opened with 100, so without the mistake.
 *
 * If nothing else was left, the receipt can also be a delivery that was entered into the wrong year first. It is opening
 * stock only if the document had been written before the day of the receipt.
 */
function isInOpeningStock({ company_id, end_date }: FiscalYear, documentId: string): boolean {
  const document = [company_id, documentId]
  const days = db.all<DayOfReceipts>(RECEIPTS_BY_DAY, ...document, ...document, end_date)
  const goods = Map.groupBy(days, ({ productId, warehouseId }) => `${productId} ${warehouseId}`)
  return [...goods.values()].some((ofGoods) => {
    const opening = ofGoods.find(({ received, left, leftWithout }) => [left, leftWithout].includes(received))
    if (!opening?.isLater || opening.received === opening.leftWithout) return false
    return opening.leftWithout !== 0 || opening.isExpected === 1
  })
}

/**
 * Whether the opening balances or opening stock of a later year were entered after this document, and so
 * already contain it.
 */
export const isBroughtForward = (year: FiscalYear, documentId: string): boolean =>
  db.get(IN_BALANCES, year.end_date, year.company_id, documentId, documentId) !== undefined ||
  isInOpeningStock(year, documentId)
