import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { IS_COUNT, MAY_CHANGE_COST, ORDER_IN_DAY } from '../../db/stockDays.ts'
import { type FiscalYear, fiscalYears } from './context.ts'

/** SQL: manual opening entries of a later year that were posted after the document or entry. */
const IN_BALANCES = `SELECT 1 FROM journal_entries written
  JOIN journal_entries opening ON opening.company_id = written.company_id AND opening.date > ?
    AND opening.reference_type = 'OPENING' AND opening.status = 'POSTED' AND COALESCE(opening.reference_id, '') = ''
  WHERE written.company_id = ? AND (written.id = ? OR written.reference_id = ?)
    AND (COALESCE(opening.posted_at, opening.created_at), opening.rowid)
      > (COALESCE(written.posted_at, written.created_at), written.rowid)`

/** A change that a move has made to a product in one warehouse. */
interface Change {
  productId: string
  place: string | null
  change: number
  row: number
  /** The row of the move that this one corrects, or its own. */
  since: number
  writtenAt: string
}

/**
 * SQL for changes of one year. A transfer makes two. Moves that were written after a count of a later day are left out,
 * because they have not changed what their year has left.
 */
const changesWhere = (condition: string): string => `SELECT product_id AS productId,
    IIF(arrives, destination_warehouse_id, warehouse_id) AS place, IIF(arrives, quantity, IFNULL(found, stock_change)) AS change,
    sm.rowid AS row, ${ORDER_IN_DAY('sm')} AS since, created_at AS writtenAt
  FROM stock_moves sm CROSS JOIN (SELECT FALSE AS arrives UNION ALL SELECT TRUE)
  WHERE ${condition} AND (NOT arrives OR type = 'TRANSFER') AND NOT EXISTS (
    SELECT 1 FROM stock_moves counted
    WHERE counted.product_id = sm.product_id AND counted.warehouse_id IS place
      AND counted.fiscal_year_id = sm.fiscal_year_id AND counted.move_date > sm.move_date
      AND counted.rowid < sm.rowid AND ${IS_COUNT('counted')})`

// The unary plus keeps SQLite from reading all moves of the year.
const BY_DOCUMENT = changesWhere('sm.company_id = ? AND +sm.fiscal_year_id = ? AND sm.reference_id = ?')
const SINCE_ROW = changesWhere(
  'sm.company_id = ? AND sm.fiscal_year_id = ? AND sm.product_id = ? AND sm.rowid > ?',
)

const LEFT = `SELECT warehouse_id AS place, held_in_year AS quantity FROM stock_days
  WHERE company_id = ? AND fiscal_year_id = ? AND product_id = ? AND is_latest`

interface Receipt {
  place: string | null
  day: string
  quantity: number
  since: number
}

const RECEIPTS = `SELECT warehouse_id AS place, move_date AS day, quantity, ${ORDER_IN_DAY('sm')} AS since
  FROM stock_moves sm JOIN warehouse_documents document ON document.id = reference_id
  WHERE product_id = ? AND sm.fiscal_year_id = ? AND ${MAY_CHANGE_COST('sm')} AND type = 'IN'
    AND reference_type = 'WAREHOUSE_DOCUMENT' AND undoes IS NULL
    AND doc_type = 'RECEIPT' AND reversal_document_id IS NULL
  ORDER BY move_date`

/** A product of the document. */
interface Goods {
  moved: readonly Change[]
  /** What its year has left by now, and the changes since the first receipt was written. */
  left: readonly { place: string | null; quantity: number }[]
  changedSince: readonly Change[]
  /** The receipts of the next year. */
  receipts: readonly Receipt[]
}

/** All that the next year has received until the end of a day, compared with what the document's year had left then. */
interface Opening {
  day: string
  /** Whether the document had been written before the receipts of this day. */
  isWrittenBefore: boolean
  leftWithout: number
  /** The part of the document's goods that would explain the quantity: 0 if it is what was left without them, 1 with them. */
  share: number
}

