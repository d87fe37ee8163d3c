import { findOwned } from '../db/owned.ts'
import { registerDocumentKinds, type SourceDocument, type SourcedMove } from '../ledger/documentKinds.ts'
import { COST_RULE } from './documents/kinds.ts'

interface WarehouseDocumentRow {
  id: string
  document_number: string
  document_date: string
  doc_type: string
  status: string
  total_amount: number | null
  reason: string | null
  notes: string | null
  journal_entry_id: string | null
  reversal_document_id: string | null
}

type Labels = Readonly<Record<string, string>>

/** Kind of the moves that reverse opening stock while it is being corrected. */
export const OPENING_CANCEL = 'OPENING_CANCEL'

/** Manual moves have no journal entry. */
export const isManualMove = (referenceType: string): boolean => referenceType === 'MANUAL'

/**
 * SQL condition for moves without a document. Reports recognise the purpose of these moves by their notes, and that of all
 * others by their document.
 */
export const HAS_NO_DOCUMENT = (move: string): string =>
  `COALESCE(NULLIF(${move}.reference_type, ''), 'MANUAL') = 'MANUAL'`

const TYPE_LABELS: Labels = {
  RECEIPT: 'إذن إضافة / استلام مخزني',
  ISSUE: 'إذن صرف مخزني',
  TRANSFER: 'إذن تحويل بين المستودعات',
  ADJUSTMENT: 'تسوية مخزنية جردية',
}
const STATE_LABELS: Labels = {
  POSTED: 'مرحل ومقيد بالدفاتر',
  APPROVED: 'معتمد',
  CANCELLED: 'معكوس/ملغي',
}

/**
 * Whether a receipt repeats stock of an earlier year. A receipt with a single entry and without a purpose does not say so.
 * It counts as such if it is booked against equity alone and an earlier year has left each of its products.
 */
const BRINGS_LEFT_GOODS = `COALESCE(je.repeats_earlier_year, NOT EXISTS (
    SELECT 1 FROM journal_lines line JOIN accounts account ON account.id = line.account_id
    WHERE line.entry_id = je.id AND line.credit > 0 AND account.type <> 'EQUITY')
  AND EXISTS (SELECT 1 FROM warehouse_documents WHERE id = je.reference_id AND doc_type = 'RECEIPT')
  AND NOT EXISTS (
    SELECT 1 FROM warehouse_document_items item
    WHERE item.document_id = je.reference_id AND NOT EXISTS (
      SELECT 1 FROM fiscal_years year JOIN stock_days old ON old.company_id = year.company_id
        AND old.fiscal_year_id = year.id AND old.product_id = item.product_id AND old.is_latest
      WHERE year.company_id = je.company_id AND year.end_date < je.date AND old.held_in_year > 0)))`

registerDocumentKinds(
  {
    name: 'سند المخزن',
    table: 'warehouse_documents',
    number: 'document_number',
    entries: ['WAREHOUSE_DOCUMENT', 'WAREHOUSE', 'STOCK_MOVE'],
    list: 'warehouseDocuments',
    opensYear: BRINGS_LEFT_GOODS,
    moves: { WAREHOUSE_DOCUMENT: 'withoutSale' },
    costRule: COST_RULE,
    undoes: '(SELECT id FROM warehouse_documents WHERE reversal_document_id = document.id)',
    bringsGoods: {
      as: ['WAREHOUSE_DOCUMENT'],
      when: "status = 'POSTED' AND reversal_document_id IS NULL",
    },
    source: warehouseDocument,
  },
  {
    name: 'الرصيد المخزني الافتتاحي',
    entries: ['PRODUCT_OPENING'],
    list: 'productOpenings',
    moves: { OPENING: 'own', OPENING_STOCK: 'own', PRODUCT_OPENING: 'own', [OPENING_CANCEL]: 'reversal' },
    source: openingBalance,
  },
  { name: 'التحويل المخزني', moves: { TRANSFER: 'average' } },
  { name: 'الحركة اليدوية', moves: { MANUAL: 'withoutSale', INITIAL: 'withoutSale' } },
  {
    name: 'إعادة تقييم الصنف',
    table: 'products',
    number: 'sku',
    entries: ['COST_CHANGE'],
    list: 'automated',
    undoneBy: 'ADJUSTMENT',
  },
)

function warehouseDocument(move: SourcedMove): SourceDocument | undefined {
  const row = findOwned<WarehouseDocumentRow>('warehouse_documents', move.company_id, move.reference_id)
  if (!row) return undefined
  const { id, document_number, document_date, status, total_amount, journal_entry_id } = row
  return {
    type: 'WAREHOUSE_DOCUMENT',
    type_label: TYPE_LABELS[row.doc_type] ?? 'سند مستودعي',
    id,
    document_number,
    document_date,
    status,
    status_label: STATE_LABELS[row.reversal_document_id ? 'CANCELLED' : status] ?? 'مسودة',
    total_amount,
    reason: row.reason || row.notes || '',
    notes: row.notes ?? '',
    journal_entry_id,
    can_view: true,
    view_action: 'viewWarehouseDoc',
  }
}

function openingBalance(move: SourcedMove): SourceDocument {
  return {
    type: 'OPENING_BALANCE',
    type_label: 'رصيد مخزني افتتاحي',
    id: move.id,
    document_number: move.move_number,
    document_date: move.created_at?.slice(0, 10) || '—',
    status: 'POSTED',
    status_label: 'معتمد ومقيد بالرصيد',
    reason: 'قيد الرصيد الافتتاحي للصنف عند تأسيس المستودع',
    can_view: false,
  }
}
