import { sum } from '../../../core/aggregates.ts'
import { addDays } from '../../../core/dates.ts'
import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import {
  IS_COUNT,
  MAY_BRING_LEFT_GOODS,
  MAY_CHANGE_COST,
  ORDER_IN_DAY,
  WAS_COUNTED,
} from '../../db/stockDays.ts'
import { type FiscalYear, yearAfter } from './context.ts'

/*
 * Has the next fiscal year opened with a document of an earlier one? Such a document was "brought forward".
 * `cancellationDay.ts` needs to know.
 *
 * Each year has its own stock. Users open it with warehouse receipts of the goods that were left. Documents entered after
 * such a receipt were not brought forward. For earlier documents, the received quantity decides. Users take it from one of
 * two sources:
 * - from the books: it equals the old year's stock as the books had it when the receipt was entered;
 * - from the shelves: it equals the old year's stock as the books have it now, with the invoices entered since.
 *
 * Either stock is compared with and without the document, for each warehouse. The books have to fit exactly; on the shelves,
 * a few pieces can be lost or found. Receipts are added up one by one, because the later ones can be deliveries.
 *
 * Example: 50 pieces were left, and the books had 20 more from a purchase that was entered by mistake.
 *
 * | Received | Entered since             | Was the mistake brought forward?                                            |
 * | -------- | ------------------------- | --------------------------------------------------------------------------- |
 * | 70       |                           | yes                                                                         |
 * | 50       |                           | no                                                                          |
 * | 68 or 53 |                           | yes or no, as for 70 or 50: less than a quarter of the 20 was lost or found |
 * | 61       |                           | only the user can know                                                      |
 * | 61       | a December purchase of 11 | no: without the mistake, 61 pieces are left now                             |
 * | 70       | a December purchase of 20 | only the user can know: 70 fits the books with the mistake,                 |
 * |          |                           | and the shelves without it                                                  |
 *
 * Later counts of the new year matter too. If 70 were received and 50 counted, the count has already taken the mistake out.
 * If 50 were received and 70 counted, only the user can know whether the count has found the goods of the document. But a
 * few pieces can always be lost or found, even as many as a small document has.
 *
 * If the quantities of a product don't tell, the other products of the document decide.
 *
 * Money is simpler: an opening entry contains what was posted before it. (Until there is one, `cancellationDay.ts` does not
 * ask about money.) If the next year has received none of a document's products, only such an entry can have brought it
 * forward. If the entry contains the document, but the receipts say no, only the user can know.
 */

/** SQL: opening entries of a later year that a user has entered, and posted after the document or entry. */
const LATER_OPENING_ENTRIES = `SELECT 1 FROM journal_entries written
  JOIN journal_entries opening ON opening.company_id = written.company_id AND opening.date > ?
    AND opening.reference_type = 'OPENING' AND opening.status = 'POSTED' AND COALESCE(opening.reference_id, '') = ''
  WHERE written.company_id = ? AND (written.id = ? OR written.reference_id = ?)
    AND (COALESCE(opening.posted_at, opening.created_at), opening.rowid)
      > (COALESCE(written.posted_at, written.created_at), written.rowid)`

/** A quantity of a product in one warehouse. */
interface Quantity {
  warehouseId: string | null
  quantity: number
}

/** `row` increases in the order of writing. A correction has the row of the move that it corrects. */
interface Change extends Quantity {
  productId: string
  row: number
}

interface Receipt extends Quantity {
  day: string
  row: number
}

/**
 * SQL for what moves have changed in the stock of their year. A transfer changes two warehouses. Moves that a count
 * already covered when they were written have changed nothing.
 */
const CHANGES = `SELECT product_id AS productId, ${ORDER_IN_DAY('sm')} AS row,
    IIF(arrives, destination_warehouse_id, warehouse_id) AS warehouseId,
    IIF(arrives, quantity, IFNULL(found, stock_change)) AS quantity
  FROM stock_moves sm CROSS JOIN (SELECT FALSE AS arrives UNION ALL SELECT TRUE)
  WHERE (NOT arrives OR type = 'TRANSFER') AND NOT ${WAS_COUNTED('sm')} AND sm.company_id = ?`

