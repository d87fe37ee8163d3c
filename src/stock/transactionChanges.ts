import { sum } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { ensureInventoryPostingAccount } from '../ledger/chart/guaranteed.ts'
import { resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import type { EntryDay } from './costChange.ts'
import { resolveWarehouseAccount } from './documents/accounts.ts'
import { stockInYear, type YearStock } from './reading.ts'
import { valueAt } from './worth.ts'

/*
 * Records what the open transaction changes in the stock. At its end, `settlement.ts` books the resulting differences.
 */

/** The user is missing when a cost is only read. */
export type CostContext = Pick<Ctx, 'companyId' | 'clientLocalDate'> & { user?: { id: string } }

/** Whose goods change, on which day and by which user. */
export interface Cause {
  companyId: string
  day: string
  /** The fiscal year of the goods, if it is not that of `day`. */
  yearId?: string | null
  userId?: string | null
}

export const causeOf = ({ companyId, clientLocalDate, user }: CostContext, day = clientLocalDate): Cause => ({
  companyId,
  day,
  userId: user?.id,
})

/** All changes of one transaction to the stock of one company and fiscal year. */
export interface YearChanges {
  cause: Cause
  /** Undefined until the company has a fiscal year. */
  yearId: string | undefined
  /** Quantity and cost of each product before its first change, by product id. */
  stockBefore: Map<string, YearStock>
  /** Current quantity and cost, by product id. A product is removed here when it changes. */
  latest: Map<string, YearStock>
  expected: ExpectedDifference[]
  reassigned: ReassignedGoods[]
  /** Date and period for the entry, if set before the end by `bookChangesByReplacement`. */
  entryDay?: EntryDay
  decimals: number
}

/**
 * Goods whose moves were assigned to another fiscal year, and what their documents have credited to each inventory
 * account.
 */
export interface ReassignedGoods {
  moves: readonly Moved[]
  taken: ReadonlyMap<string, number>
}

/** Total value of the moves of a product in a warehouse, for one kind of document. */
export interface Moved {
  product_id: string
  warehouse_id: string | null
  reference_type: string
  worth: number
  /** Set for goods from another fiscal year: manual moves have no entry that could be reassigned. */
  isReassignedWithoutEntry?: number
}

/** A difference between the value of goods and what their document books, whose reason the document knows. */
export interface ExpectedDifference {
  /** How much more the goods are worth than the document has booked to the account `inventoryAccountId`. */
  worth: number
  inventoryAccountId: string
  /** The other side of the difference and the text of its entry. Without it, the difference is not booked at all. */
  against?: { accountId: string; memo: string }
  /** The product that the difference belongs to, so that it is not taken for a gain of its own. */
  productId?: string
}

interface TransactionChanges {
  /** The latest rows of `journal_entries` and `stock_moves` before the transaction. */
  lastEntry: number
  lastMove: number
  years: YearChanges[]
  /** The latest request that has moved goods, by company id. */
  latestContexts: Map<string, Ctx>
}

const CHANGES_KEY = {}

/**
 * Call this before moving goods of a product or changing its cost, in the same transaction. Returns quantity and cost
 * from before the transaction's first change.
 */
export function rememberStockBefore(cause: Cause, productId: string): YearStock {
  const yearChanges = changesInYear(cause)
  const stock = yearChanges.stockBefore.get(productId) ?? currentStock(yearChanges, productId)
  yearChanges.stockBefore.set(productId, stock)
  yearChanges.latest.delete(productId)
  return stock
}

/** Announces a difference that a document makes between its goods and their account, and what to book for it. */
export function expectDifference(cause: Cause, difference: ExpectedDifference): void {
  changesInYear(cause).expected.push(difference)
}

/** Announces a difference in the value of a warehouse's goods that no document books. */
export function expectUnbookedDifference(
  ctx: Ctx,
  day: string,
  warehouseId: string | null,
  worth: number,
): void {
  if (!worth) return
  const { companyId } = ctx
  const { id } = resolveWarehouseAccount(companyId, warehouseId) ?? ensureInventoryPostingAccount(companyId)
  expectDifference(causeOf(ctx, day), {
    worth: round(worth, bookDecimals(companyId)),
    inventoryAccountId: id,
  })
}

/** Called for every move. Cost changes are recorded under the user of a company's latest one. */
export const recordContext = (ctx: Ctx): unknown =>
  transactionChanges().latestContexts.set(ctx.companyId, ctx)

/** Announces goods that move from one fiscal year to another together with the entries of their documents. */
export function expectReassignedGoods(cause: Cause, reassigned: ReassignedGoods): void {
  changesInYear(cause).reassigned.push(reassigned)
}

export function changesInYear(cause: Cause): YearChanges {
  const { companyId, day } = cause
  const { years } = transactionChanges()
  const yearId = cause.yearId ?? resolveFiscalYearIdForDate(companyId, day)
  const existing = years.find(
    (yearChanges) =>
      yearChanges.cause.companyId === companyId && [yearId, undefined].includes(yearChanges.yearId),
  )
  if (!existing) {
    const decimals = bookDecimals(companyId)
    const yearChanges = {
      cause,
      yearId,
      stockBefore: new Map(),
      latest: new Map(),
      expected: [],
      reassigned: [],
      decimals,
    }
    years.push(yearChanges)
    return yearChanges
  }
  if (existing.yearId !== yearId) assignYear(existing, yearId)
  return existing
}

/** A company's first document may create its first fiscal year, which then takes in everything from before. */
export function assignYear(yearChanges: YearChanges, yearId: string | undefined): void {
  yearChanges.yearId = yearId
  yearChanges.latest.clear()
}

export const transactionChanges = (): TransactionChanges =>
  db.perTransaction(
    CHANGES_KEY,
    (): TransactionChanges => {
      const latest = db.get<{ entry: number | null; move: number | null }>(
        'SELECT (SELECT MAX(rowid) FROM journal_entries) AS entry, (SELECT MAX(rowid) FROM stock_moves) AS move',
      )
      return {
        lastEntry: latest?.entry ?? 0,
        lastMove: latest?.move ?? 0,
        years: [],
        latestContexts: new Map(),
      }
    },
    (changes) => settleChanges(changes),
  )

let settleChanges = (_changes: TransactionChanges): void => {
  throw new Error('Import src/stock/writer.ts: without it, changes of the stock are not booked.')
}

/** `settlement.ts` depends on this module, so it registers here what it does at the end of each transaction. */
export function registerSettlement(settlement: typeof settleChanges): void {
  settleChanges = settlement
}

interface GoodsToMove {
  productId: string
  warehouseId: string | null | undefined
  quantity: number
  unitCost: number
}

/**
 * Moves goods and returns the change in the rounded value of their stock. So goods that leave piece by piece are worth
 * the same in all as if they had left at once. If the stock has changed by another quantity, as before a count, the
 * value of the goods themselves is returned.
 */
export function measureValueChange(cause: Cause, goods: GoodsToMove, move: () => unknown): number {
  const { productId, warehouseId, quantity, unitCost } = goods
  const yearChanges = changesInYear(cause)
  const { decimals } = yearChanges
  const stockBefore = currentStock(yearChanges, productId)
  if (!yearChanges.stockBefore.has(productId)) yearChanges.stockBefore.set(productId, stockBefore)
  move()
  const before = quantityAt(stockBefore.held, warehouseId)
  const after = quantityAt(currentStock(yearChanges, productId).held, warehouseId)
  return round(Math.abs(after - before) - quantity, 4) === 0
    ? round(Math.abs(valueAt(after, unitCost, decimals) - valueAt(before, unitCost, decimals)), decimals)
    : valueAt(quantity, unitCost, decimals)
}

const quantityAt = (held: YearStock['held'], warehouseId: string | null | undefined): number =>
  warehouseId ? (held.get(warehouseId) ?? 0) : sum([...held.values()], undefined, 4)

export function currentStock(
  { cause: { companyId }, yearId, latest }: YearChanges,
  productId: string,
): YearStock {
  const stock = latest.get(productId) ?? stockInYear(companyId, yearId, productId)
  latest.set(productId, stock)
  return stock
}
