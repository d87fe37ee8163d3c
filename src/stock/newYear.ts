import { sum } from '../../core/aggregates.ts'
import { averageCost } from '../../core/costing.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals, companyToday } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { documentKinds } from '../ledger/documentKinds.ts'
import { type FiscalYear, getActiveFiscalYearRecord, onYearTurn } from '../ledger/fiscal/context.ts'
import { onTakeover } from '../ledger/fiscal/stockMoves.ts'
import { COST_DECIMALS, costWithout, findCostsAgain, setCostOfYear } from './cost.ts'
import { type Shelf, shelfInYear } from './reading.ts'
import { type Act, settle } from './settlement.ts'

/*
 * A product has one cost, that of the year that its company works in. Whoever turns to another year leaves the goods at what
 * they cost, and finds them so when he comes back: January often goes back to December. Whatever has come to a year
 * meanwhile, or before it was set up, has a cost of its own; its accounts follow as if all of that were one transaction.
 */
onYearTurn(({ from, to, isLatest }) => {
  if (from) leaveGoods(from)
  if (!to) return
  const left = goodsLeft(to)
  // A year that was left before costs were kept stays as it is; one that has just been set up begins with what has come.
  if (left.length === 0 && !(isLatest && hasLeftAnother(to))) return
  findCostsAgain(to.id)
  const act = doneIn(to, left)
  if (!isWrittenByHand(act)) settle(act)
})

/** Goods of a year that is being set up have counted in the active one until now, and in its average costs. */
onTakeover(({ id, company_id: companyId, start_date, end_date }) => {
  const active = getActiveFiscalYearRecord(companyId)
  if (!active || active.id === id) return
  const going = db.all<{ productId: string; quantity: number; value: number }>(
    `SELECT product_id AS productId, TOTAL(stock_change) AS quantity, TOTAL(stock_change * unit_cost) AS value
     FROM stock_moves WHERE company_id = ? AND fiscal_year_id = ? AND move_date BETWEEN ? AND ?
       AND type <> 'TRANSFER' AND NOT is_swallowed GROUP BY product_id`,
    ...[companyId, active.id, start_date, end_date],
  )
  for (const { productId, ...gone } of going) {
    const shelf = shelfInYear(companyId, active, productId)
    const cost = costWithout(quantityOf(shelf), shelf.cost, gone)
    if (cost) setCostOfYear(productId, cost)
  }
})

const hasLeftAnother = ({ company_id }: FiscalYear): boolean =>
  db.get('SELECT 1 FROM left_goods WHERE company_id = ?', company_id) !== undefined

const quantityOf = ({ held }: Shelf): number => sum([...held.values()], undefined, 4)

function leaveGoods({ id, company_id: companyId }: FiscalYear): void {
  const latest = db.get<{ entry: string | null; move: string | null }>(
    `SELECT (SELECT id FROM journal_entries WHERE status <> 'DRAFT' ORDER BY rowid DESC LIMIT 1) AS entry,
       (SELECT id FROM stock_moves ORDER BY rowid DESC LIMIT 1) AS move`,
  )
  db.run('DELETE FROM left_goods WHERE fiscal_year_id = ?', id)
  db.run(
    `INSERT INTO left_goods (company_id, fiscal_year_id, product_id, warehouse_id, quantity, cost_price, last_entry_id,
       last_move_id)
     SELECT product.company_id, ?, product.id, day.warehouse_id, COALESCE(day.held_in_year, 0),
       COALESCE(product.cost_price, 0), ?, ?
     FROM products product LEFT JOIN stock_days day ON day.company_id = product.company_id AND day.is_latest
       AND day.fiscal_year_id = ? AND day.product_id = product.id
     WHERE product.company_id = ?`,
    ...[id, latest?.entry, latest?.move, id, companyId],
  )
}

interface LeftGoods {
  product_id: string
  warehouse_id: string | null
  quantity: number
  cost_price: number
  last_entry_id: string | null
  last_move_id: string | null
}

const goodsLeft = ({ id }: FiscalYear): LeftGoods[] =>
  db.all<LeftGoods>('SELECT * FROM left_goods WHERE fiscal_year_id = ?', id)

/** What has been done in a year since it was left, or ever, after giving the goods that have come their part in the costs. */
function doneIn(year: FiscalYear, left: readonly LeftGoods[]): Act {
  const { id, company_id: companyId, start_date } = year
  const [known] = left
  const since = db.get<{ entry: number | null; move: number | null }>(
    known
      ? `SELECT (SELECT rowid FROM journal_entries WHERE id = ?) AS entry, (SELECT rowid FROM stock_moves WHERE id = ?) AS move`
      : `SELECT (SELECT MIN(rowid) - 1 FROM journal_entries WHERE company_id = ? AND date >= ?) AS entry, 0 AS move`,
    ...(known ? [known.last_entry_id, known.last_move_id] : [companyId, start_date]),
  )
  const [lastEntry, lastMove] = [since?.entry ?? 0, since?.move ?? 0]
  const moved = db.all<{ productId: string; came: number; value: number }>(
    `SELECT product_id AS productId, TOTAL(quantity) FILTER (WHERE type = 'IN' AND unit_cost > 0) AS came,
       TOTAL(quantity * unit_cost) FILTER (WHERE type = 'IN') AS value
     FROM stock_moves WHERE company_id = ? AND fiscal_year_id = ? AND rowid > ? GROUP BY product_id`,
    ...[companyId, id, lastMove],
  )
  const ofProducts = Map.groupBy(left, ({ product_id }) => product_id)
  const shelves = new Map<string, Shelf>()
  for (const { productId, came, value } of moved) {
    const rows = ofProducts.get(productId) ?? []
    const held = new Map(rows.map(({ warehouse_id, quantity }) => [warehouse_id, round(quantity, 4)]))
    const shelf = { cost: rows[0]?.cost_price ?? 0, held }
    shelves.set(productId, shelf)
    if (came > 0)
      setCostOfYear(
        productId,
        round(averageCost(quantityOf(shelf), shelf.cost, came, value / came), COST_DECIMALS),
      )
  }
  const cause = { companyId, day: companyToday(companyId) }
  return { cause, year, lastEntry, lastMove, shelves, latest: new Map(), decimals: bookDecimals(companyId) }
}

/** Balances and goods that somebody has entered himself don't say which of them belong together. */
function isWrittenByHand({ cause: { companyId }, year, lastEntry, lastMove }: Act): boolean {
  const kinds = documentKinds()
  const entries = kinds.flatMap((kind) => (kind.isByHand ? (kind.entries ?? []) : []))
  const moves = kinds.flatMap((kind) => (kind.isUnbooked?.(companyId) ? (kind.moves ?? []) : []))
  const found = db.get(
    `SELECT 1 FROM stock_moves WHERE company_id = ? AND fiscal_year_id = ? AND rowid > ?
       AND reference_type IN (SELECT value FROM json_each(?))
     UNION ALL
     SELECT 1 FROM journal_entries je JOIN journal_lines line ON line.entry_id = je.id
       JOIN warehouses warehouse ON warehouse.account_id = line.account_id
     WHERE je.company_id = ? AND je.date BETWEEN ? AND ? AND je.rowid > ?
       AND reference_type IN (SELECT value FROM json_each(?)) LIMIT 1`,
    ...[companyId, year?.id, lastMove, JSON.stringify(moves)],
    ...[companyId, year?.start_date, year?.end_date, lastEntry, JSON.stringify(entries)],
  )
  return found !== undefined
}
