import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { MOVE_DATE, ORDER_IN_DAY } from '../../db/stockDays.ts'
import { documentKinds, hasCostRule, kindOfMove } from '../../ledger/documentKinds.ts'
import { resolveFiscalYearIdForDate } from '../../ledger/fiscal/context.ts'
import { OPENING_CANCEL } from '../documentKinds.ts'
import { goodsLeftBehind } from '../leftBehind.ts'
import type { DocumentItem } from './documents.ts'
import type { Purpose } from './kinds.ts'

type ReceivedLine = Pick<DocumentItem, 'product_id' | 'base_quantity' | 'total_cost'>

const listed = (types: readonly string[]): string => `('${types.join("', '")}')`

const OPENING = listed(Object.keys(kindOfMove('OPENING')?.moves ?? {}))

const isReversal = (move: string): string => hasCostRule(`${move}.reference_type`, 'reversal')

/**
 * All other moves of the product before the day of the receipt. Goods received on the first day are opening stock, even
 * if an earlier receipt has the same date.
 */
const MOVES = `stock_moves sm WHERE sm.company_id = asked.company_id AND sm.product_id = asked.product_id
  AND NOT COALESCE(asked.document_id IN (sm.id, sm.reference_id), FALSE)
  AND (asked.day IS NULL OR ${MOVE_DATE('sm')} < asked.day)`

/**
 * SQL cases that tell whether the document behind a move is valid, as each kind of document defines it in
 * `bringsGoods`.
 */
const isDocumentValid = (): string =>
  documentKinds()
    .map(({ table, bringsGoods }) =>
      table && bringsGoods
        ? `WHEN sm.reference_type IN ${listed(bringsGoods.as)}
       THEN COALESCE((SELECT ${bringsGoods.when} FROM ${table} WHERE id = sm.reference_id), TRUE)`
        : '',
    )
    .join(' ')

/** SQL queries for moves which prove that the company has had a product, unless they were reversed since. */
const history = (): string[] => [
  // First, because it finds a move at once if goods have come in for years. The second query is then skipped.
  `SELECT 1 FROM ${MOVES} AND sm.quantity > 0
     AND sm.type IN ('IN', 'RECEIPT', 'ADJUSTMENT')
     AND COALESCE(sm.reference_type, '') NOT IN ${OPENING} AND NOT ${isReversal('sm')}
     AND CASE ${isDocumentValid()} ELSE TRUE END`,
  `SELECT 1 FROM ${MOVES} AND sm.reference_type IN ${OPENING} AND sm.type = 'IN' AND NOT EXISTS (
     SELECT 1 FROM stock_moves back WHERE back.product_id = sm.product_id AND back.reference_type = '${OPENING_CANCEL}'
       AND back.reference_id = sm.reference_id)
     AND NOT EXISTS (
     SELECT 1 FROM journal_entries je
     WHERE je.company_id = sm.company_id AND (je.id = sm.reference_id OR je.reference_id = sm.id)
       AND (je.status = 'CANCELLED' OR je.reversal_entry_id IS NOT NULL))`,
]

/**
 * Whether the company has ever had a product in stock, apart from the goods of one document and optionally only before
 * a day. A count proves it too.
 */
export function hasPriorQualifyingStockMovement(
  companyId: string,
  productId: string,
  exceptDocumentId: string | null = null,
  day: string | null = null,
): boolean {
  const found = db.get(
    `WITH asked AS (SELECT ? AS company_id, ? AS product_id, ? AS document_id, ? AS day)
     SELECT 1 FROM asked WHERE ${history()
       .map((records) => `EXISTS (${records})`)
       .join(' OR ')}`,
    companyId,
    productId,
    exceptDocumentId,
    day,
  )
  return found !== undefined
}

/**
 * The same as of the time when a corrected receipt was written. Moves written later are ignored, and moves reversed later
 * still count. So the first receipt of a product remains its first.
 */
