import { sum } from '../../../core/aggregates.ts'
import { addDays } from '../../../core/dates.ts'
import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { MAY_CHANGE_COST, ORDER_IN_DAY, WAS_COUNTED } from '../../db/stockDays.ts'
import { type FiscalYear, fiscalYears } from './context.ts'

/** SQL: manual opening entries of a later year that were posted after the document or entry. */
const IN_BALANCES = `SELECT 1 FROM journal_entries written
  JOIN journal_entries opening ON opening.company_id = written.company_id AND opening.date > ?
    AND opening.reference_type = 'OPENING' AND opening.status = 'POSTED' AND COALESCE(opening.reference_id, '') = ''
  WHERE written.company_id = ? AND (written.id = ? OR written.reference_id = ?)
    AND (COALESCE(opening.posted_at, opening.created_at), opening.rowid)
      > (COALESCE(written.posted_at, written.created_at), written.rowid)`

/** A quantity of a product in one warehouse. */
interface Quantity {
  place: string | null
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
    IIF(arrives, destination_warehouse_id, warehouse_id) AS place,
    IIF(arrives, quantity, IFNULL(found, stock_change)) AS quantity
  FROM stock_moves sm CROSS JOIN (SELECT FALSE AS arrives UNION ALL SELECT TRUE)
  WHERE (NOT arrives OR type = 'TRANSFER') AND NOT ${WAS_COUNTED('sm')} AND sm.company_id = ?`

// The unary plus keeps SQLite from reading all moves of the year.
const CHANGES_BY_DOCUMENT = `SELECT productId, place, ROUND(SUM(quantity), 4) AS quantity, MIN(row) AS row
  FROM (${CHANGES} AND +sm.fiscal_year_id = ? AND sm.reference_id = ?)
  GROUP BY productId, place HAVING ROUND(SUM(quantity), 4) <> 0`

/** What a year had left of a product when a move was written: what it has now, without the later changes. */
const LEFT_BEFORE = `SELECT warehouse_id AS place, held_in_year AS quantity FROM stock_days
  WHERE company_id = ? AND fiscal_year_id = ? AND product_id = ? AND is_latest
  UNION ALL
  SELECT place, -quantity FROM (${CHANGES} AND sm.fiscal_year_id = ? AND sm.product_id = ? AND sm.rowid > ?)`

const RECEIPTS = `SELECT warehouse_id AS place, SUM(quantity) AS quantity, move_date AS day, MIN(${ORDER_IN_DAY('sm')}) AS row
  FROM stock_moves sm JOIN warehouse_documents document ON document.id = reference_id
  WHERE product_id = ? AND sm.fiscal_year_id = ? AND ${MAY_CHANGE_COST('sm')} AND type = 'IN'
    AND reference_type = 'WAREHOUSE_DOCUMENT' AND undoes IS NULL
    AND doc_type = 'RECEIPT' AND reversal_document_id IS NULL
  GROUP BY document.id, place ORDER BY day, row`

/** Quantities of one product, in one warehouse or in all. */
interface Goods {
  /** What the document has changed in its year. */
  changes: readonly Quantity[]
  /** What that year had left when the next one was opened. */
  left: readonly Quantity[]
  /** What the next year has received, in the order of the days. */
  receipts: readonly Quantity[]
}

/**
 * For each receipt, the share of the document's goods that has been received by then: 0 if the total is exactly what was
 * left without them, and 1 if it is what was left with them.
 */
function sharesReceived({ changes, left, receipts }: Goods): number[] {
  const change = sum(changes, 'quantity', 4)
  const leftWithout = sum(left, 'quantity', 4) - change
  let total = 0
  return receipts.map(({ quantity }) => {
    total += quantity
    return round(total - leftWithout, 4) / change
  })
}

const isExact = (share: number): boolean => share === 0 || share === 1

/**
 * Whether the goods are contained in the receipts. The first share that comes near 0 or 1 decides. Undefined if there is
 * none, or if a later one fits exactly and says the opposite.
 */
function areContained(shares: readonly number[]): boolean | undefined {
  const near = shares.filter((share) => share > -0.5 && share < 1.5 && share !== 0.5)
  const answers = near.map((share) => share > 0.5)
  const exact = near.findIndex(isExact)
  return exact > 0 && answers[exact] !== answers[0] ? undefined : answers[0]
}

/**
 * Whether the next year has opened with a change that the document has made in one warehouse. Undefined if only the user
 * can know it. `changes` and `receipts` are those of the same product in all warehouses.
 *
 * Example: 50 pieces were left, and 20 more that were bought by mistake. If the next year has received 70, it contains the
 * mistake; if 50, it doesn't. Otherwise the nearer of the two decides: 68 pieces contain the mistake, and 53 don't. But 60
 * or 100 pieces tell nothing.
 */
function isOpenedWith(
  change: Change,
  changes: readonly Change[],
  receipts: readonly Receipt[],
  { company_id, id, end_date }: FiscalYear,
): boolean | undefined {
  const isHere = ({ place }: Quantity) => place === change.place
  const opening = receipts.find(isHere) ?? (receipts[0] as Receipt)
  if (change.row > opening.row) return false
  const product = [company_id, id, change.productId]
  const left = db.all<Quantity>(LEFT_BEFORE, ...product, ...product, opening.row)
  const here = { changes: [change], left: left.filter(isHere), receipts: receipts.filter(isHere) }
  // If nothing else was left, goods received after the first day of the year can also be a delivery.
  const isOnlyStock = isHere(opening) && sum(here.left, 'quantity', 4) === change.quantity
  if (isOnlyStock && opening.day > addDays(end_date, 1)) return undefined
  // Goods of several warehouses may have been received into one, but only an exact total shows that.
  const together = sharesReceived({ changes, left, receipts }).filter(isExact)
  return isHere(opening) ? areContained([...sharesReceived(here), ...together]) : together[0] === 1
}

/** The products of a document that the next year has already received, with what the document has changed. */
function openedGoods({ company_id, id, end_date }: FiscalYear, documentId: string) {
  const next = fiscalYears(company_id).findLast(({ start_date }) => start_date > end_date)
  if (!next) return []
  const changes = db.all<Change>(CHANGES_BY_DOCUMENT, company_id, id, documentId)
  return [...Map.groupBy(changes, ({ productId }) => productId)]
    .map(([productId, changes]) => ({ changes, receipts: db.all<Receipt>(RECEIPTS, productId, next.id) }))
    .filter(({ receipts }) => receipts.length > 0)
}

/** Whether the next year has already received goods of the document's products. */
export const isStockOpened = (year: FiscalYear, documentId: string): boolean =>
  openedGoods(year, documentId).length > 0

/**
 * Whether the opening balances or opening stock of a later year were entered after this document, and so already contain
 * it. Undefined if the quantities don't tell, or if only a part contains it: undoing it in one year would then leave wrong
 * goods in the other.
 */
export function isBroughtForward(year: FiscalYear, documentId: string): boolean | undefined {
  const { company_id, end_date } = year
  const answers = new Set<boolean | undefined>()
  for (const { changes, receipts } of openedGoods(year, documentId))
    for (const change of changes) answers.add(isOpenedWith(change, changes, receipts, year))
  // Products that don't tell follow the others.
  const isUnclear = answers.delete(undefined)
  if (isUnclear && answers.size === 0) return undefined
  if (db.get(IN_BALANCES, end_date, company_id, documentId, documentId)) answers.add(true)
  return answers.size > 1 ? undefined : answers.has(true)
}
