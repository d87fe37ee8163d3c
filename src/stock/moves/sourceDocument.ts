import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import type { StoredMove } from './history.ts'

/** What a move's reader sees of the document behind it. Some kinds of document say more than others. */
export interface SourceDocument {
  type: string
  type_label: string
  id: string
  document_number: string | null
  document_date: string
  status: string
  status_label: string
  /** Whether a page can open it, and the name of what opens it there. */
  can_view: boolean
  view_action?: string
  [fact: string]: unknown
}

interface DocumentRow {
  id: string
  status: string
  total_amount: number | null
}

interface WarehouseDocumentRow extends DocumentRow {
  document_number: string
  document_date: string
  doc_type: string
  reason: string | null
  notes: string | null
  journal_entry_id: string | null
}

interface InvoiceRow extends DocumentRow {
  invoice_number: string
  invoice_date: string
  customer_id?: string | null
  supplier_id?: string | null
}

interface ProductionOrderRow extends DocumentRow {
  order_number: string
  start_date: string | null
  product_id: string | null
  bom_id: string | null
  target_quantity: number
  produced_quantity: number
}

/** A kind of document. A move may name one by its id alone, under a reference that is not in the list. */
interface Kind {
  references: readonly string[]
  find(move: StoredMove): SourceDocument | undefined
}

type Labels = Readonly<Record<string, string>>

const DOCUMENT_TYPES: Labels = {
  RECEIPT: 'إذن إضافة / استلام مخزني',
  ISSUE: 'إذن صرف مخزني',
  TRANSFER: 'إذن تحويل بين المستودعات',
  ADJUSTMENT: 'تسوية مخزنية جردية',
}
const DOCUMENT_STATES: Labels = {
  POSTED: 'مرحل ومقيد بالدفاتر',
  APPROVED: 'معتمد',
  CANCELLED: 'معكوس/ملغي',
}
const INVOICE_STATES: Labels = {
  POSTED: 'مرحلة ومعتمدة',
  PAID: 'مرحلة ومعتمدة',
  VOID: 'ملغاة',
  CANCELLED: 'ملغاة',
}
const ORDER_STATES: Labels = {
  COMPLETED: 'مكتمل',
  IN_PROGRESS: 'قيد التشغيل',
  RELEASED: 'محرر ومصرح',
  CANCELLED: 'ملغي',
}
const PRODUCTION_MOVES: Labels = {
  PRODUCTION_RETURN: 'إرجاع مواد متبقية من التشغيل',
  PRODUCTION_REVERSAL: 'عكس حركة تشغيل (إلغاء أمر)',
}

const KINDS: readonly Kind[] = [
  { references: ['WAREHOUSE_DOCUMENT'], find: warehouseDocument },
  { references: ['SALES_INVOICE', 'SALES_INVOICE_CANCEL'], find: salesInvoice },
  { references: ['PURCHASE_INVOICE', 'PURCHASE_RECEIPT', 'PURCHASE'], find: purchaseInvoice },
]

const PRODUCTION = [
  'PRODUCTION_ORDER',
  'PRODUCTION',
  'PRODUCTION_ISSUE',
  'PRODUCTION_RETURN',
  'FINISHED_GOODS_RECEIPT',
  'PRODUCTION_REVERSAL',
  'MANUFACTURING',
]

const OPENING = ['OPENING', 'OPENING_STOCK', 'PRODUCT_OPENING']

/** The document that has caused a move. Returns and transfers have none that could be opened. */
export function sourceDocument(move: StoredMove): SourceDocument | null {
  const reference = move.reference_type ?? ''
  for (const { references, find } of KINDS) {
    const document = find(move)
    if (document || references.includes(reference)) return document ?? null
  }
  if (PRODUCTION.includes(reference)) return productionOrder(move)
  return OPENING.includes(reference) ? openingBalance(move) : null
}