// The unary plus keeps SQLite from reading all moves of the year.
const CHANGES_BY_DOCUMENT = `SELECT productId, warehouseId, ROUND(SUM(quantity), 4) AS quantity, MIN(row) AS row
  FROM (${CHANGES} AND +sm.fiscal_year_id = ? AND sm.reference_id = ?)
  GROUP BY productId, warehouseId HAVING ROUND(SUM(quantity), 4) <> 0`

/** What a year had left of a product after a move was written: what it has now, without the later changes. */
const LEFT_AFTER = `SELECT warehouse_id AS warehouseId, held_in_year AS quantity FROM stock_days
  WHERE company_id = ? AND fiscal_year_id = ? AND product_id = ? AND is_latest
  UNION ALL
  SELECT warehouseId, -quantity FROM (${CHANGES} AND sm.fiscal_year_id = ? AND sm.product_id = ? AND sm.rowid > ?)`

const RECEIPTS = `SELECT warehouse_id AS warehouseId, SUM(quantity) AS quantity, move_date AS day, MIN(${ORDER_IN_DAY('sm')}) AS row
  FROM stock_moves sm JOIN warehouse_documents document ON document.id = reference_id
  WHERE product_id = ? AND sm.fiscal_year_id = ? AND ${MAY_CHANGE_COST('sm')} AND type = 'IN'
    AND reference_type = 'WAREHOUSE_DOCUMENT' AND undoes IS NULL
    AND ${MAY_BRING_LEFT_GOODS('document')}
  GROUP BY document.id, warehouseId ORDER BY day, row`

const COUNTED = `SELECT warehouse_id AS warehouseId, stock_change AS quantity FROM stock_moves sm
  WHERE product_id = ? AND +fiscal_year_id = ? AND ${IS_COUNT('sm')}`

/** Quantities of one product, in one warehouse or in all. */
interface Goods {
  /** What the document has changed in its year. */
  changes: readonly Quantity[]
  /** What that year had left when the next one was opened. */
  leftAtOpening: readonly Quantity[]
  /** What it has left now that more documents have been entered. */
  leftNow: readonly Quantity[]
  /** What the next year has received, in the order of the days. */
  receipts: readonly Quantity[]
  /** The differences that counts of the next year have found. */
  counted: readonly Quantity[]
}

/** One product of the document, in all warehouses. */
interface OpenedGoods extends Pick<Goods, 'counted'> {
  changes: readonly Change[]
  receipts: readonly Receipt[]
}

/*
 * A share tells how much of the document's goods the next year has received: 0 if the quantity is exactly what was left
 * without them, and 1 if it is what was left with them.
 */

const isExact = (share: number): boolean => share === 0 || share === 1

/** Whether the difference is small enough to be goods that were lost or found. */
const isNear = (share: number): boolean => Math.abs(share) < 0.25 || Math.abs(share - 1) < 0.25

/**
 * Whether the difference is less than half of the document's goods. Such a share only counts if the share of another product
 * or warehouse is near.
 */
const isPlausible = (share: number): boolean => share > -0.5 && share < 1.5 && share !== 0.5

const isMostlyReceived = (share: number): boolean => share > 0.5

/** For each receipt, the share that has been received by then. It is 0.5 if the figures contradict each other. */
function sharesReceived({ changes, leftAtOpening, leftNow, receipts, counted }: Goods): number[] {
  const change = sum(changes, 'quantity', 4)
  const shareOf = (total: number, left: readonly Quantity[]) =>
    round(total - sum(left, 'quantity', 4) + change, 4) / change
  const found = sum(counted, 'quantity', 4)
  let received = 0
  return receipts.map(({ quantity }) => {
    received += quantity
    const [byBooks, byShelves] = [shareOf(received, leftAtOpening), shareOf(received, leftNow)]
    const isContradiction = isExact(byBooks) && isExact(byShelves) && byShelves !== byBooks
    // Quantities copied from the books fit exactly. All others were counted on the shelves.
    const opened = isContradiction ? 0.5 : isExact(byBooks) ? byBooks : byShelves
    if (found === 0) return opened
    const isFew = Math.abs(found) < received / 10
    return shareAfterCount(opened, shareOf(received + found, leftNow), isFew)
  })
}

/**
 * The share after counts that have found a difference. `isFew` tells whether so many pieces can be lost or found at any
 * time.
 */
