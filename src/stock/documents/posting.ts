import { sum } from '../../../core/aggregates.ts'
import { packsNote } from '../../../core/units.ts'
import { existingUserId } from '../../company/users.ts'
import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { lastMoveOf, positionOfReversal } from '../days.ts'
import { logInventoryAudit } from '../inventoryAudit.ts'
import { quantityLeaving } from '../lastPack.ts'
import { assertTrackable, type TrackedMovement, trackLine } from '../lots/tracking.ts'
import { writeAdjustment } from '../moves/recording.ts'
import { allowsNegativeStock } from '../negativeStock.ts'
import { writeStockMove } from '../writer.ts'
import { assertDocumentAvailable } from './availability.ts'
import {
  baseUnitCost,
  type DocumentItem,
  requireDocument,
  type WarehouseDocument,
  warehouseIdOf,
} from './documents.ts'
import { generateDocumentJournalEntry } from './entries.ts'
import { kindOf, takesFromSource } from './kinds.ts'

export interface PostingOptions {
  allowNegativeStock?: boolean
  /** For corrections: returns the earlier move of a product whose position within the day the new one takes. */
  inPlaceOf?: (productId: string) => string | undefined
}

/** Posts a draft in one transaction: moves its goods, books their value and sets its status. */
export function postDocument(
  ctx: Ctx,
  id: string,
  { allowNegativeStock = false, inPlaceOf }: PostingOptions = {},
) {
  return db.transaction(() => {
    const document = requireDocument(ctx.companyId, id)
    const { document_number: documentNumber, posted_at } = document
    assertOpenFor(ctx, 'STOCK', document.document_date)
    if (document.status === 'POSTED') {
      const message = `السند (${documentNumber}) مرحل مسبقاً في ${posted_at}. تم منع التكرار.`
      return { success: true, alreadyPosted: true, message, document }
    }
    if (document.status === 'CANCELLED') throw new Refusal(`لا يمكن ترحيل سند ملغي (${documentNumber}).`)
    const undone = documentUndoneBy(document)
    const undoes = ({ product_id: productId }: DocumentItem) =>
      undone && lastMoveOf(ctx.companyId, undone, { productId })
    if (!allowNegativeStock)
      assertDocumentAvailable(
        document,
        (line) => !positionOfReversal(ctx.companyId, undoes(line), document.document_date),
      )
    assertTrackable(trackedBy(document), document.items)

    const poster = existingUserId(ctx.user.id) ?? null
    const mayBecomeNegative = allowNegativeStock || allowsNegativeStock(ctx.companyId, 'warehouseDocument')
    for (const line of document.items)
      moveGoods(ctx, document, line, {
        mayBecomeNegative,
        undoes: undoes(line),
        inPlaceOf: inPlaceOf?.(line.product_id),
      })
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

function moveGoods(
  ctx: Ctx,
  document: WarehouseDocument,
  line: DocumentItem,
  {
    mayBecomeNegative,
    ...replaced
  }: { mayBecomeNegative: boolean; undoes: string | undefined; inPlaceOf: string | undefined },
): void {
  const { move: type, isCount } = kindOf(document.doc_type)
  const { product_id: productId, base_quantity: quantity } = line
  const unitCost = baseUnitCost(line)
  trackLine(ctx, trackedBy(document), line)
  const write = type === 'ADJUSTMENT' && !mayBecomeNegative ? writeAdjustment : writeStockMove
  const goods = { productId, warehouseId: warehouseIdOf(document), quantity }
  const leaves = takesFromSource(document.doc_type) && !replaced.undoes
  const moved = leaves ? quantityLeaving(document.company_id, goods, document.document_date) : quantity
  write(ctx, {
    productId,
    type,
    quantity: isCount ? countedSoFar(document, line) : moved,
    isCount,
    unitCost,
    warehouseId: warehouseIdOf(document),
    destinationWarehouseId: document.destination_warehouse_id,
    date: document.document_date,
    ...replaced,
    referenceType: 'WAREHOUSE_DOCUMENT',
    referenceId: document.id,
    notes: moveNotes(document, line),
  })
}

/**
 * The total quantity of the line's product up to and including this line of a count, because a product may be counted
 * in several lines. Each move sets the stock to the total so far.
 */
function countedSoFar({ items }: WarehouseDocument, line: DocumentItem): number {
  const counted = items.slice(0, items.indexOf(line) + 1)
  return sum(
    counted.filter(({ product_id }) => product_id === line.product_id),
    'base_quantity',
    4,
  )
}

function trackedBy(document: WarehouseDocument): TrackedMovement {
  const { move: type } = kindOf(document.doc_type)
  return {
    companyId: document.company_id,
    type,
    takenFrom: takesFromSource(document.doc_type) ? document.source_warehouse_id : null,
    broughtTo:
      type === 'TRANSFER'
        ? document.destination_warehouse_id
        : type === 'IN'
          ? warehouseIdOf(document)
          : null,
    referenceType: 'WAREHOUSE_DOCUMENT',
    referenceId: document.id,
    number: document.document_number,
  }
}

const documentUndoneBy = ({ id }: WarehouseDocument): string | undefined =>
  db.get<{ id: string }>('SELECT id FROM warehouse_documents WHERE reversal_document_id = ?', id)?.id

function moveNotes({ document_number }: WarehouseDocument, line: DocumentItem): string {
  const { notes, conversion_factor, base_quantity, product_unit } = line
  const packs = conversion_factor > 1 ? packsNote(line, { quantity: base_quantity, unit: product_unit }) : ''
  return (notes || `حركة مستندية ${document_number}`) + packs
}
