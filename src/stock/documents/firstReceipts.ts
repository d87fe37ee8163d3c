import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { documentKinds, kindOfMove } from '../../ledger/documentKinds.ts'
import { fiscalYears, resolveFiscalYearIdForDate } from '../../ledger/fiscal/context.ts'
import '../documentKinds.ts'
import { NOTHING } from '../products/places.ts'
import { stockOfYear } from '../reading.ts'
import type { DocumentItem } from './documents.ts'

type ReceivedLine = Pick<DocumentItem, 'product_id' | 'base_quantity' | 'total_cost'>

const listed = (types: readonly string[] = []): string => `('${types.join("', '")}')`

const OPENING = listed(kindOfMove('OPENING')?.moves)

const MOVES = `stock_moves sm WHERE sm.company_id = asked.company_id AND sm.product_id = asked.product_id
  AND sm.fiscal_year_id IS asked.year_id AND COALESCE(sm.warehouse_id = asked.place, TRUE)
  AND NOT COALESCE(asked.document_id IN (sm.id, sm.reference_id), FALSE)`

/** Whether the document counts that has brought goods in, as each kind of them says. */
const itsDocumentCounts = (): string =>
  documentKinds()
    .map(({ table, bringsGoods }) =>
      table && bringsGoods
        ? `WHEN sm.reference_type IN ${listed(bringsGoods.as)}
       THEN COALESCE((SELECT ${bringsGoods.when} FROM ${table} WHERE id = sm.reference_id), TRUE)`
        : '',
    )
    .join(' ')

/** What shows that there has been some of a product, unless it has been taken back since. */
const history = (): string[] => [
  `SELECT 1 FROM ${MOVES} AND sm.reference_type IN ${OPENING} AND NOT EXISTS (
     SELECT 1 FROM journal_entries je
     WHERE je.company_id = sm.company_id AND (je.id = sm.reference_id OR je.reference_id = sm.id)
       AND (je.status = 'CANCELLED' OR je.reversal_entry_id IS NOT NULL))`,
  `SELECT 1 FROM ${MOVES} AND sm.type IN ('IN', 'RECEIPT') AND sm.quantity > 0
     AND COALESCE(sm.reference_type, '') NOT IN ${OPENING}
     AND CASE ${itsDocumentCounts()} ELSE TRUE END`,
]

/**
 * Whether a company has had some of a product in the year of a day, in one warehouse or at all, apart from what a document
 * brings in.
 */
export function hasPriorQualifyingStockMovement(
  companyId: string,
  productId: string,
  date: string,
  exceptDocumentId: string | null = null,
  place: string | null = null,
): boolean {
  const found = db.get(
    `WITH asked AS (SELECT ? AS company_id, ? AS product_id, ? AS document_id, ? AS year_id, ? AS place)
     SELECT 1 FROM asked WHERE ${history()
       .map((records) => `EXISTS (${records})`)
       .join(' OR ')}`,
    companyId,
    productId,
    exceptDocumentId,
    resolveFiscalYearIdForDate(companyId, date) ?? null,
    place,
  )
  return found !== undefined
}

/** Whether the year before that of a day has left some of a product in a warehouse. */
function wasLeftBehind(companyId: string, productId: string, date: string, warehouseId: string): boolean {
  const before = fiscalYears(companyId).find(({ end_date }) => end_date < date)
  return (
    before !== undefined &&
    stockOfYear(companyId, before, { productId, warehouseId }).some(({ quantity }) => quantity > NOTHING)
  )
}

/**
 * Parts the lines of a receipt: the first goods of a product in a year are what the owners have, and so are the first ones
 * in each warehouse where the year before has left some; all later ones are owed to somebody.
 */
export function evaluateVoucherItemsEligibility(
  companyId: string,
  items: readonly ReceivedLine[],
  date: string,
  documentId?: string,
  place?: string | null,
) {
  const isBroughtOver = (id: string) =>
    place &&
    wasLeftBehind(companyId, id, date, place) &&
    !hasPriorQualifyingStockMovement(companyId, id, date, documentId, place)
  const products = new Set(items.map(({ product_id }) => product_id))
  const known = new Set(
    [...products].filter(
      (id) => hasPriorQualifyingStockMovement(companyId, id, date, documentId) && !isBroughtOver(id),
    ),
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