function openingsOf({ moved, left, changedSince, receipts }: Goods, place?: string | null): Opening[] {
  const at = <Row extends { place: string | null }>(rows: readonly Row[]) =>
    rows.filter((row) => place === undefined || row.place === place)
  const change = sum(at(moved), 'change', 4)
  if (change === 0) return []
  const writtenSince = Math.min(...at(moved).map(({ since }) => since))
  const days = Map.groupBy(at(receipts), ({ day }) => day)
  let received = 0
  return [...days].map(([day, ofDay]) => {
    received += sum(ofDay, 'quantity', 4)
    const lastRow = Math.max(...ofDay.map(({ since }) => since))
    const isWrittenBefore = writtenSince < lastRow
    const changedLater = sum(
      at(changedSince).filter(({ row }) => row > lastRow),
      'change',
      4,
    )
    const leftThen = sum(at(left), 'quantity', 4) - changedLater
    const leftWithout = round(isWrittenBefore ? leftThen - change : leftThen, 4)
    return { day, isWrittenBefore, leftWithout, share: round(received - leftWithout, 4) / change }
  })
}

/** Whether the quantity differs from one of the two by less than half of the document's goods. */
const isNear = ({ share }: Opening): boolean => share > -0.5 && share < 1.5 && share !== 0.5

type Answer = boolean | 'UNCLEAR' | undefined

/**
 * Whether the next year has opened with the goods that the document has moved in a warehouse. Undefined if it has
 * received none there.
 *
 * It has if it received exactly what the document's year had left with them, and not if that was left without them. If
 * neither is so on any day, because goods were counted or more was received, the nearer of the two decides. A difference
 * of half of the goods or more tells nothing.
 *
 * Example: 100 pieces were left and received on 1 January. 19 more came on 8 January, but were also entered into the old
 * year by mistake, which now has 119 left. The next year has opened with 100, so without the mistake.
 *
 * If nothing else was left, the receipt can also be a delivery that was entered into the wrong year first. It is opening
 * stock only on the first day of the year, or if the document had been written before the day of the receipt.
 */
function isOpenedWith(goods: Goods, place: string | null, { start_date }: FiscalYear): Answer {
  const writtenAt = goods.moved[0]?.writtenAt ?? ''
  const isContained = ({ day, isWrittenBefore, leftWithout, share }: Opening) =>
    isWrittenBefore && share > 0.5 && (leftWithout !== 0 || day === start_date || writtenAt < day)
  const openings = openingsOf(goods, place)
  // Goods of several warehouses may have been received into one.
  const exact = [...openings, ...openingsOf(goods)].find(({ share }) => share === 0 || share === 1)
  if (exact) return isContained(exact)
  const [first] = openings
  if (!first) return undefined
  if (!first.isWrittenBefore) return false
  const answers = new Set(openings.filter(isNear).map(isContained))
  return answers.size === 1 ? answers.has(true) : 'UNCLEAR'
}

/** The answers for each product and warehouse of the document. */
function answersByGoods({ company_id, id }: FiscalYear, next: FiscalYear, documentId: string): Set<Answer> {
  const moved = db.all<Change>(BY_DOCUMENT, company_id, id, documentId)
  const answers = new Set<Answer>()
  for (const [productId, ofProduct] of Map.groupBy(moved, (change) => change.productId)) {
    const receipts = db.all<Receipt>(RECEIPTS, productId, next.id)
    if (receipts.length === 0) continue
    const firstRow = Math.min(...receipts.map(({ since }) => since))
    const goods = {
      moved: ofProduct,
      left: db.all<Goods['left'][number]>(LEFT, company_id, id, productId),
      changedSince: db.all<Change>(SINCE_ROW, company_id, id, productId, firstRow),
      receipts,
    }
    for (const place of new Set(ofProduct.map((change) => change.place)))
      answers.add(isOpenedWith(goods, place, next))
  }
  return answers
}

/**
 * Whether the opening balances or opening stock of a later year were entered after this document, and so already contain
 * it. Undefined if the quantities don't tell, or if only a part contains it: undoing it in one year would then leave wrong
 * goods in the other.
 */
export function isBroughtForward(year: FiscalYear, documentId: string): boolean | undefined {
  const { company_id, end_date } = year
  const next = fiscalYears(company_id).findLast(({ start_date }) => start_date > end_date)
  if (!next) return false
  const isInBalances = db.get(IN_BALANCES, end_date, company_id, documentId, documentId) !== undefined
  const answers = answersByGoods(year, next, documentId)
  const isInGoods = answers.has(true)
  const isUnclear = answers.has(false) ? isInGoods || isInBalances : answers.has('UNCLEAR') && !isInGoods
  return isUnclear ? undefined : isInGoods || isInBalances
}
