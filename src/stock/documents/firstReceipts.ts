import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import type { DocumentItem } from './documents.ts'

type ReceivedLine = Pick<DocumentItem, 'product_id' | 'base_quantity' | 'total_cost'>

const OPENING = "('OPENING', 'OPENING_STOCK', 'PRODUCT_OPENING')"

/** Documents that bring goods in: the references under which moves name them, their table, and when they count. */
const SOURCES = [
  ["('WAREHOUSE_DOCUMENT')", 'warehouse_documents', "status = 'POSTED' AND reversal_document_id IS NULL"],
  [
    "('PURCHASE', 'PURCHASE_INVOICE', 'PURCHASE_RECEIPT')",
    'purchase_invoices',
    "status NOT IN ('CANCELLED', 'DRAFT')",
  ],
  [
    "('PRODUCTION', 'PRODUCTION_ORDER', 'FINISHED_GOODS_RECEIPT')",
    'production_orders',
    "status <> 'CANCELLED'",
  ],
]

const MOVES = `stock_moves sm WHERE sm.company_id = asked.company_id AND sm.product_id = asked.product_id
  AND NOT COALESCE(asked.document_id IN (sm.id, sm.reference_id), FALSE)`

/** What shows that there has been some of a product, unless it has been taken back since. */
const HISTORY = [
  `SELECT 1 FROM ${MOVES} AND sm.reference_type IN ${OPENING} AND NOT EXISTS (
     SELECT 1 FROM journal_entries je
     WHERE je.company_id = sm.company_id AND (je.id = sm.reference_id OR je.reference_id = sm.id)
       AND (je.status = 'CANCELLED' OR je.reversal_entry_id IS NOT NULL))`,
  `SELECT 1 FROM warehouse_document_items item JOIN warehouse_documents document ON document.id = item.document_id
   WHERE item.product_id = asked.product_id AND (item.quantity > 0 OR item.base_quantity > 0)
     AND document.company_id = asked.company_id AND document.id IS NOT asked.document_id
     AND document.doc_type IN ('RECEIPT', 'FG_RECEIPT')
     AND document.status = 'POSTED' AND document.reversal_document_id IS NULL`,
  `SELECT 1 FROM purchase_invoice_lines line JOIN purchase_invoices invoice ON invoice.id = line.invoice_id
   WHERE line.product_id = asked.product_id AND line.quantity > 0
     AND invoice.company_id = asked.company_id AND invoice.status NOT IN ('CANCELLED', 'DRAFT')`,
  `SELECT 1 FROM production_orders production
   WHERE production.company_id = asked.company_id AND production.product_id = asked.product_id
     AND production.status IN ('COMPLETED', 'PARTIALLY_COMPLETED', 'IN_PROGRESS')
     AND production.produced_quantity > 0`,
  `SELECT 1 FROM ${MOVES} AND sm.type IN ('IN', 'RECEIPT') AND sm.quantity > 0
     AND COALESCE(sm.reference_type, '') NOT IN ${OPENING}
     AND CASE ${SOURCES.map(
       ([references, table, counts]) => `WHEN sm.reference_type IN ${references}
       THEN COALESCE((SELECT ${counts} FROM ${table} WHERE id = sm.reference_id), TRUE)`,
     ).join(' ')} ELSE TRUE END`,
]

/** Whether a company has had some of a product before, apart from what a document brings in. */
export function hasPriorQualifyingStockMovement(
  companyId: string,
  productId: string,
  exceptDocumentId: string | null = null,
): boolean {
  const found = db.get(
    `WITH asked AS (SELECT ? AS company_id, ? AS product_id, ? AS document_id)
     SELECT 1 FROM asked WHERE ${HISTORY.map((records) => `EXISTS (${records})`).join(' OR ')}`,
    companyId,
    productId,
    exceptDocumentId,
  )
  return found !== undefined
}

/**
 * Parts the lines of a receipt: the first goods of a product that there have ever been are what the owners brought
 * in, all later ones are owed to somebody.
 */
export function evaluateVoucherItemsEligibility(
  companyId: string,
  items: readonly ReceivedLine[],
  documentId?: string,
) {
  const products = new Set(items.map(({ product_id }) => product_id))
  const known = new Set(
    [...products].filter((id) => hasPriorQualifyingStockMovement(companyId, id, documentId)),
  )
  const lines = items.map((item) => ({ ...item, itemCost: round(item.total_cost) }))
  const capitalItems = lines.filter(({ product_id }) => !known.has(product_id))
  const standardItems = lines.filter(({ product_id }) => known.has(product_id))
  return {
    capitalItems,
    standardItems,
    capitalTotalAmount: sum(capitalItems, 'itemCost'),
    standardTotalAmount: sum(standardItems, 'itemCost'),
  }
}
