import { safeDivide } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { LongList } from '../../db/longList.ts'
import { and, type SqlClause } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import { defaultWarehouse } from '../../ledger/chart/linked.ts'
import { buildDateColumnFyClause, getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { type DocumentType, kindOf, type Purpose } from './kinds.ts'

/*
 * Reads warehouse documents: receipts, issues, transfers, adjustments and counts, including those of production.
 *
 * A document begins as a draft (`drafts.ts`), whose lines `lines.ts` reads from the request. Posting moves its goods
 * (`posting.ts`) and books their value (`entries.ts`). A posted document is not deleted, but reversed by a
 * counter-document (`reversal.ts`).
 */

export type DocumentStatus = 'DRAFT' | 'APPROVED' | 'POSTED' | 'CANCELLED'

/** A stored warehouse document. */
interface StoredDocument {
  id: string
  company_id: string
  document_number: string
  doc_type: DocumentType
  source_warehouse_id: string | null
  destination_warehouse_id: string | null
  document_date: string
  status: DocumentStatus
  total_amount: number
  /** Null if the caller has not stated it. Words in the reason and notes then decide how the document is booked. */
  purpose: Purpose | null
  reason: string
  notes: string
  created_by: string | null
  approved_by: string | null
  posted_by: string | null
  posted_at: string | null
  /** The entry booked for the document. For a reversal, the entry that reverses the original one. */
  journal_entry_id: string | null
  /** The document that reverses this one. */
  reversal_document_id: string | null
  created_at: string
  updated_at: string
}

/** The fields of a document apart from lines, number and status. */
export type DocumentHead = Pick<
  StoredDocument,
  | 'company_id'
  | 'doc_type'
  | 'document_date'
  | 'source_warehouse_id'
  | 'destination_warehouse_id'
  | 'purpose'
  | 'reason'
  | 'notes'
>

interface NamedDocument extends StoredDocument {
  source_warehouse_name: string | null
  destination_warehouse_name: string | null
  created_by_name: string | null
  posted_by_name: string | null
  reversal_document_number: string | null
}

export interface ListedDocument extends NamedDocument {
  items_count: number
}

export interface WarehouseDocument extends NamedDocument {
  approved_by_name: string | null
  items: DocumentItem[]
}

export interface DocumentItem {
  id: string
  document_id: string
  product_id: string
  /** In the line's unit, like `unit_cost`. */
  quantity: number
  unit: string | null
  /** Base units of the product in one unit of the line. */
  conversion_factor: number
  base_quantity: number
  /** For counts: the quantity that the books said, in the line's unit like `difference_quantity`. */
  system_quantity: number
  difference_quantity: number
  unit_cost: number
  total_cost: number
  lot_id: string | null
  serial_number: string | null
  notes: string
  product_name: string
  product_sku: string | null
  product_unit: string | null
  product_barcode: string | null
  lot_number: string | null
  lot_exp_date: string | null
}

/** Days are `YYYY-MM-DD`, and both ends of the range are included. */
export interface DocumentFilter {
  docType?: string
  status?: string
  /** Matches the source or the destination. */
  warehouseId?: string
  fromDate?: string
  toDate?: string
  /** "ALL" selects all years. A date range does so too. */
  fiscalYearId?: string
}

const documentsWith = (column: string, { sql }: SqlClause): string =>
  `SELECT document.*, source.name AS source_warehouse_name, destination.name AS destination_warehouse_name,
     creator.name AS created_by_name, poster.name AS posted_by_name,
     reversal.document_number AS reversal_document_number, ${column}
   FROM warehouse_documents document
   LEFT JOIN warehouses source ON source.id = document.source_warehouse_id
   LEFT JOIN warehouses destination ON destination.id = document.destination_warehouse_id
   LEFT JOIN users creator ON creator.id = document.created_by
   LEFT JOIN users approver ON approver.id = document.approved_by
   LEFT JOIN users poster ON poster.id = document.posted_by
   LEFT JOIN warehouse_documents reversal ON reversal.id = document.reversal_document_id
   WHERE ${sql} ORDER BY document.document_date DESC, document.created_at DESC, document.rowid DESC`

/** Documents of the viewed fiscal year or, if a date is given, of all years. The latest first. */
export function documentList(companyId: string, filter: DocumentFilter = {}): LongList<ListedDocument> {
  const { docType, status, warehouseId, fromDate, toDate, fiscalYearId } = filter
  const year = fromDate || toDate ? undefined : getEffectiveFiscalYear(companyId, fiscalYearId)
  const when = (sql: string, value: string | undefined) => (value ? { sql, params: [value] } : undefined)
  const itemsCount =
    '(SELECT COUNT(*) FROM warehouse_document_items WHERE document_id = document.id) AS items_count'
  return new LongList({
    table: 'warehouse_documents document',
    by: 'document.document_date',
    scope: and(
      when('document.company_id = ?', companyId),
      buildDateColumnFyClause(year, 'document.document_date'),
      when('document.document_date >= ?', fromDate),
      when('document.document_date <= ?', toDate),
    ),
    filters: [
      when('document.doc_type = ?', docType),
      when('document.status = ?', status),
      when('? IN (document.source_warehouse_id, document.destination_warehouse_id)', warehouseId),
    ],
    read: (where) => db.all<ListedDocument>(documentsWith(itemsCount, where), ...where.params),
  })
}

export const getDocuments = (...asked: Parameters<typeof documentList>): ListedDocument[] =>
  documentList(...asked).all()

export function getDocument(companyId: string, id: string): WarehouseDocument | undefined {
  const condition = { sql: 'document.company_id = ? AND document.id = ?', params: [companyId, id] }
  const document = db.get<WarehouseDocument>(
    documentsWith('approver.name AS approved_by_name', condition),
    ...condition.params,
  )
  return document && { ...document, items: itemsOf(id) }
}

export function requireDocument(companyId: string, id: string): WarehouseDocument {
  const document = getDocument(companyId, id)
  if (!document) throw new Refusal('السند المخزني غير موجود.')
  return document
}

/** The cost per base unit, also for a line that has counted zero. */
export const baseUnitCost = (item: DocumentItem): number =>
  safeDivide(item.total_cost, item.base_quantity, item.unit_cost / (item.conversion_factor || 1))

/** The warehouse whose stock the document changes. For a transfer, the source. */
export function warehouseIdOf(head: DocumentHead): string | null {
  const { source_warehouse_id: source, destination_warehouse_id: destination } = head
  if (kindOf(head.doc_type).move !== 'IN') return source ?? destination
  return destination ?? source ?? defaultWarehouse(head.company_id)?.id ?? null
}

/**
 * Some columns are returned under a second name, which pages read. Lines of earlier versions have no `base_quantity`,
 * so it is computed.
 */
const itemsOf = (documentId: string): DocumentItem[] =>
  db.all<DocumentItem>(
    `SELECT item.*, COALESCE(NULLIF(item.base_quantity, 0), item.quantity * item.conversion_factor) AS base_quantity,
       product.name AS product_name, product.sku AS product_sku, product.unit AS product_unit,
       product.barcode AS product_barcode, lot.lot_number, lot.exp_date AS lot_exp_date,
       item.product_id AS productId, item.system_quantity AS systemQuantity,
       item.difference_quantity AS differenceQuantity, item.unit_cost AS unitCost, item.total_cost AS totalCost,
       item.lot_id AS lotId, item.serial_number AS serialNumber
     FROM warehouse_document_items item
     JOIN products product ON product.id = item.product_id
     LEFT JOIN product_lots lot ON lot.id = item.lot_id
     WHERE item.document_id = ? ORDER BY item.rowid`,
    documentId,
  )
