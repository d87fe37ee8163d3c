import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { findOwned } from '../db/owned.ts'
import { updateRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import {
  type FiscalYear,
  getActiveFiscalYearRecord,
  onYearTurn,
  resolveFiscalYearIdForDate,
} from '../ledger/fiscal/context.ts'
import { costsByMoves, costWith, movedSince } from './costByMoves.ts'
import type { MispricedIssue } from './issuePrices.ts'
import { passCostOn } from './products/billCosting.ts'
import { isNothing } from './products/places.ts'
import type { Product } from './products/products.ts'
import { shelfInYear, stockOfYear } from './reading.ts'
import { type CostAuthor, causeOf, watchGoods } from './settlement.ts'

/*
 * The only way to another cost of a product; its creation sets the first one. Each year has costs of its own, and goods
 * change that of the year of their day. All of it belongs into the transaction of what changes the cost, at whose end
 * `settlement.ts` brings the ledger to what the goods are worth then.
 */

/** Whoever turns to another year finds its products at what they cost in it, and leaves those of the old one as they are. */
onYearTurn(({ from, to }) => {
  for (const year of [from, to]) if (year) keepCosts(year)
  if (!to) return
  db.run(
    `UPDATE products SET cost_price = of_year.cost_price,
       pack_cost_price = IIF(pieces_per_pack > 1, ROUND(of_year.cost_price * pieces_per_pack, ?), pack_cost_price)
     FROM product_costs AS of_year
     WHERE of_year.fiscal_year_id = ? AND of_year.product_id = products.id
       AND of_year.cost_price IS NOT products.cost_price`,
    bookDecimals(to.company_id),
    to.id,
  )
})

export interface GoodsPlace {
  productId: string
  /** A day of the year that is meant. */
  date: string
}

/**
 * Gives a product the cost that it has by its moves: what was taken back counts as never written, and what has been sold since
 * takes its share of the difference. What production has taken carries its own along, to the goods that are made of it and on
 * to whatever is made of those.
 */
export function reckonCost(ctx: Ctx, goods: GoodsPlace): void {
  const { companyId } = ctx
  const due = [goods]
  const visits = new Map<string, number>()
  for (const { productId, date } of due) {
    const visit = (visits.get(productId) ?? 0) + 1
    visits.set(productId, visit)
    const yearId = resolveFiscalYearIdForDate(companyId, date)
    const { cost, mispriced, savedOnUnsold } = costsByMoves(companyId, yearId, productId)
    const before = shelfInYear(companyId, yearId, productId).cost
    takeCost(ctx, { productId, yearId }, { before, now: cost || before })
    setSavedOnUnsold(ctx, { productId, yearId }, savedOnUnsold)
    if (mispriced.length > 0 && visit < MOST_VISITS) due.push(...priceIssues(ctx, mispriced))
  }
}

/** Goods that a workshop makes of themselves, on days that go in a circle, would never come to an end. */
const MOST_VISITS = 50

type PriceIssues = (ctx: Ctx, issues: readonly MispricedIssue[]) => Iterable<GoodsPlace>

let priceIssues: PriceIssues = () => []

/** Production stands above the stock. It lets its orders pay what their materials cost, and says whose cost follows from that. */
export function registerProduction(pricing: PriceIssues): void {
  priceIssues = pricing
}

const MOVERS = {}

/** The request that moves the goods of each company in the open transaction. */
const movers = () =>
  db.throughout(
    MOVERS,
    () => new Map<string, Ctx>(),
    () => {},
  )

/** Called for every move, so that `reckonMovedGoods` knows in whose name costs change. */
export const noteMover = (ctx: Ctx): unknown => movers().set(ctx.companyId, ctx)

/**
 * At the end of a transaction, gives each product that it has moved the cost that follows from its moves. `row` is the latest
 * row of `stock_moves` from before.
 */
export function reckonMovedGoods(row: number): void {
  for (const ctx of movers().values()) {
    const { companyId } = ctx
    const others = movedSince(companyId, row).filter((goods) => {
      const { productId, yearId, day } = goods
      const shelf = watchGoods({ ...causeOf(ctx, day), yearId }, productId)
      const now = costWith(companyId, goods, shelf)
      if (now !== undefined) takeCost(ctx, { productId, yearId }, { before: shelf.cost, now })
      return now === undefined
    })
    // Last, because they may change the cost of the others, which can be made of them.
    for (const { productId, day: date } of others) reckonCost(ctx, { productId, date })
  }
}

/** Bills go by what their materials cost in the active year. */
function takeCost(ctx: Ctx, place: CostPlace, { before, now }: { before: number; now: number }): void {
  if (now !== before && changeCost(ctx, place, now) && isOther(now, before))
    passCostOn(ctx, place.productId, 'postPurchaseInvoice')
}

/** Gives a product the cost that a user says, in the year that the company works in. */
export function setProductCost(ctx: Ctx, productId: string, unitCost: number): void {
  const { cost_price } = findOwned<Product>('products', ctx.companyId, productId) as Product
  if (cost_price === unitCost) return
  const yearId = activeYearId(ctx)
  changeCost(ctx, { productId, yearId }, unitCost)
  // Whatever comes to light of earlier goods changes nothing of what somebody has said since.
  db.run(
    `UPDATE product_costs SET said_cost = cost_price, said_since = (SELECT IFNULL(MAX(rowid), 0) FROM stock_moves)
     WHERE product_id = ? AND fiscal_year_id = ?`,
    productId,
    yearId,
  )
  if (isOther(unitCost, cost_price)) passCostOn(ctx, productId)
}

/**
 * Gives a product the cost that its bill of materials says, if there is nothing of it: what lies on a shelf keeps what it has
 * cost. What is made of it keeps its own.
 */
export function setMadeCost(
  author: CostAuthor,
  product: Product,
  unitCost: number,
): Partial<Product> | undefined {
  const { id: productId } = product
  if (isOnShelf(product)) return undefined
  changeCost(author, { productId, yearId: activeYearId(author) }, unitCost)
  return costsOf(product, unitCost)
}

/** What a piece of a product costs, and with it a pack. */
const costsOf = ({ company_id, pieces_per_pack }: Product, cost_price: number): Partial<Product> => ({
  cost_price,
  ...(pieces_per_pack > 1 && {
    pack_cost_price: round(cost_price * pieces_per_pack, bookDecimals(company_id)),
  }),
})

/**
 * Whether any year has left some of a product: the next one opens with it, at what it has cost. Years and warehouses that
 * make up for each other leave nothing in all, and yet their shelves are not empty.
 */
export const isOnShelf = ({ company_id, id, stock_quantity }: Product): boolean =>
  !isNothing(stock_quantity) ||
  stockOfYear(company_id, getActiveFiscalYearRecord(company_id), { productId: id }).some(
    ({ quantity }) => !isNothing(quantity),
  )

/** What products cost now, they go on to cost in a year that has had nothing to do with them yet. */
const keepCosts = ({ id, company_id }: FiscalYear) =>
  db.run(
    `INSERT INTO product_costs (company_id, fiscal_year_id, product_id, cost_price)
     SELECT company_id, ?, id, cost_price FROM products WHERE company_id = ? AND cost_price > 0 ON CONFLICT DO NOTHING`,
    id,
    company_id,
  )

/** The same for a product whose first goods come to a year or leave it. */
export const keepCost = (yearId: string, productId: string) =>
  db.run(
    `INSERT INTO product_costs (company_id, fiscal_year_id, product_id, cost_price)
     SELECT company_id, ?, id, COALESCE(cost_price, 0) FROM products WHERE id = ? ON CONFLICT DO NOTHING`,
    yearId,
    productId,
  )

/** Gives a product the cost that it has in a year by its moves, once some have gone to another one or come from there. */
export function reckonCostIn(author: CostAuthor, place: CostPlace): void {
  const { companyId } = author
  const { productId, yearId } = place
  const before = shelfInYear(companyId, yearId, productId)
  const { cost, savedOnUnsold } = costsByMoves(companyId, yearId, productId)
  changeCost(author, place, cost || before.cost)
  setSavedOnUnsold(author, place, savedOnUnsold)
}

const activeYearId = ({ companyId }: CostAuthor) => getActiveFiscalYearRecord(companyId)?.id

const isOther = (unitCost: number, before: number): boolean => !isNothing(unitCost - before)

interface CostPlace {
  productId: string
  yearId: string | undefined
}

/** For a late move that changes the difference of a later count: that difference is valued at the cost which the count says. */
export const addSavedOnUnsold = (yearId: string | undefined, productId: string, amount: number): unknown =>
  db.run(
    `UPDATE product_costs SET saved_on_unsold = IFNULL(saved_on_unsold, 0) + ?
     WHERE product_id = ? AND fiscal_year_id = ?`,
    amount,
    productId,
    yearId,
  )

/** Keeps how much less the goods that left without a sale have cost than their moves say. */
function setSavedOnUnsold(author: CostAuthor, { productId, yearId }: CostPlace, amount: number): void {
  watchGoods({ ...causeOf(author), yearId }, productId)
  db.run(
    'UPDATE product_costs SET saved_on_unsold = ? WHERE product_id = ? AND fiscal_year_id = ?',
    amount,
    productId,
    yearId,
  )
}

/** Tells whether the product is shown at that cost from now on. */
function changeCost(author: CostAuthor, { productId, yearId }: CostPlace, cost_price: number): boolean {
  watchGoods({ ...causeOf(author), yearId }, productId)
  if (yearId)
    db.run(
      `INSERT INTO product_costs (company_id, fiscal_year_id, product_id, cost_price) VALUES (?, ?, ?, ?)
       ON CONFLICT (product_id, fiscal_year_id) DO UPDATE SET cost_price = excluded.cost_price`,
      author.companyId,
      yearId,
      productId,
      cost_price,
    )
  const isShown = showsCost(activeYearId(author), { productId, yearId })
  const product = isShown && findOwned<Product>('products', author.companyId, productId)
  if (product) updateRow('products', productId, costsOf(product, cost_price))
  return isShown
}

/** A product of which nobody knows yet what it costs in the active year is shown at the first cost that there is. */
const showsCost = (activeId: string | undefined, { productId, yearId }: CostPlace): boolean =>
  yearId === activeId ||
  db.get(
    `SELECT 1 FROM products WHERE id = ? AND cost_price > 0
     UNION ALL SELECT 1 FROM product_costs WHERE product_id = ? AND fiscal_year_id = ?`,
    productId,
    productId,
    activeId,
  ) === undefined
