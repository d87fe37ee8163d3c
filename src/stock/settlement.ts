import { sum, sumIf } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'
import { and, type SqlClause } from '../db/sql.ts'
import { WAS_COUNTED } from '../db/stockDays.ts'
import { ensureInventoryPostingAccount } from '../ledger/chart/guaranteed.ts'
import { IS_INVENTORY_ACCOUNT } from '../ledger/chart/inventoryAccounts.ts'
import { isUnbookedKind } from '../ledger/documentKinds.ts'
import { getActiveFiscalYearRecord } from '../ledger/fiscal/context.ts'
import { AFFECTS_BALANCES, type NewLine } from '../ledger/journal/writer.ts'
import { updateCostsOfMovedGoods } from './cost.ts'
import { addSaleCost, bookCostChange, dayInYear, type EntryDay, entryLine, openDayIn } from './costChange.ts'
import { bookDifference, changesByReplacement } from './countedGoods.ts'
import { resolveWarehouseAccount } from './documents/accounts.ts'
import { hasActiveBill } from './products/activeBills.ts'
import { addWaitingAmount, isLargeEnoughToBook, takeAmountToBook } from './smallDifferences.ts'
import {
  assignYear,
  causeOf,
  changesInYear,
  currentStock,
  type ExpectedDifference,
  type Moved,
  registerSettlement,
  transactionChanges,
  type YearChanges,
} from './transactionChanges.ts'
import { valueAt } from './worth.ts'

/*
 * Keeps the inventory accounts of each fiscal year equal to the value of its stock, even where a document books another
 * amount.
 *
 * A purchase books its invoice amount and a sale the cost of its day, while the stock is valued at the weighted average
 * cost. A back-dated purchase, for example, raises the average: goods sold since then have cost more than was booked.
 * The difference is found and booked once, at the end of each transaction (see `registerSettlement` below):
 *
 * 1. While the transaction runs, `rememberStockBefore` (`transactionChanges.ts`) stores quantity and cost of each product
 *    before its first change. `writer.ts` calls it for every stock move, `cost.ts` for every new cost.
 * 2. `updateCostsOfMovedGoods` (`cost.ts`) sets the cost that follows from the moves (`costByMoves.ts`).
 * 3. `bookChangesByReplacement` corrects what later stock counts have found (`countedGoods.ts`).
 * 4. `settle` compares, for each inventory account, by how much the value of its stock has changed with what the
 *    transaction's entries have booked there.
 * 5. `bookCostChange` (`costChange.ts`) books the difference against the cost of goods sold. Differences of a few cents
 *    wait in `stock_fractions` until they are worth an entry (`smallDifferences.ts`).
 *
 * Example: 10 pieces were bought at 5.00, and 5 of them sold. Then a purchase of 10 pieces at 7.00 is entered, dated
 * before the sale. The average is now 6.00 and the 15 pieces in stock are worth 90.00. The accounts say 25.00 + 70.00 =
 * 95.00, so 5.00 more go to the cost of goods sold.
 *
 * Documents have to call nothing for this. A document that knows the reason of a difference announces it by
 * `expectDifference`, and a kind of document whose goods are not in the ledger sets `isUnbooked`.
 */

registerSettlement(({ years, latestContexts, lastMove }) => {
  for (const ctx of latestContexts.values()) updateCostsOfMovedGoods(ctx, lastMove)
  bookChangesByReplacement()
  years.forEach(settle)
})

/** The changes of one product in the transaction. */
interface Change {
  productId: string
  /** By how much its value has changed in each warehouse, and whether it has run out there. */
  byWarehouse: { warehouseId: string | null; worth: number; isEmptied: boolean }[]
  /** The value that its moves add up to. */
  moved: number
  isMoved: boolean
  /** By how much the goods sold so far have cost less than was booked before this transaction. */
  savedOnSales: number
}

/**
 * Books the changed results of later counts, on their days. The other differences keep date and period of the latest
 * entry before these.
 */
function bookChangesByReplacement(): void {
  const goods = changesByReplacement()
  for (const { ctx, count } of goods) {
    const yearChanges = changesInYear(causeOf(ctx, count.move_date))
    yearChanges.entryDay = latestEntryDay(yearChanges)
  }
  goods.forEach(bookDifference)
}

