import { db } from '../db/connections.ts'
import { documentKinds } from '../ledger/documentKinds.ts'
import { type FiscalYear, onNewYear } from '../ledger/fiscal/context.ts'
import { type Act, settle } from './settlement.ts'

/*
 * January's work begins before the company turns to the new year. Its goods have come at costs of their own, and are worth
 * from now on what their products cost: the accounts of the new year follow.
 */
onNewYear((year) => {
  const act = whatHasBeenDone(year)
  if (act.shelves.size > 0 && !isWrittenByHand(year)) settle(act)
})

function whatHasBeenDone(year: FiscalYear): Act {
  const { id, company_id: companyId, start_date: day } = year
  const first = db.get<{ entry: number | null; move: number | null }>(
    `SELECT (SELECT MIN(rowid) FROM journal_entries WHERE company_id = ? AND date >= ?) AS entry,
       (SELECT MIN(rowid) FROM stock_moves WHERE company_id = ? AND fiscal_year_id = ?) AS move`,
    ...[companyId, day, companyId, id],
  )
  const products = db.all<{ id: string }>(
    'SELECT DISTINCT product_id AS id FROM stock_days WHERE company_id = ? AND fiscal_year_id = ? AND is_latest',
    companyId,
    id,
  )
  return {
    cause: { companyId, day },
    year,
    lastEntry: (first?.entry ?? 1) - 1,
    lastMove: (first?.move ?? 1) - 1,
    shelves: new Map(products.map((product) => [product.id, { cost: 0, held: new Map() }])),
  }
}

/** Balances and goods that somebody has entered himself don't say which of them belong together. */
function isWrittenByHand({ id, company_id, start_date }: FiscalYear): boolean {
  const kinds = documentKinds()
  const entries = kinds.flatMap((kind) => (kind.isByHand ? (kind.entries ?? []) : []))
  const moves = kinds.flatMap((kind) => (kind.isUnbooked?.(company_id) ? (kind.moves ?? []) : []))
  const found = db.get(
    `SELECT 1 FROM stock_moves WHERE company_id = ? AND fiscal_year_id = ?
       AND reference_type IN (SELECT value FROM json_each(?))
     UNION ALL
     SELECT 1 FROM journal_entries je JOIN journal_lines line ON line.entry_id = je.id
       JOIN warehouses warehouse ON warehouse.account_id = line.account_id
     WHERE je.company_id = ? AND je.date >= ? AND reference_type IN (SELECT value FROM json_each(?)) LIMIT 1`,
    ...[company_id, id, JSON.stringify(moves)],
    ...[company_id, start_date, JSON.stringify(entries)],
  )
  return found !== undefined
}