function warehouseDocument(move: StoredMove): SourceDocument | undefined {
  const row = findOwned<WarehouseDocumentRow>('warehouse_documents', move.company_id, move.reference_id)
  if (!row) return undefined
  const { id, document_number, document_date, status, total_amount, journal_entry_id } = row
  return {
    type: 'WAREHOUSE_DOCUMENT',
    type_label: DOCUMENT_TYPES[row.doc_type] ?? 'سند مستودعي',
    id,
    document_number,
    document_date,
    status,
    status_label: DOCUMENT_STATES[status] ?? 'مسودة',
    total_amount,
    reason: row.reason || row.notes || '',
    notes: row.notes ?? '',
    journal_entry_id,
    can_view: true,
    view_action: 'viewWarehouseDoc',
  }
}

function salesInvoice(move: StoredMove): SourceDocument | undefined {
  const row = findOwned<InvoiceRow>('sales_invoices', move.company_id, move.reference_id)
  const isCancelled = move.reference_type === 'SALES_INVOICE_CANCEL'
  return (
    row && {
      type: 'SALES_INVOICE',
      type_label: isCancelled ? 'فاتورة مبيعات ملغاة' : 'فاتورة مبيعات',
      party_name: nameOf('customers', move, row.customer_id) ?? 'عميل نقدي',
      view_action: 'viewSalesInvoice',
      ...invoiceFacts(row),
    }
  )
}

function purchaseInvoice(move: StoredMove): SourceDocument | undefined {
  const row = findOwned<InvoiceRow>('purchase_invoices', move.company_id, move.reference_id)
  return (
    row && {
      type: 'PURCHASE_INVOICE',
      type_label: 'فاتورة مشتريات',
      party_name: nameOf('suppliers', move, row.supplier_id) ?? 'مورد عام',
      view_action: 'viewPurchaseInvoice',
      ...invoiceFacts(row),
    }
  )
}

const invoiceFacts = ({ id, invoice_number, invoice_date, status, total_amount }: InvoiceRow) => ({
  id,
  document_number: invoice_number,
  document_date: invoice_date,
  status,
  status_label: INVOICE_STATES[status] ?? 'مسودة',
  total_amount,
  can_view: true,
})

function productionOrder(move: StoredMove): SourceDocument | null {
  const order = findOrder(move)
  if (!order) return null
  const product = findOwned<{ name: string; sku: string | null }>(
    'products',
    move.company_id,
    order.product_id,
  )
  const isReceipt = move.type === 'IN'
  return {
    type: 'PRODUCTION_ORDER',
    type_label:
      PRODUCTION_MOVES[move.reference_type ?? ''] ??
      (isReceipt ? 'استلام منتج تام مصنع (أمر إنتاج)' : 'صرف مواد وخامات (أمر إنتاج)'),
    id: order.id,
    document_number: order.order_number,
    document_date: order.start_date || dayOf(move),
    status: order.status,
    status_label: ORDER_STATES[order.status] ?? order.status,
    party_name: product ? `المنتج التام: ${product.name} (${product.sku ?? ''})` : '',
    planned_quantity: order.target_quantity,
    produced_quantity: order.produced_quantity,
    bom_name: nameOf('boms', move, order.bom_id),
    can_view: true,
    view_action: 'viewProductionOrder',
  }
}

/** Older moves name the issue of material or the receipt of goods, not the order itself. */
function findOrder({ company_id, reference_id }: StoredMove): ProductionOrderRow | undefined {
  return db.get<ProductionOrderRow>(
    `SELECT * FROM production_orders WHERE company_id = ? AND id IN (?,
       (SELECT production_order_id FROM production_material_issues WHERE id = ?),
       (SELECT production_order_id FROM production_finished_goods_receipts WHERE id = ?))`,
    company_id,
    reference_id,
    reference_id,
    reference_id,
  )
}

const openingBalance = (move: StoredMove): SourceDocument => ({
  type: 'OPENING_BALANCE',
  type_label: 'رصيد مخزني افتتاحي',
  id: move.id,
  document_number: move.move_number,
  document_date: dayOf(move),
  status: 'POSTED',
  status_label: 'معتمد ومقيد بالرصيد',
  reason: 'قيد الرصيد الافتتاحي للصنف عند تأسيس المستودع',
  can_view: false,
})

const dayOf = ({ created_at }: StoredMove): string => created_at?.slice(0, 10) || '—'

const nameOf = (table: string, { company_id }: StoredMove, id: string | null | undefined) =>
  findOwned<{ name: string | null }>(table, company_id, id)?.name