function settle(yearChanges: YearChanges): void {
  const { companyId } = yearChanges.cause
  if (!yearChanges.yearId) assignYear(yearChanges, getActiveFiscalYearRecord(companyId)?.id)
  const { yearId, decimals } = yearChanges
  const changes = changesOf(yearChanges)
  if (changes.length === 0) return
  const products = new Set(changes.map(({ productId }) => productId))
  const expected = yearChanges.expected.filter(({ productId }) => !productId || products.has(productId))

  const { gaps, emptied } = compareWithLedger(yearChanges, changes, expected)
  const accounts = [...gaps].flatMap(([accountId, gap]) => {
    const isEmptied = emptied.has(accountId)
    const amount = takeAmountToBook({ companyId, accountId, yearId }, { gap, isEmptied, decimals })
    return amount ? [{ accountId, amount }] : []
  })
  // After a transfer between warehouses, rounding alone can leave a few cents. Move them along instead of booking a
  // gain.
  const fraction = sum(accounts, 'amount', decimals)
  const other = accounts.length > 1 && accounts.find(({ accountId }) => !emptied.has(accountId))
  if (other && fraction && !isLargeEnoughToBook(fraction, decimals)) {
    other.amount = round(other.amount - fraction, decimals)
    addWaitingAmount({ companyId, accountId: other.accountId, yearId }, fraction)
  }
  const differences = linesOf(expected, decimals)
  const needsBooking = accounts.length + differences.length > 0
  // The changes of several products can cancel each other out. Then nothing is booked, but the cost of their sales
  // still changes.
  const repriced = changes.filter(({ savedOnSales }) => isLargeEnoughToBook(savedOnSales, decimals))
  if (!needsBooking && repriced.length === 0) return
  const isReassigned = yearChanges.reassigned.length > 0
  const entryDay =
    isReassigned && yearId
      ? openDayIn(companyId, yearId, yearChanges.cause.day)
      : (yearChanges.entryDay ?? latestEntryDay(yearChanges))
  const day = entryDay?.date ?? dayInYear(companyId, yearId, yearChanges.cause.day)
  for (const { productId, savedOnSales } of repriced) addSaleCost(companyId, productId, day, -savedOnSales)
  if (!needsBooking) return
  // No month of the year is open. The amounts wait for the next entry of their accounts.
  if (isReassigned && !entryDay)
    for (const { accountId, amount } of accounts) addWaitingAmount({ companyId, accountId, yearId }, amount)
  else
    bookCostChange({
      ...yearChanges.cause,
      yearId,
      accounts,
      differences,
      goods: changes.map((change) => gainOf(change, expected)),
      entryDay,
      isMoved: changes.some(({ isMoved }) => isMoved),
      decimals,
    })
}

/**
 * For each inventory account, how much more its stock has gained than was booked there (`gaps`), and the accounts in
 * which a product has run out (`emptied`).
 */
function compareWithLedger(
  yearChanges: YearChanges,
  changes: readonly Change[],
  expected: readonly ExpectedDifference[],
) {
  const { cause, decimals } = yearChanges
  const { companyId } = cause
  const gaps = creditedBy(entriesOf(yearChanges))
  const add = (id: string, amount: number) => gaps.set(id, (gaps.get(id) ?? 0) + amount)
  for (const { taken } of yearChanges.reassigned) for (const [id, amount] of taken) add(id, amount)
  for (const { inventoryAccountId, worth } of expected) add(inventoryAccountId, -worth)
  const emptied = new Set<string>()
  const ofProducts = changes
    .flatMap((change) => change.byWarehouse)
    .filter(({ worth, isEmptied }) => worth || isEmptied)
  for (const [warehouseId, ofWarehouse] of Map.groupBy(ofProducts, ({ warehouseId }) => warehouseId)) {
    const { id } = resolveWarehouseAccount(companyId, warehouseId) ?? ensureInventoryPostingAccount(companyId)
    add(id, sum(ofWarehouse, 'worth', decimals))
    if (ofWarehouse.some(({ isEmptied }) => isEmptied)) emptied.add(id)
  }
  return { gaps, emptied }
}

/**
 * Entry lines for the expected differences. Those of one account and text are added up, because one document may
 * cancel another's.
 */
function linesOf(expected: readonly ExpectedDifference[], decimals: number): NewLine[] {
  const lines = expected.flatMap(({ inventoryAccountId, worth, against }) =>
    against
      ? [
          entryLine(inventoryAccountId, worth, against.memo),
          entryLine(against.accountId, -worth, against.memo),
        ]
      : [],
  )
  return [...Map.groupBy(lines, ({ account_id, memo }) => `${account_id} ${memo}`).values()].flatMap(
    (same) => {
      const amount = sum(same, ({ debit = 0, credit = 0 }) => debit - credit, decimals)
      return amount && same[0] ? entryLine(same[0].account_id, amount, same[0].memo ?? '') : []
    },
  )
}

/** How much a product has gained beyond its moves and the expected differences, such as by a new cost. */
const gainOf = ({ productId, byWarehouse, moved }: Change, expected: readonly ExpectedDifference[]) => ({
  productId,
  gain:
    sum(byWarehouse, 'worth', 4) - moved - sumIf(expected, (one) => one.productId === productId, 'worth', 4),
})

