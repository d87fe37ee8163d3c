import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { bringInAtCost } from '../cost.ts'
import { countedOf, dayBeforeCount, isSameYear } from '../days.ts'
import { logInventoryAudit } from '../inventoryAudit.ts'
import { assertTrackable, type TrackedMovement, trackLine } from '../lots/tracking.ts'
import { writeAdjustment } from '../moves/recording.ts'
import { allowsNegativeStock } from '../negativeStock.ts'
import { knownUser, writeStockMove } from '../writer.ts'
import { assertDocumentAvailable } from './availability.ts'
import {
  baseUnitCost,
  type DocumentItem,
  placeOf,
  requireDocument,
  type WarehouseDocument,
} from './documents.ts'
import { generateDocumentJournalEntry } from './entries.ts'
import { kindOf, takesFromSource } from './kinds.ts'

/** Moves the goods of a document, brings their value into the ledger, and closes the document, all at once. */
export function postDocument(ctx: Ctx, id: string, { allowNegativeStock = false } = {}) {
  return db.transaction(() => {
    const document = requireDocument(ctx.companyId, id)
    const { document_number: documentNumber, posted_at } = document
    assertOpenFor(ctx, 'STOCK', document.document_date)
    if (document.status === 'POSTED') {
      const message = `السند (${documentNumber}) مرحل مسبقاً في ${posted_at}. تم منع التكرار.`
      return { success: true, alreadyPosted: true, message, document }
    }
    if (document.status === 'CANCELLED') throw new Refusal(`لا يمكن ترحيل سند ملغي (${documentNumber}).`)
    if (!allowNegativeStock)
      assertDocumentAvailable(document, ({ product_id }) => !undoneGoods(document, product_id))
    assertTrackable(trackedBy(document), document.items)

    const poster = knownUser(ctx.user.id) ?? null
    const mayBeMissing = allowNegativeStock || allowsNegativeStock(ctx.companyId, 'warehouseDocument')
    for (const line of document.items) moveGoods(ctx, document, line, mayBeMissing)
    const journalEntryId = generateDocumentJournalEntry(document, poster)
    db.run(
      `UPDATE warehouse_documents SET status = 'POSTED', posted_by = ?, posted_at = datetime('now'),
         journal_entry_id = ?, updated_at = datetime('now') WHERE id = ?`,
      poster,
      journalEntryId,
      id,
    )
    logInventoryAudit(ctx, 'DOC_POST', 'warehouse_document', id, { documentNumber, journalEntryId })
    const message = `تم ترحيل السند المخزني وتحديث الأرصدة${journalEntryId ? ' وقيود اليومية' : ''} بنجاح.`
    const posted = requireDocument(ctx.companyId, id)
    return { success: true, message, documentNumber, journalEntryId, document: posted }
  })
}

function moveGoods(ctx: Ctx, document: WarehouseDocument, line: DocumentItem, mayBeMissing: boolean): void {
  const { move: type, bringsCost } = kindOf(document.doc_type)
  const { product_id: productId, base_quantity: quantity } = line
  const unitCost = baseUnitCost(line)
  if (bringsCost) {
    const { company_id, document_date: date } = document
    const counted = countedOf(company_id, [{ productId, quantity, warehouseId: placeOf(document) }], date)
    bringInAtCost(ctx, { productId, quantity, unitCost, date, counted })
  }
  trackLine(ctx, trackedBy(document), line)
  const write = type === 'ADJUSTMENT' && !mayBeMissing ? writeAdjustment : writeStockMove
  const undone = undoneGoods(document, productId)
  write({
    companyId: document.company_id,
    productId,
    type,
    quantity,
    unitCost,
    warehouseId: placeOf(document),
    destinationWarehouseId: document.destination_warehouse_id,
    date: undone?.date ?? document.document_date,
    inPlaceOf: undone?.inPlaceOf,
    referenceType: 'WAREHOUSE_DOCUMENT',
    referenceId: document.id,
    notes: moveNotes(document, line),
    createdBy: ctx.user.id,
  })
}

function trackedBy(document: WarehouseDocument): TrackedMovement {
  const { move: type } = kindOf(document.doc_type)
  return {
    companyId: document.company_id,
    type,
    takenFrom: takesFromSource(document.doc_type) ? document.source_warehouse_id : null,
    broughtTo:
      type === 'TRANSFER' ? document.destination_warehouse_id : type === 'IN' ? placeOf(document) : null,
    referenceType: 'WAREHOUSE_DOCUMENT',
    referenceId: document.id,
    number: document.document_number,
  }
}

/**
 * Of a document that takes another one back, where the goods of that lie, if they had been counted since. What a count has
 * found goes where the count stands: another one of the same day, or a later one, says what there is.
 */
function undoneGoods(
  { company_id, id, document_date: undoneOn }: WarehouseDocument,
  productId: string,
): { date: string; inPlaceOf?: string } | undefined {
  const undone = db.get<{ id: string; doc_type: string; date: string; move_id: string }>(
    `SELECT document.id, doc_type, document_date AS date, sm.id AS move_id FROM warehouse_documents document
     LEFT JOIN stock_moves sm ON sm.company_id = document.company_id AND reference_id = document.id AND product_id = ?
     WHERE reversal_document_id = ? ORDER BY sm.rowid DESC LIMIT 1`,
    ...[productId, id],
  )
  if (!undone) return undefined
  const { date, move_id: inPlaceOf } = undone
  if (undone.doc_type === 'COUNT')
    return isSameYear(company_id, date, undoneOn) ? { date, inPlaceOf } : undefined
  const day = dayBeforeCount(company_id, undone.id, { productId, warehouseId: null, undoneOn })
  return day ? { date: day } : undefined
}

function moveNotes({ document_number }: WarehouseDocument, line: DocumentItem): string {
  const { notes, quantity, unit, conversion_factor, base_quantity } = line
  const packs = conversion_factor > 1 ? ` (${quantity} ${unit || 'عبوة'} = ${base_quantity} قطعة)` : ''
  return (notes || `حركة مستندية ${document_number}`) + packs
}
