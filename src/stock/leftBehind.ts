import { sum } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'
import { and, equal, inList } from '../db/sql.ts'
import { MAY_BRING_LEFT_GOODS, MAY_CHANGE_COST, ORDER_IN_DAY } from '../db/stockDays.ts'
import { Refusal } from '../http/refusal.ts'
import {
  getActiveFiscalYearRecord,
  getFiscalYear,
  resolveFiscalYearIdForDate,
  yearBefore,
} from '../ledger/fiscal/context.ts'
import { IS_COUNT, type StockFilter } from './reading.ts'
import { COST_IN_YEAR } from './yearCosts.ts'

/*
 * Each fiscal year starts without stock: a receipt has to bring in what the previous year has left. Until that is
 * written, the goods are missing in the new year although they lie in the warehouse. This module finds them, so that
 * refusals and reorder proposals can take them into account.
 */

/** Goods that the previous year has left in a warehouse and no receipt has brought into the new year yet. */
export interface LeftGoods {
  product_id: string
  warehouse_id: string | null
  quantity: number
  /** Unit cost at the end of the previous year. */
  cost: number
}

/** Greater than the row of any stock move. */
const END_OF_MOVES = Number.MAX_SAFE_INTEGER

/**
 * Quantities brought in by posted receipts. Receipts that reverse an issue, or were reversed themselves, don't count.
 */
const quantitiesReceived = (
  source: string,
): string => `SELECT sm.product_id, sm.warehouse_id, SUM(sm.quantity) AS quantity
  FROM ${source} AND ${MAY_BRING_LEFT_GOODS('document')} AND document.status = 'POSTED'
    AND NOT EXISTS (SELECT 1 FROM warehouse_documents undone WHERE undone.reversal_document_id = document.id)
    AND ${ORDER_IN_DAY('sm')} < ?
  GROUP BY sm.product_id, sm.warehouse_id`

/** For all products: reads the receipts of the year. */
const BY_RECEIPTS = quantitiesReceived(`warehouse_documents document
  CROSS JOIN stock_moves sm ON sm.company_id = document.company_id AND sm.reference_id = document.id
  WHERE document.company_id = ? AND document.document_date BETWEEN ? AND ?`)

/**
 * For a few products: reads what has come in of them in the year, which is faster. The `+` keeps SQLite from using the
 * index that also contains all issues.
 */
const byProducts = (condition: string): string =>
  quantitiesReceived(`stock_moves sm CROSS JOIN warehouse_documents document ON document.id = sm.reference_id
  WHERE +sm.company_id = ? AND sm.fiscal_year_id = ? AND ${condition}
    AND ${MAY_CHANGE_COST('sm')} AND sm.reference_type = 'WAREHOUSE_DOCUMENT'`)

const MAX_FEW_PRODUCTS = 500

/** A count in the new year replaces what the previous year has left. */
const COUNTED = `SELECT 1 FROM stock_moves sm
  WHERE sm.product_id = old.product_id AND sm.warehouse_id IS old.warehouse_id
    AND sm.fiscal_year_id = ? AND sm.move_date <= ? AND +sm.rowid < ? AND ${IS_COUNT('sm')}`

/** A manual count books nothing, so in the ledger the goods are still to be brought in. */
const COUNTED_IN_BOOKS = `${COUNTED} AND sm.reference_type IS NOT 'MANUAL'`

interface LeftGoodsFilter {
  productIds?: readonly string[]
  warehouseId?: string | null
  date?: string
  /** Ignores manual counts, because they book nothing. */
  isForBooks?: true
  /** Ignores receipts and counts written at or after this row of `stock_moves`. */
  writtenBefore?: number
}

/** Goods still to be brought into a fiscal year, up to `date` or its last day. */
export function goodsLeftBehind(
  companyId: string,
  yearId: string | undefined,
  { productIds, warehouseId, date, isForBooks, writtenBefore = END_OF_MOVES }: LeftGoodsFilter = {},
): LeftGoods[] {
  const year = yearId ? getFiscalYear(companyId, yearId) : undefined
  const before = year && yearBefore(year)
  if (!before) return []
  const { sql, params } = and(
    productIds && inList('old.product_id', productIds),
    equal('old.warehouse_id', warehouseId),
  )
  const few =
    productIds && productIds.length < MAX_FEW_PRODUCTS ? inList('sm.product_id', productIds) : undefined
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

/**
 * Quantity of each product still to be brought into the active fiscal year. Purchase proposals take it into account.
 */
export function quantitiesLeftBehind(
  companyId: string,
  productIds?: readonly string[],
): ReadonlyMap<string, number> {
  if (productIds?.length === 0) return new Map()
  const left = goodsLeftBehind(companyId, getActiveFiscalYearRecord(companyId)?.id, { productIds })
  const byProduct = Map.groupBy(left, ({ product_id }) => product_id)
  return new Map([...byProduct].map(([id, goods]) => [id, sum(goods, 'quantity', 4)]))
}

/** Code of refusals for lack of stock. */
export const SHORTAGE = 'SHORTAGE'

/** Adds to a refusal for lack of stock what the user can do instead. */
export function addRemedyToShortage<T>(way: string, work: () => T): T {
  try {
    return work()
  } catch (error) {
    if (!(error instanceof Refusal && error.code === SHORTAGE)) throw error
    throw new Refusal(`${error.message} ${way}`, { code: SHORTAGE })
  }
}

/**
 * The refusal for lack of stock. If the previous year has left some of the product, the text says so and how to bring
 * it in.
 */
export function shortage(
  companyId: string,
  { productId, dateInYear, fiscalYearId, warehouseId }: StockFilter & { warehouseId?: string | null },
  message: string,
): Refusal {
  const yearId = resolveFiscalYearIdForDate(companyId, dateInYear, fiscalYearId)
  const left = sum(
    goodsLeftBehind(companyId, yearId, { productIds: [productId], warehouseId }),
    'quantity',
    4,
  )
  const way = `بقي منه ${left} من السنة المالية السابقة ولم يُدخل إلى هذه السنة بعد: أدخله أولاً بسند إضافة مخزنية.`
  return new Refusal(left > 0 ? `${message} ${way}` : message, { code: SHORTAGE })
}