/** The changes of all products whose stock is in the ledger. */
function changesOf(yearChanges: YearChanges): Change[] {
  const { decimals } = yearChanges
  const moves = [...movesOf(yearChanges), ...yearChanges.reassigned.flatMap((reassigned) => reassigned.moves)]
  return [...yearChanges.stockBefore].flatMap(([productId, before]) => {
    const ofProduct = moves.filter(({ product_id }) => product_id === productId)
    const { booked = [], unbooked = [] } = Object.groupBy(ofProduct, (moved) =>
      isBooked(yearChanges, moved) ? 'booked' : 'unbooked',
    )
    if (booked.length === 0 && (unbooked.length > 0 || !isInLedger(yearChanges, productId))) return []
    const after = currentStock(yearChanges, productId)
    const byWarehouse = [...new Set([...before.held.keys(), ...after.held.keys()])].map((warehouseId) => {
      const then = before.held.get(warehouseId) ?? 0
      const now = after.held.get(warehouseId) ?? 0
      const gained = valueAt(now, after.cost, decimals) - valueAt(then, before.cost, decimals)
      const unbookedHere = unbooked.filter((moved) => moved.warehouse_id === warehouseId)
      const worth = round(gained - sum(unbookedHere, 'worth', decimals), decimals)
      return { warehouseId, worth, isEmptied: then !== 0 && now === 0 }
    })
    const savedOnSales = after.savedOnSales - before.savedOnSales
    const isMoved = ofProduct.length > 0
    return [{ productId, byWarehouse, moved: sum(booked, 'worth', decimals), isMoved, savedOnSales }]
  })
}

const movesOf = ({ cause: { companyId }, yearId }: YearChanges): Moved[] =>
  db.all<Moved>(
    `SELECT product_id, warehouse_id, reference_type, TOTAL(IIF(type = 'TRANSFER' OR ${WAS_COUNTED('stock_moves')}, 0, stock_change * unit_cost)) AS worth
     FROM stock_moves NOT INDEXED WHERE rowid > ? AND company_id = ? AND fiscal_year_id IS ?
     GROUP BY product_id, warehouse_id, reference_type`,
    transactionChanges().lastMove,
    companyId,
    yearId,
  )

const isBooked = (
  { cause: { companyId } }: YearChanges,
  { reference_type, isReassignedWithoutEntry }: Pick<Moved, 'reference_type' | 'isReassignedWithoutEntry'>,
): boolean => !isReassignedWithoutEntry && !isUnbookedKind(companyId, reference_type)

/**
 * A company can keep its production out of the ledger; then later cost changes of manufactured products are not booked
 * either. A product that has a bill but was only bought counts as ordinary stock.
 */
function isInLedger(yearChanges: YearChanges, productId: string): boolean {
  const { cause, yearId } = yearChanges
  if (
    isBooked(yearChanges, { reference_type: 'PRODUCTION_ORDER' }) ||
    !hasActiveBill(cause.companyId, productId)
  )
    return true
  return !db.get(
    `SELECT 1 FROM stock_moves WHERE product_id = ? AND fiscal_year_id IS ? AND reference_type = 'PRODUCTION_ORDER'`,
    productId,
    yearId,
  )
}

/**
 * The journal entries of the transaction for this fiscal year. Entries without a year count for that of their date,
 * else for the active one.
 */
const entriesOf = ({ cause: { companyId }, yearId }: YearChanges): SqlClause =>
  and(
    {
      // Without this hint, SQLite expects many entries and starts with the accounts.
      sql: `LIKELIHOOD(je.rowid > ?, 0.0001) AND je.company_id = ? AND ${AFFECTS_BALANCES('je')}`,
      params: [transactionChanges().lastEntry, companyId],
    },
    yearId
      ? {
          sql: `COALESCE(NULLIF(je.fiscal_year_id, ''), (SELECT id FROM fiscal_years year
            WHERE year.company_id = je.company_id AND je.date BETWEEN start_date AND end_date), ?) = ?`,
          params: [getActiveFiscalYearRecord(companyId)?.id, yearId],
        }
      : undefined,
  )

/** Date and period of the latest entry in this year, if there is one. */
function latestEntryDay(yearChanges: YearChanges): EntryDay | undefined {
  const { sql, params } = entriesOf(yearChanges)
  return db.get<EntryDay>(
    `SELECT date, fiscal_year_id, period_id FROM journal_entries je NOT INDEXED WHERE ${sql} ORDER BY je.rowid DESC LIMIT 1`,
    ...params,
  )
}

/** Total credits minus debits of each inventory account in the entries `je` that meet the condition. */
export function creditedBy({ sql, params }: SqlClause): Map<string, number> {
  const rows = db.all<{ id: string; taken: number }>(
    `SELECT account.id, SUM(line.credit) - SUM(line.debit) AS taken
     FROM journal_entries je NOT INDEXED JOIN journal_lines line ON line.entry_id = je.id
       JOIN accounts account ON account.id = line.account_id
       LEFT JOIN accounts parent ON parent.id = account.parent_id
     WHERE ${sql} AND ${IS_INVENTORY_ACCOUNT} GROUP BY account.id`,
    ...params,
  )
  return new Map(rows.map(({ id, taken }) => [id, taken]))
}
