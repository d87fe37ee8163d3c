import { sum } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'
import { and, equal, inList } from '../db/sql.ts'
import { MAY_CHANGE_COST, ROW_OF_DAY } from '../db/stockDays.ts'
import { Refusal } from '../http/refusal.ts'
import {
  getActiveFiscalYearRecord,
  getFiscalYear,
  resolveFiscalYearIdForDate,
  yearBefore,
} from '../ledger/fiscal/context.ts'
import { IS_COUNT, type StockQuestion } from './reading.ts'
import { COST_IN_YEAR } from './yearCosts.ts'

/*
 * Each year begins without goods, and receipts bring in what the one before has left. Until then these are missing in the
 * new year, and lie in their warehouse all the same.
 */

/** What the year before has left of a product in a warehouse, and no receipt has brought into the new one yet. */
export interface LeftGoods {
  product_id: string
  warehouse_id: string | null
  quantity: number
  /** What a piece has cost in the end. */
  cost: number
}

/** Above the row of every stock move. */
const END_OF_MOVES = Number.MAX_SAFE_INTEGER

/** What receipts have brought, by the moves `sm` of their goods. One that only takes back an issue has brought nothing. */
const brought = (from: string): string => `SELECT sm.product_id, sm.warehouse_id, SUM(sm.quantity) AS quantity
  FROM ${from} AND document.doc_type = 'RECEIPT' AND document.status = 'POSTED' AND document.reversal_document_id IS NULL
    AND NOT EXISTS (SELECT 1 FROM warehouse_documents undone WHERE undone.reversal_document_id = document.id)
    AND ${ROW_OF_DAY('sm')} < ?
  GROUP BY sm.product_id, sm.warehouse_id`

/** Of all products, the receipts of the year are gone through. */
const BY_RECEIPTS = brought(`warehouse_documents document
  CROSS JOIN stock_moves sm ON sm.company_id = document.company_id AND sm.reference_id = document.id
  WHERE document.company_id = ? AND document.document_date BETWEEN ? AND ?`)

/** Of few products, what has come in by their own moves of the year is less. */
const byProducts = (areMeant: string): string =>
  brought(`stock_moves sm CROSS JOIN warehouse_documents document ON document.id = sm.reference_id
  WHERE sm.company_id = ? AND sm.fiscal_year_id = ? AND ${areMeant}
    AND ${MAY_CHANGE_COST('sm')} AND sm.reference_type = 'WAREHOUSE_DOCUMENT'`)

const FEW = 500

/** A count has said what there is from its day on in the new year, whatever was left in the old one. */
const COUNTED = `SELECT 1 FROM stock_moves sm
  WHERE sm.product_id = old.product_id AND sm.warehouse_id IS old.warehouse_id
    AND sm.fiscal_year_id = ? AND sm.move_date <= ? AND +sm.rowid < ? AND ${IS_COUNT('sm')}`

/** One by hand books nothing, and so it does not say either whose the goods are. */
const COUNTED_IN_BOOKS = `${COUNTED} AND sm.reference_type IS NOT 'MANUAL'`

interface LeftQuestion {
  productIds?: readonly string[]
  warehouseId?: string | null
  date?: string
  isForBooks?: true
  /** The row of a stock move: receipts and counts of the new year that were written later are ignored. */
  writtenBefore?: number
}

/** What is still to be brought into a year, on its last day or an earlier one, of some products or of all. */
export function goodsLeftBehind(
  companyId: string,
  yearId: string | undefined,
  { productIds, warehouseId, date, isForBooks, writtenBefore = END_OF_MOVES }: LeftQuestion = {},
): LeftGoods[] {
  const year = yearId ? getFiscalYear(companyId, yearId) : undefined
  const before = year && yearBefore(year)
  if (!before) return []
  const { sql, params } = and(
    productIds && inList('old.product_id', productIds),
    equal('old.warehouse_id', warehouseId),
  )
  const few = productIds && productIds.length < FEW ? inList('sm.product_id', productIds) : undefined
  return db
    .all<LeftGoods>(
      `WITH brought AS MATERIALIZED (${few ? byProducts(few.sql) : BY_RECEIPTS}),
       old AS MATERIALIZED (
         SELECT old.product_id, old.warehouse_id, old.held_in_year - COALESCE(brought.quantity, 0) AS quantity
         FROM stock_days old
         LEFT JOIN brought ON brought.product_id = old.product_id AND brought.warehouse_id IS old.warehouse_id
         WHERE old.company_id = ? AND old.fiscal_year_id = ? AND old.is_latest AND old.held_in_year > 0 AND ${sql}
           AND old.held_in_year > COALESCE(brought.quantity, 0))
       SELECT old.product_id, old.warehouse_id, old.quantity, ${COST_IN_YEAR('product')} AS cost
       FROM old JOIN products product ON product.id = old.product_id
       WHERE NOT EXISTS (${isForBooks ? COUNTED_IN_BOOKS : COUNTED})`,
      ...(few ? [companyId, year.id, ...few.params] : [companyId, year.start_date, year.end_date]),
      writtenBefore,
      companyId,
      before.id,
      ...params,
      before.id,
      year.id,
      date ?? year.end_date,
      writtenBefore,
    )
    .map((goods) => ({ ...goods, quantity: round(goods.quantity, 4) }))
    .filter(({ quantity }) => quantity > 0)
}

/** How much of each product is still to be brought into the year that the company works in: that is no reason to buy it anew. */
export function leftOfProducts(
  companyId: string,
  productIds?: readonly string[],
): ReadonlyMap<string, number> {
  if (productIds?.length === 0) return new Map()
  const left = goodsLeftBehind(companyId, getActiveFiscalYearRecord(companyId)?.id, { productIds })
  const byProduct = Map.groupBy(left, ({ product_id }) => product_id)
  return new Map([...byProduct].map(([id, places]) => [id, sum(places, 'quantity', 4)]))
}

/** Tells a want of goods from other refusals. */
export const SHORTAGE = 'SHORTAGE'

/** Adds to a refusal for want of goods what its user can do instead. */
export function withWayOut<T>(way: string, work: () => T): T {
  try {
    return work()
  } catch (error) {
    if (!(error instanceof Refusal && error.code === SHORTAGE)) throw error
    throw new Refusal(`${error.message} ${way}`, { code: SHORTAGE })
  }
}

/** Refuses for want of goods. Some are only missing because nobody has brought them into the year yet, and then it says so. */
export function shortage(
  companyId: string,
  { productId, date, fiscalYearId, warehouseId }: StockQuestion & { warehouseId?: string | null },
  message: string,
): Refusal {
  const yearId = resolveFiscalYearIdForDate(companyId, date, fiscalYearId)
  const left = sum(
    goodsLeftBehind(companyId, yearId, { productIds: [productId], warehouseId }),
    'quantity',
    4,
  )
  const way = `بقي منه ${left} من السنة المالية السابقة ولم يُدخل إلى هذه السنة بعد: أدخله أولاً بسند إضافة مخزنية.`
  return new Refusal(left > 0 ? `${message} ${way}` : message, { code: SHORTAGE })
}
