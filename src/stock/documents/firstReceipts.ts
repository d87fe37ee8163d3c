import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { documentKinds, kindOfMove } from '../../ledger/documentKinds.ts'
import { type FiscalYear, fiscalYears, resolveFiscalYearIdForDate } from '../../ledger/fiscal/context.ts'
import '../documentKinds.ts'
import { NOTHING } from '../products/places.ts'
import { stockOfYear } from '../reading.ts'
import type { DocumentItem } from './documents.ts'

type ReceivedLine = Pick<DocumentItem, 'product_id' | 'base_quantity' | 'total_cost'>

const listed = (types: readonly string[] = []): string => `('${types.join("', '")}')`

const OPENING = listed(kindOfMove('OPENING')?.moves)

const MOVES = `stock_moves sm WHERE sm.company_id = asked.company_id AND sm.product_id = asked.product_id
  AND (asked.year_id IS NULL OR sm.fiscal_year_id = asked.year_id)
  AND (asked.place IS NULL OR asked.place = IIF(sm.type = 'TRANSFER', sm.destination_warehouse_id, sm.warehouse_id))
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
  `SELECT 1 FROM ${MOVES} AND sm.quantity > 0
     AND (sm.type IN ('IN', 'RECEIPT', 'ADJUSTMENT') OR (sm.type = 'TRANSFER' AND asked.place IS NOT NULL))
     AND COALESCE(sm.reference_type, '') NOT IN ${OPENING}
     AND CASE ${itsDocumentCounts()} ELSE TRUE END`,
]

/** Where and when to look; without a year in all of them, without a place in all warehouses. */
interface Scope {
  yearId?: string | null
  place?: string | null
}

/** Whether a company has had some of a product, apart from what a document brings in. What has been counted was there. */
export function hasPriorQualifyingStockMovement(
  companyId: string,
  productId: string,
  exceptDocumentId: string | null = null,
  { yearId = null, place = null }: Scope = {},
): boolean {
  const found = db.get(
    `WITH asked AS (SELECT ? AS company_id, ? AS product_id, ? AS document_id, ? AS year_id, ? AS place)
     SELECT 1 FROM asked WHERE ${history()
       .map((records) => `EXISTS (${records})`)
       .join(' OR ')}`,
    companyId,
    productId,
    exceptDocumentId,
    yearId,
    place,
  )
  return found !== undefined
}

/** The receipt that asks which of its goods are openings. */
interface Receipt {
  companyId: string
  date: string
  documentId?: string
  /** The warehouse that the goods come to. */
  place?: string | null
}

/**
 * Parts the lines of a receipt. What the owners have is what the company never had before, and what the year before has
 * left in the warehouse, as long as the new year has not had any of it there; all else is owed to somebody.
 */
export function evaluateVoucherItemsEligibility(items: readonly ReceivedLine[], receipt: Receipt) {
  const { companyId, documentId, place } = receipt
  const [yearId, before] = yearsAt(receipt)
  const hadBefore = (id: string, scope?: Scope) =>
    hasPriorQualifyingStockMovement(companyId, id, documentId, scope)
  const wasLeftBehind = (productId: string) =>
    before !== undefined &&
    stockOfYear(companyId, before, { productId, warehouseId: place }).some(
      ({ quantity }) => quantity > NOTHING,
    )
  const isOpening = (id: string) => !hadBefore(id) || (wasLeftBehind(id) && !hadBefore(id, { yearId, place }))
  const openings = new Set(items.map(({ product_id }) => product_id).filter(isOpening))
  const decimals = bookDecimals(companyId)
  const lines = items.map((item) => ({ ...item, itemCost: round(item.total_cost, decimals) }))
  const capitalItems = lines.filter(({ product_id }) => openings.has(product_id))
  const standardItems = lines.filter(({ product_id }) => !openings.has(product_id))
  return {
    capitalItems,
    standardItems,
    capitalTotalAmount: sum(capitalItems, 'itemCost', decimals),
    standardTotalAmount: sum(standardItems, 'itemCost', decimals),
  }
}

/** The year of a receipt and the one before it. */
function yearsAt({ companyId, date }: Receipt): [yearId: string | undefined, before: FiscalYear | undefined] {
  const yearId = resolveFiscalYearIdForDate(companyId, date)
  const years = fiscalYears(companyId)
  const start = years.find(({ id }) => id === yearId)?.start_date ?? date
  return [yearId, years.find(({ end_date }) => end_date < start)]
}
