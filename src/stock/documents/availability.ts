import { sum } from '../../../core/aggregates.ts'
import { findOwned } from '../../db/owned.ts'
import { availableOn } from '../days.ts'
import { quantityLeaving } from '../lastPack.ts'
import { shortage } from '../leftBehind.ts'
import { allowsNegativeStock } from '../negativeStock.ts'
import type { Warehouse } from '../warehouses/warehouses.ts'
import { type DocumentHead, type DocumentItem, type WarehouseDocument, warehouseIdOf } from './documents.ts'
import { takesFromSource } from './kinds.ts'

/** A quantity that is to leave a warehouse. */
type Demand = Pick<DocumentItem, 'product_id' | 'product_name' | 'base_quantity'>

/** Words for the refusal: "from" and the action that is impossible. */
const ISSUED = ['في', 'صرفه'] as const
const TRANSFERRED = ['للتحويل من', 'تحويله'] as const

/** Checks one line of a draft on its own. The total of several lines is checked when the document is posted. */
export function assertLineAvailable(head: DocumentHead, line: Demand): void {
  if (!takesFromSource(head.doc_type) || allowsNegativeStock(head.company_id, 'warehouseDocument')) return
  assertAvailable(head, line, head.doc_type === 'TRANSFER' ? TRANSFERRED : ISSUED)
}

/**
 * Refuses a document whose lines need more of a product in total than is available. `takes` selects the lines to check.
 */
export function assertDocumentAvailable(
  document: WarehouseDocument,
  takes: (line: DocumentItem) => boolean = () => true,
): void {
  // Negative quantities of an adjustment reduce the stock.
  const sign = takesFromSource(document.doc_type) ? 1 : -1
  for (const line of addedUp(document.items.filter(takes), ({ product_id }) => product_id)) {
    const base_quantity = sign * line.base_quantity
    if (base_quantity > 0) assertAvailable(document, { ...line, base_quantity }, ISSUED)
  }
}

/** Merges lines with the same key into one with their total quantity. */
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
  const warehouseId = warehouseIdOf(head)
  const available = availableOn(head.company_id, { productId, warehouseId }, head.document_date)
  const wanted = { productId, warehouseId, quantity: base_quantity }
  if (available >= quantityLeaving(head.company_id, wanted, head.document_date)) return
  const warehouse = findOwned<Warehouse>('warehouses', head.company_id, warehouseId)
  throw shortage(
    head.company_id,
    { productId, warehouseId, dateInYear: head.document_date },
    `الرصيد المتاح من المنتج (${product_name}) ${from} مستودع (${warehouse?.name}) غير كافٍ. المتاح: ${available}، المطلوب ${act}: ${base_quantity}.`,
  )
}
