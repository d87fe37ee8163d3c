import { db } from '../../db/connections.ts'
import { MOVE_DATE } from '../../db/stockDays.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { COST_DECIMALS } from '../costByMoves.ts'
import { OPENING_CANCEL } from '../documentKinds.ts'

/** Opening stock of a product in one warehouse. */
export interface OpeningGoods {
  id: string
  product_id: string
  product_name: string
  warehouse_id: string
  warehouse_name: string | null
  date: string
  quantity: number
  unit_cost: number
  reference_id: string | null
  /** The receipt that has brought the goods; null if they were entered with the product. */
  document_id: string | null
}

export interface OpeningGoodsFilter {
  productId?: string
  documentId?: string
}

/**
 * A receipt contains opening stock if its purpose says so. Without a purpose, its entry has to credit equity. Receipts
 * without value have no entry.
 */
const STANDS_AGAINST_CAPITAL = `COALESCE(document.purpose = 'OPENING', document.journal_entry_id IS NULL OR EXISTS (
  SELECT 1 FROM journal_lines line JOIN accounts account ON account.id = line.account_id
  WHERE line.entry_id = document.journal_entry_id AND line.credit > 0 AND account.type = 'EQUITY'))`

/** The opening stock of a product or of a receipt in the viewed fiscal year, unless it was reversed. */
export function openingGoods(
  companyId: string,
  { productId, documentId }: OpeningGoodsFilter,
): OpeningGoods[] {
  const yearId = getEffectiveFiscalYear(companyId)?.id
  return db.all<OpeningGoods>(
    // The unary plus in ORDER BY keeps SQLite from scanning the index of all moves by date.
    `SELECT sm.id, product_id, product.name AS product_name, warehouse_id, warehouse.name AS warehouse_name,
       ${MOVE_DATE('sm')} AS date, sm.quantity, ROUND(sm.unit_cost, ${COST_DECIMALS}) AS unit_cost, sm.reference_id, document.id AS document_id
     FROM stock_moves sm JOIN products product ON product.id = product_id
       LEFT JOIN warehouses warehouse ON warehouse.id = warehouse_id
       LEFT JOIN warehouse_documents document ON document.id = sm.reference_id
     WHERE sm.company_id = ? AND sm.fiscal_year_id IS COALESCE(?, sm.fiscal_year_id) AND ${productId ? 'product_id' : 'sm.reference_id'} = ? AND sm.type = 'IN' AND CASE sm.reference_type
       WHEN 'OPENING' THEN NOT EXISTS (
         SELECT 1 FROM stock_moves back WHERE back.product_id = sm.product_id AND back.reference_id = sm.reference_id
           AND back.reference_type = '${OPENING_CANCEL}')
       WHEN 'WAREHOUSE_DOCUMENT' THEN document.doc_type = 'RECEIPT' AND reversal_document_id IS NULL AND ${STANDS_AGAINST_CAPITAL}
       ELSE FALSE END
     ORDER BY +date, sm.rowid`,
    companyId,
    yearId,
    productId ?? documentId,
  )
}
