import { sum } from '../../../core/aggregates.ts'
import { inList } from '../../db/sql.ts'
import { type HistoricMove, moveHistory } from '../moves/history.ts'
import { followStock, heldIn, keptHoldings, type StockStep } from '../reading.ts'
import { type DocumentHead, placeOf, type WarehouseDocument } from './documents.ts'

/** What the warehouse of a document had of a product when the document's day ended. */
export function quantityBefore(head: DocumentHead, productId: string): number {
  const later = stepsIn(head, [productId]).filter(({ move }) => move.day > head.document_date)
  return heldIn(keptHoldings(productId), placeOf(head)) - sum(later, 'change', 4)
}

/** How much each line of a posted document has added to its warehouse; a count adds what was missing in the books. */
export function changesBy(document: WarehouseDocument): number[] {
  const products = document.items.map(({ product_id }) => product_id)
  return stepsIn(document, products)
    .filter(({ move }) => move.reference_id === document.id)
    .map(({ change }) => change)
}

function stepsIn(head: DocumentHead, productIds: readonly string[]): StockStep<HistoricMove>[] {
  const moves = moveHistory(head.company_id, inList('sm.product_id', productIds))
  return [...followStock(moves, { warehouseId: placeOf(head) ?? undefined })]
}
