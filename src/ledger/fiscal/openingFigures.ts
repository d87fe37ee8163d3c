import { db } from '../../db/connections.ts'
import type { FiscalYear } from './context.ts'

/** SQL: manual opening entries of a later year that were posted after the document or entry. */
const IN_BALANCES = `SELECT 1 FROM journal_entries written
  JOIN journal_entries opening ON opening.company_id = written.company_id AND opening.date > ?
    AND opening.reference_type = 'OPENING' AND opening.status = 'POSTED' AND COALESCE(opening.reference_id, '') = ''
  WHERE written.company_id = ? AND (written.id = ? OR written.reference_id = ?)
    AND (COALESCE(opening.posted_at, opening.created_at), opening.rowid)
      > (COALESCE(written.posted_at, written.created_at), written.rowid)`

/** SQL: products of the document that were received into a later year after it, against equity. */
const IN_GOODS = `SELECT 1 FROM stock_moves moved
  JOIN stock_moves received ON received.product_id = moved.product_id AND received.rowid > moved.rowid
    AND received.move_date > ? AND received.type = 'IN' AND received.stock_change > 0 AND received.reference_type = 'WAREHOUSE_DOCUMENT'
  JOIN journal_entries receipt ON receipt.company_id = received.company_id
    AND receipt.reference_id = received.reference_id AND receipt.status = 'POSTED'
  JOIN journal_lines line ON line.entry_id = receipt.id AND line.credit > 0
  JOIN accounts account ON account.id = line.account_id AND account.type = 'EQUITY'
  WHERE moved.company_id = ? AND moved.reference_id = ?`

/**
 * Whether the opening balances or opening stock of a later year were entered after this document, and so
 * already contain it.
 */
export const isBroughtForward = ({ company_id, end_date }: FiscalYear, documentId: string): boolean =>
  db.get(
    `${IN_BALANCES} UNION ALL ${IN_GOODS} LIMIT 1`,
    end_date,
    company_id,
    documentId,
    documentId,
    end_date,
    company_id,
    documentId,
  ) !== undefined
