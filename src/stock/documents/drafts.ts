import { textOf } from '../../../core/text.ts'
import { existingUserId } from '../../company/users.ts'
import { newRowId, nextFreeCode } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { businessDate } from '../../http/dates.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { logInventoryAudit } from '../inventoryAudit.ts'
import { activeWarehouse } from '../warehouses/transfers.ts'
import { type DocumentHead, requireDocument, type WarehouseDocument } from './documents.ts'
import { type DocumentType, type Kind, kindOf, type Purpose } from './kinds.ts'
import { type NewItem, readLines, sentField } from './lines.ts'

/** Creates a draft. Goods move only when it is posted. */
export function createDocument(ctx: Ctx, data: RequestData): WarehouseDocument {
  const { companyId } = ctx
  const document_date = businessDate(sentField(data, 'documentDate')) ?? ctx.clientLocalDate
  assertOpenFor(ctx, 'STOCK', document_date)
  const doc_type = textOf(sentField(data, 'docType')).toUpperCase() as DocumentType
  const head = {
    company_id: companyId,
    doc_type,
    document_date,
    ...readWarehouses(companyId, kindOf(doc_type), data),
    purpose: readPurpose(kindOf(doc_type), data),
    reason: textOf(data.reason),
    notes: textOf(data.notes),
  }
  const { items } = data
  if (!Array.isArray(items) || items.length === 0)
    throw new Refusal('يجب إضافة بند واحد على الأقل في السند المخزني.')
  return insertDocument(ctx, head, readLines(head, items))
}

/** Stores a draft whose contents were checked by the caller. */
export function insertDocument(ctx: Ctx, head: DocumentHead, lines: readonly NewItem[]): WarehouseDocument {
  const { company_id, doc_type } = head
  return db.transaction(() => {
    const id = newRowId('wdoc_', 'warehouse_documents')
    const document_number = nextFreeCode({
      table: 'warehouse_documents',
      column: 'document_number',
      companyId: company_id,
      prefix: `WD-${kindOf(doc_type).prefix}-`,
      digits: 5,
    })
    const total_amount = lines.reduce((total, line) => total + line.quantity * line.unit_cost, 0)
    const created_by = existingUserId(ctx.user.id)
    insertRow('warehouse_documents', { ...head, id, document_number, total_amount, created_by })
    for (const line of lines) {
      insertRow('warehouse_document_items', {
        ...line,
        id: newRowId('wdi_', 'warehouse_document_items'),
        document_id: id,
        total_cost: line.quantity * line.unit_cost,
      })
    }
    logInventoryAudit(ctx, 'DOC_CREATE', 'warehouse_document', id, {
      documentNumber: document_number,
      docType: doc_type,
      purpose: head.purpose,
      itemsCount: lines.length,
      totalAmount: total_amount,
    })
    return requireDocument(company_id, id)
  })
}

/** Records who approves a draft. Approval is optional: posting does not require it. */
export function approveDocument(ctx: Ctx, id: string): WarehouseDocument {
  const { status, document_number: documentNumber } = requireDocument(ctx.companyId, id)
  if (status === 'POSTED') throw new Refusal('السند مرحل بالفعل ولا يحتاج لموافقة إضافية.')
  if (status === 'CANCELLED') throw new Refusal('لا يمكن الموافقة على سند ملغي.')
  const approved_by = existingUserId(ctx.user.id) ?? null
  return db.transaction(() => {
    updateRow('warehouse_documents', id, { status: 'APPROVED', approved_by })
    logInventoryAudit(ctx, 'DOC_APPROVE', 'warehouse_document', id, { documentNumber })
    return requireDocument(ctx.companyId, id)
  })
}

/**
 * Cancels a document that was never posted, for example because its goods have left since. It has moved and booked nothing,
 * so its year may be closed.
 */
export function discardDocument(ctx: Ctx, id: string): WarehouseDocument {
  const { status, document_number: documentNumber } = requireDocument(ctx.companyId, id)
  if (status === 'POSTED') throw new Refusal('السند مرحل بالفعل، فلا يُلغى إلا بعكسه.')
  if (status === 'CANCELLED') throw new Refusal('هذا السند ملغي بالفعل.')
  return db.transaction(() => {
    updateRow('warehouse_documents', id, { status: 'CANCELLED' })
    logInventoryAudit(ctx, 'DOC_DISCARD', 'warehouse_document', id, { documentNumber })
    return requireDocument(ctx.companyId, id)
  })
}

function readPurpose({ purposes = {} }: Kind, data: RequestData): Purpose | null {
  const purpose = textOf(data.purpose)
  if (!purpose) return null
  if (Object.hasOwn(purposes, purpose)) return purpose as Purpose
  throw new Refusal('الغرض المحدد لا يناسب هذا النوع من السندات المخزنية.')
}

function readWarehouses(companyId: string, { needs, move }: Kind, data: RequestData) {
  const source = sentField(data, 'sourceWarehouseId')
  const destination = sentField(data, 'destinationWarehouseId')
  if (needs.includes('source') && !source)
    throw new Refusal('مستودع المصدر (الصرف) مطلوب لهذا النوع من السندات.')
  if (needs.includes('destination') && !destination)
    throw new Refusal('مستودع الوجهة (الاستلام) مطلوب لهذا النوع من السندات.')
  if (move === 'TRANSFER' && source === destination)
    throw new Refusal('لا يمكن التحويل إلى نفس المستودع المصدر.')
  if (move === 'ADJUSTMENT' && !source && !destination)
    throw new Refusal('يجب تحديد المستودع المعني بالجرد أو التسوية.')
  return {
    source_warehouse_id: source ? activeWarehouse(companyId, source, 'source').id : null,
    destination_warehouse_id: destination ? activeWarehouse(companyId, destination, 'destination').id : null,
  }
}
