import { textOf } from '../../../core/text.ts'
import { requireApproval } from '../../access/approval.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { cancellationDay, type DocumentToUndo } from '../../ledger/fiscal/cancellationDay.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { type JournalEntry, writeReversal } from '../../ledger/journal/writer.ts'
import { lastMoveOf, positionOfReversal } from '../days.ts'
import { logInventoryAudit } from '../inventoryAudit.ts'
import { addRemedyToShortage } from '../leftBehind.ts'
import { allowsNegativeStock } from '../negativeStock.ts'
import { openingGoods } from '../products/openingGoods.ts'
import { deactivateCounts } from '../writer.ts'
import { assertLineAvailable } from './availability.ts'
import {
  baseUnitCost,
  type DocumentHead,
  type DocumentItem,
  requireDocument,
  type WarehouseDocument,
  warehouseIdOf,
} from './documents.ts'
import { insertDocument } from './drafts.ts'
import { isAdjusting, kindOf, REVERSED_BY } from './kinds.ts'
import type { NewItem } from './lines.ts'
import { type PostingOptions, postDocument } from './posting.ts'
import { changesBy } from './stockChanges.ts'

/**
 * Added to the refusal if the goods of the document have already left: how to correct a document that only contains a
 * mistake.
 */
const remedyFor = ({ company_id, id }: WarehouseDocument): string =>
  openingGoods(company_id, { documentId: id }).length > 0
    ? 'إن كان السند خاطئاً فقط، فلا تعكسه: صحّح كميته وتكلفته بزر «تصحيح الرصيد الافتتاحي» في تفاصيله.'
    : 'إن كان السند خاطئاً فقط، فسجّل السند الصحيح بتاريخه أولاً، ثم ألغِ هذا.'

/** What `cancellationDay` needs to know about a warehouse document. */
export const documentToUndo = ({ id, document_date }: WarehouseDocument): DocumentToUndo => ({
  id,
  date: document_date,
  gate: 'STOCK',
})

/**
 * Reverses a posted document by posting a counter-document, and reverses its entry. If `inPlaceOf` is given, the
 * document is being replaced: it is reversed on its own day, without checking the stock in between. `date` is set if the
 * user has chosen the day.
 */
export function reverseDocument(
  ctx: Ctx,
  id: string,
  statedReason: unknown,
  { inPlaceOf, date: chosenDay }: Pick<PostingOptions, 'inPlaceOf'> & { date?: unknown } = {},
) {
  const { companyId } = ctx
  const isReplaced = inPlaceOf !== undefined
  const document = requireDocument(companyId, id)
  const act = { action: 'REVERSE_WAREHOUSE_DOCUMENT', entityType: 'WarehouseDocument', entityId: id }
  requireApproval(ctx, act)
  if (document.status !== 'POSTED') throw new Refusal('لا يمكن إلغاء أو عكس سند غير مرحل.')
  if (document.reversal_document_id) throw new Refusal('هذا السند معكوس مسبقاً بموجب سند تسوية آخر.')
  const reason = textOf(statedReason)
  const { document_date: date } = document
  const day = isReplaced ? date : cancellationDay(ctx, { ...documentToUndo(document), chosenDay })
  const head = reversalOf(document, day, reason)
  assertOpenFor(ctx, 'STOCK', head.document_date)
  const wayOut = remedyFor(document)
  // Goods covered by a later count don't reduce the current stock, so they need no check.
  for (const item of document.items)
    if (!isReplaced && !wasCounted(document, item.product_id, head))
      addRemedyToShortage(wayOut, () => assertLineAvailable(head, item))

  return db.transaction(() => {
    const reversalDocument = insertDocument(ctx, head, reversedLines(document))
    const { id: reversalDocId } = reversalDocument
    // Link the documents before posting, because posting recognises a reversal by this link and books nothing.
    updateRow('warehouse_documents', id, { reversal_document_id: reversalDocId })
    const allowNegativeStock = isReplaced || allowsNegativeStock(companyId, 'warehouseDocument')
    const postResult = addRemedyToShortage(wayOut, () =>
      postDocument(ctx, reversalDocId, { allowNegativeStock, inPlaceOf }),
    )
    deactivateCounts(companyId, id)
    const entryId = reverseDocumentJournalEntry(document, head.document_date, reason, ctx.user.name)
    for (const { id: journal_entry_id } of furtherEntriesOf(document))
      reverseDocumentJournalEntry(
        { ...document, journal_entry_id },
        head.document_date,
        reason,
        ctx.user.name,
      )
    updateRow('warehouse_documents', reversalDocId, { journal_entry_id: entryId })
    const details = { originalDoc: document.document_number, reversalDocId, reason }
    logInventoryAudit(ctx, 'DOC_REVERSE', 'warehouse_document', id, details)
    return { success: true, originalDocumentId: id, reversalDocument, postResult }
  })
}