const hadArrivedBefore = (companyId: string, productId: string, { date, row }: Receipt): boolean =>
  db.get(
    `WITH asked AS (SELECT ? AS company_id, ? AS product_id, ? AS day, ? AS first_row, NULL AS document_id)
     SELECT 1 FROM asked WHERE EXISTS (
       SELECT 1 FROM ${MOVES} AND ${ORDER_IN_DAY('sm')} < asked.first_row AND sm.type IN ('IN', 'RECEIPT', 'ADJUSTMENT')
         AND sm.quantity > 0 AND sm.undoes IS NULL AND NOT ${isReversal('sm')} AND NOT EXISTS (
         SELECT 1 FROM stock_moves back LEFT JOIN stock_moves undone ON undone.id = back.undoes
         WHERE back.product_id = sm.product_id AND back.rowid < asked.first_row AND (undone.id = sm.id
           OR sm.reference_id IN (undone.reference_id, IIF(${isReversal('back')}, back.reference_id, NULL)))))`,
    companyId,
    productId,
    date,
    row,
  ) !== undefined

interface Receipt {
  companyId: string
  date: string
  documentId: string
  /**
   * The row of its first stock move. Receipts and counts of the year that were written later don't change how it is
   * split.
   */
  row: number
  /** Whether it corrects another receipt. */
  isCorrection: boolean
  warehouseId?: string | null
  /** If the user has stated it, it decides alone. */
  purpose: Purpose | null
}

/**
 * Splits the goods of a receipt between capital and another account. Opening goods belong to capital, deliveries and gifts
 * don't. If the purpose is unknown, capital gets goods that the company never had before, and those that the previous year
 * has left in the warehouse, until receipts have brought in that quantity. The rest is owed to suppliers.
 */
export function evaluateVoucherItemsEligibility(items: readonly ReceivedLine[], receipt: Receipt) {
  const { companyId, date, documentId, row, isCorrection, warehouseId, purpose } = receipt
  const decimals = bookDecimals(companyId)
  const productIds = [...new Set(items.map(({ product_id }) => product_id))]
  const yearId = resolveFiscalYearIdForDate(companyId, date)
  const mayBeOpening = purpose === null || purpose === 'OPENING'
  const leftGoods = goodsLeftBehind(companyId, yearId, {
    productIds: mayBeOpening ? productIds : [],
    warehouseId,
    date,
    isForBooks: true,
    writtenBefore: row,
  })
  const capitalQuantities = new Map(leftGoods.map((goods) => [goods.product_id, goods.quantity]))
  const leftQuantities = new Map(capitalQuantities)
  const hadArrived = (id: string) =>
    isCorrection
      ? hadArrivedBefore(companyId, id, receipt)
      : hasPriorQualifyingStockMovement(companyId, id, documentId, date)
  const isOpening = (id: string) => (purpose ? purpose === 'OPENING' : !hadArrived(id))
  for (const id of productIds) if (isOpening(id)) capitalQuantities.set(id, Number.POSITIVE_INFINITY)

  const parts = items.map((item) => {
    const { product_id: id, base_quantity: quantity } = item
    const maxCapital = capitalQuantities.get(id) ?? 0
    const capitalQuantity = Math.min(quantity, maxCapital)
    capitalQuantities.set(id, maxCapital - capitalQuantity)
    const itemCost = round(item.total_cost, decimals)
    const costOf = (part: number) =>
      part === quantity ? itemCost : round((itemCost * part) / quantity, decimals)
    const capitalCost = costOf(capitalQuantity)
    const leftQuantity = Math.min(quantity, leftQuantities.get(id) ?? 0)
    leftQuantities.set(id, (leftQuantities.get(id) ?? 0) - leftQuantity)
    return {
      leftCost: costOf(leftQuantity),
      capital: { ...item, base_quantity: capitalQuantity, itemCost: capitalCost },
      standard: {
        ...item,
        base_quantity: round(quantity - capitalQuantity, 4),
        itemCost: round(itemCost - capitalCost, decimals),
      },
    }
  })
  const hasGoods = ({ base_quantity }: ReceivedLine) => base_quantity > 0
  const capitalItems = parts.map(({ capital }) => capital).filter(hasGoods)
  const standardItems = parts.map(({ standard }) => standard).filter(hasGoods)
  return {
    capitalItems,
    standardItems,
    capitalTotalAmount: sum(capitalItems, 'itemCost', decimals),
    standardTotalAmount: sum(standardItems, 'itemCost', decimals),
    /** The part of the capital amount that the previous year has left. */
    leftTotalAmount: sum(parts, 'leftCost', decimals),
  }
}
