/** By how much warehouse documents change the stock. */
import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import {
  buildStockMoveFyClause,
  getEffectiveFiscalYear,
  resolveFiscalYearIdForDate,
} from '../../ledger/fiscal/context.ts'
import { heldOn, undoneQuantityAfter } from '../days.ts'
import { moveHistory } from '../moves/history.ts'
import { followStock } from '../reading.ts'
import { type DocumentHead, type WarehouseDocument, warehouseIdOf } from './documents.ts'

/** The quantity that a count should find in the document's warehouse at the end of the document's day. */
export function quantityOnDay(head: DocumentHead, productId: string): number {
  const { company_id, document_date } = head
  const warehouseId = warehouseIdOf(head)
  const held = heldOn(company_id, productId, warehouseId, document_date)
  return round(held + undoneQuantityAfter(company_id, productId, warehouseId, document_date), 4)
}

/**
 * The change that each line of a posted document made to its warehouse. For a count, that is the difference between the
 * counted quantity and the books. Moves dated before the document but written later don't affect it.
 */
export function changesBy(document: WarehouseDocument): number[] {
  const noted = db.all<{ stock_change: number | null }>(
    'SELECT stock_change FROM stock_moves WHERE company_id = ? AND reference_id = ? ORDER BY rowid',
    document.company_id,
    document.id,
  )
  const changes = noted.flatMap(({ stock_change }) => stock_change ?? [])
  return changes.length === noted.length ? changes : changesFromMoves(document)
}

/**
 * The same for documents of earlier versions, whose moves have no stored change. It is computed from the moves of the
 * fiscal year.
 */
function changesFromMoves(document: WarehouseDocument): number[] {
  const { company_id, document_date, items } = document
  const year = getEffectiveFiscalYear(company_id, resolveFiscalYearIdForDate(company_id, document_date))
  const products = items.map(({ product_id }) => product_id)
  const moves = moveHistory(company_id, inList('sm.product_id', products), buildStockMoveFyClause(year))
  return [...followStock(moves, { warehouseId: warehouseIdOf(document) ?? undefined })]
    .filter(({ move }) => move.reference_id === document.id)
    .map(({ change }) => change)
}