/** Whether a count already covered these goods when the document was written. */
function wasCounted(
  { company_id, id }: WarehouseDocument,
  productId: string,
  { document_date }: DocumentHead,
): boolean {
  return (
    positionOfReversal(company_id, lastMoveOf(company_id, id, { productId }), document_date) !== undefined
  )
}

function reversalOf(document: WarehouseDocument, document_date: string, reason: string): DocumentHead {
  const { company_id, doc_type, document_number } = document
  return {
    company_id,
    doc_type: REVERSED_BY[kindOf(doc_type).move],
    document_date,
    ...reversedWarehouses(document),
    purpose: null,
    reason: `عكس السند ${document_number}: ${reason || 'تصحيح أخطاء'}`,
    notes: `سند تسوية وعكس تلقائي للسند ${document_number}`,
  }
}

/** Goods return to the warehouse that they came from. Counts and adjustments are reversed in their own warehouse. */
function reversedWarehouses(document: WarehouseDocument) {
  const { source_warehouse_id: source, destination_warehouse_id: destination } = document
  switch (kindOf(document.doc_type).move) {
    case 'ADJUSTMENT':
      return { source_warehouse_id: warehouseIdOf(document), destination_warehouse_id: null }
    case 'IN':
      return { source_warehouse_id: enteredWarehouse(document), destination_warehouse_id: source }
    default:
      return { source_warehouse_id: destination, destination_warehouse_id: source }
  }
}

/**
 * Goods returned from production may have gone to the default warehouse of that time, so the warehouse is read from the
 * move.
 */
function enteredWarehouse({ company_id, id }: WarehouseDocument): string | null {
  const move = db.get<{ warehouse_id: string | null }>(
    'SELECT warehouse_id FROM stock_moves WHERE company_id = ? AND reference_id = ?',
    company_id,
    id,
  )
  return move?.warehouse_id ?? null
}

function reversedLines(document: WarehouseDocument): NewItem[] {
  const changes = isAdjusting(document.doc_type) ? changesBy(document) : []
  return document.items.map((item, index) => {
    const line = oppositeLine(item, changes[index])
    const { product_id, quantity, unit, conversion_factor, base_quantity, unit_cost } = line
    return {
      product_id,
      quantity,
      unit,
      conversion_factor,
      base_quantity,
      system_quantity: 0,
      difference_quantity: quantity,
      unit_cost,
      lot_id: line.lot_id,
      serial_number: line.serial_number,
      notes: `عكس البند من السند الأصلي ${document.document_number}`,
    }
  })
}

/** A line of a count or an adjustment becomes the opposite of its actual change. Other lines stay as they are. */
function oppositeLine(item: DocumentItem, change?: number): DocumentItem {
  if (change === undefined) return item
  const inBaseUnits = { unit: item.product_unit, conversion_factor: 1, unit_cost: baseUnitCost(item) }
  return { ...item, ...inBaseUnits, quantity: -change, base_quantity: -change }
}

/**
 * Further entries of the document. Moves dated before a count have changed its result, each with an entry of its own.
 */
const furtherEntriesOf = ({ company_id, id }: WarehouseDocument): { id: string }[] =>
  db.all(
    `SELECT id FROM journal_entries WHERE company_id = ? AND reference_type = 'WAREHOUSE_DOCUMENT' AND reference_id = ?
       AND status = 'POSTED' AND reversal_entry_id IS NULL ORDER BY rowid`,
    company_id,
    id,
  )

/** Reverses an entry and returns the id of the reversal, or that of an existing reversal. */
export function reverseDocumentJournalEntry(
  { company_id, journal_entry_id }: WarehouseDocument,
  date: string,
  reason: string,
  authorizedBy: string,
): string | null {
  const entry = findOwned<JournalEntry>('journal_entries', company_id, journal_entry_id)
  if (!entry || entry.reversal_entry_id) return entry?.reversal_entry_id ?? null
  return writeReversal(entry, {
    date,
    description: `عكس وإلغاء القيد رقم ${entry.entry_number} لسند المخزن — ${reason || 'تسوية وعكس مخزني'}`,
    reason: reason || 'عكس قيد السند المخزني',
    authorizedBy: authorizedBy || 'مدير النظام',
    idPrefix: 'je_wd_rev_',
  })
}