function shareAfterCount(opened: number, counted: number, isFew: boolean): number {
  if (isMostlyReceived(opened)) return counted
  if (isNear(counted) && isMostlyReceived(counted)) return isFew ? opened : 0.5
  return isNear(opened) ? opened : counted
}

/**
 * The first share that is near 0 or 1, or else the first plausible one. Undefined if a later one fits exactly and says the
 * opposite.
 */
function decidingShare(shares: readonly number[]): number | undefined {
  const near = shares.filter(isNear)
  const [first] = near
  if (first === undefined) return shares.find(isPlausible)
  return isMostlyReceived(near.find(isExact) ?? first) === isMostlyReceived(first) ? first : undefined
}

/** The share for what the document has changed in one warehouse. Undefined if the quantities don't tell. */
function shareOpenedWith(
  change: Change,
  { changes, receipts, counted }: OpenedGoods,
  { company_id, id, end_date }: FiscalYear,
): number | undefined {
  const isHere = ({ warehouseId }: Quantity) => warehouseId === change.warehouseId
  const opening = receipts.find(isHere) ?? (receipts[0] as Receipt)
  if (change.row > opening.row) return 0
  const product = [company_id, id, change.productId]
  const leftAfter = (row: number) => db.all<Quantity>(LEFT_AFTER, ...product, ...product, row)
  const everywhere = {
    changes,
    leftAtOpening: leftAfter(opening.row),
    leftNow: leftAfter(Number.MAX_SAFE_INTEGER),
    receipts,
    counted,
  }
  const here = {
    changes: [change],
    leftAtOpening: everywhere.leftAtOpening.filter(isHere),
    leftNow: everywhere.leftNow.filter(isHere),
    receipts: receipts.filter(isHere),
    counted: counted.filter(isHere),
  }
  // If nothing else was left, goods received after the first day of the year can also be a delivery.
  const isOnlyStock = isHere(opening) && sum(here.leftAtOpening, 'quantity', 4) === change.quantity
  if (isOnlyStock && opening.day > addDays(end_date, 1)) return undefined
  // Goods of several warehouses may have been received into one, but only an exact total shows that. If each warehouse has
  // received its own, the total says nothing: it can also fit because pieces were lost.
  const isEachReceived = everywhere.leftAtOpening.every(({ warehouseId }) =>
    receipts.some((receipt) => receipt.warehouseId === warehouseId),
  )
  const together = isEachReceived ? [] : sharesReceived(everywhere).filter(isExact)
  return isHere(opening) ? decidingShare([...sharesReceived(here), ...together]) : (together[0] ?? 0)
}

/** The products of a document that the next year has already received, with what the document has changed. */
function openedGoods(year: FiscalYear, documentId: string): OpenedGoods[] {
  const { company_id, id } = year
  const next = yearAfter(year)
  if (!next) return []
  const changes = db.all<Change>(CHANGES_BY_DOCUMENT, company_id, id, documentId)
  return [...Map.groupBy(changes, ({ productId }) => productId)]
    .map(([productId, changes]) => ({
      changes,
      receipts: db.all<Receipt>(RECEIPTS, productId, next.id),
      counted: db.all<Quantity>(COUNTED, productId, next.id),
    }))
    .filter(({ receipts }) => receipts.length > 0)
}

/** Whether the next year has already received goods of the document's products. */
export const areProductsReceived = (year: FiscalYear, documentId: string): boolean =>
  openedGoods(year, documentId).length > 0

/**
 * Whether a later year has opened with this document: with its goods by their quantities, with its amounts if the opening
 * entry was posted later. Undefined if the quantities don't tell, or if only a part was brought forward: undoing the document
 * in one year would then leave wrong goods in the other.
 */
export function isBroughtForward(year: FiscalYear, documentId: string): boolean | undefined {
  const { company_id, end_date } = year
  const shares = openedGoods(year, documentId).flatMap((opened) =>
    opened.changes.map((change) => shareOpenedWith(change, opened, year)),
  )
  const known = shares.filter((share) => share !== undefined)
  if (shares.length > 0 && !known.some(isNear)) return undefined
  // Products whose share is not near follow the others, unless they point to the opposite.
  const answers = new Set(known.map(isMostlyReceived))
  if (db.get(LATER_OPENING_ENTRIES, end_date, company_id, documentId, documentId)) answers.add(true)
  return answers.size > 1 ? undefined : answers.has(true)
}
