import { sum } from '../../../core/aggregates.ts'
import { findOwned } from '../../db/owned.ts'
import { availableOn } from '../days.ts'
import { quantityLeaving } from '../lastPack.ts'
import { shortage } from '../leftBehind.ts'
import { allowsNegativeStock } from '../negativeStock.ts'
import type { Warehouse } from '../warehouses/warehouses.ts'
import { type DocumentHead, type DocumentItem, placeOf, type WarehouseDocument } from './documents.ts'
import { takesFromSource } from './kinds.ts'

/** Goods that are to leave a warehouse. */
type Demand = Pick<DocumentItem, 'product_id' | 'product_name' | 'base_quantity'>

/** How a shortage is worded: from where, and what cannot be done. */
const ISSUED = ['في', 'صرفه'] as const
const TRANSFERRED = ['للتحويل من', 'تحويله'] as const

/** Refuses a line of a draft that asks for more than there is. Other lines of the draft do not count here. */
export function assertLineAvailable(head: DocumentHead, line: Demand): void {
  if (!takesFromSource(head.doc_type) || allowsNegativeStock(head.company_id, 'warehouseDocument')) return
  assertAvailable(head, line, head.doc_type === 'TRANSFER' ? TRANSFERRED : ISSUED)
}

/** Refuses a document whose lines ask together for more of a product than there is, as far as they take any of it. */
export function assertDocumentAvailable(
  document: WarehouseDocument,
  takes: (line: DocumentItem) => boolean = () => true,
): void {
  // An adjustment takes goods away where its quantity is negative.
  const sign = takesFromSource(document.doc_type) ? 1 : -1
  for (const line of addedUp(document.items.filter(takes), ({ product_id }) => product_id)) {
    const base_quantity = sign * line.base_quantity
    if (base_quantity > 0) assertAvailable(document, { ...line, base_quantity }, ISSUED)
  }
}

/** One line for all that have the same key, with their quantities together. */
const addedUp = (items: readonly DocumentItem[], keyOf: (item: DocumentItem) => string): DocumentItem[] =>
  [...Map.groupBy(items, keyOf).values()].map((lines) => ({
    ...(lines[0] as DocumentItem),
    base_quantity: sum(lines, 'base_quantity', 4),
  }))

function assertAvailable(
  head: DocumentHead,
  { product_id: productId, product_name, base_quantity }: Demand,
  [from, act]: typeof ISSUED | typeof TRANSFERRED,
): void {
  const warehouseId = placeOf(head)
  const available = availableOn(head.company_id, { productId, warehouseId }, head.document_date)
  const wanted = { productId, warehouseId, quantity: base_quantity }
  if (available >= quantityLeaving(head.company_id, wanted, head.document_date)) return
  const warehouse = findOwned<Warehouse>('warehouses', head.company_id, warehouseId)
  throw shortage(
    head.company_id,
    { productId, warehouseId, date: head.document_date },
    `الرصيد المتاح من المنتج (${product_name}) ${from} مستودع (${warehouse?.name}) غير كافٍ. المتاح: ${available}، المطلوب ${act}: ${base_quantity}.`,
  )
}
