import { averageCost } from '../../core/costing.ts'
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
import { COST_DECIMALS, costByMoves, costSince, costsByMoves } from './costByMoves.ts'
import type { MispricedIssue } from './issuePrices.ts'
import { passCostOn } from './products/billCosting.ts'
import { isMadeHere } from './products/madeCosts.ts'
import { isNothing } from './products/places.ts'
import type { Product } from './products/products.ts'
import { quantityOn, type Shelf, shelfInYear, stockOfYear } from './reading.ts'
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
    ...[bookDecimals(to.company_id), to.id],
  )
})

export interface DocumentGoods {
  productId: string
  /** The day of the document. */
  date: string
  /** Purchases pass a new cost on to what is made of their goods. The log names this if they cannot. */
  cause?: string
}

/** Goods of a document that have not moved yet, in the base unit of their product. */
export interface GoodsIn extends DocumentGoods {
  quantity: number
  unitCost: number
  /** How much of it a count behind that day has known already: the shelf is what it is with them come. */
  counted?: number
}

const COMING = {}

/**
 * The products that a transaction has averaged goods of, which may reach their shelf only later, and whether more had left
 * there than there was.
 */
const coming = (): Map<string, boolean> =>
  db.throughout(
    COMING,
    () => new Map(),
    () => {},
  )

/** Averages what the goods cost that come in with what there is. */
export function bringInAtCost(ctx: Ctx, goods: GoodsIn): void {
  const { productId, quantity, unitCost, counted = 0 } = goods
  const shelf = shelfOn(ctx, goods)
  const held = quantityOn(shelf) - counted
  coming().set(productId, coming().get(productId) || held < 0)
  const average = averageCost(held, shelf.cost, quantity, unitCost)
  takeAverage(ctx, goods, shelf, round(average, COST_DECIMALS))
}

/**
 * Gives a product the cost that it has without what was taken back, once that has moved: what is left costs what it would if
 * nobody had ever written it, and what has been sold since takes its share of the difference. What production has taken
 * carries its own along, to the goods that are made of it and on to whatever is made of those.
 */
export function reckonCost(ctx: Ctx, goods: DocumentGoods): void {
  const due = [goods]
  const visits = new Map<string, number>()
  for (const one of due) {
    const visit = (visits.get(one.productId) ?? 0) + 1
    visits.set(one.productId, visit)
    const shelf = shelfOn(ctx, one)
    const { cost, mispriced } = costsByMoves(ctx.companyId, shelf.yearId, one.productId)
    takeAverage(ctx, one, shelf, cost || shelf.cost)
    if (mispriced.length > 0 && visit < MOST_VISITS) due.push(...priceIssues(ctx, mispriced))
  }
}

/** Goods that a workshop makes of themselves, on days that go in a circle, would never come to an end. */
const MOST_VISITS = 50

type PriceIssues = (ctx: Ctx, issues: readonly MispricedIssue[]) => Iterable<DocumentGoods>

let priceIssues: PriceIssues = () => []

/** Production stands above the stock. It lets its orders pay what their materials cost, and says whose cost follows from that. */
export function registerProduction(pricing: PriceIssues): void {
  priceIssues = pricing
}

/** The same for goods that were written when others had moved on later days already, or had left without being there. */
export function reckonLateGoods(
  ctx: Ctx,
  productIds: Iterable<string>,
  date: string,
  isInPlaceOfOthers = false,
): void {
  const yearId = resolveFiscalYearIdForDate(ctx.companyId, date)
  const isLate = (productId: string) =>
    hasMovedAfter(ctx.companyId, productId, yearId, date) &&
    costSince(ctx.companyId, yearId, productId, { day: date }) === undefined
  for (const productId of new Set(productIds))
    if (isInPlaceOfOthers || coming().get(productId) || isLate(productId))
      reckonCost(ctx, { productId, date, cause: 'reckonLateGoods' })
}

const hasMovedAfter = (
  companyId: string,
  productId: string,
  yearId: string | undefined,
  day: string,
): boolean =>
  db.get(
    `SELECT 1 FROM stock_days
     WHERE company_id = ? AND fiscal_year_id IS ? AND product_id = ? AND is_latest AND day > ?`,
    ...[companyId, yearId, productId, day],
  ) !== undefined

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
    ...[productId, yearId],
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
  if (coming().has(productId) || isOnShelf(product)) return undefined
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

/** What was made here costs what it has cost as soon as some of it lies on its empty shelf again, whatever its bill says. */
export function refillAtCost(author: CostAuthor, place: CostPlace, unitCost: number): void {
  const { companyId } = author
  const { productId, yearId } = place
  if (!(unitCost > 0) || !isMadeHere(companyId, productId)) return
  const shelf = shelfInYear(companyId, yearId, productId)
  if (isNothing(quantityOn(shelf)) && isOther(unitCost, shelf.cost))
    changeCost(author, place, costByMoves(companyId, yearId, productId) || unitCost)
}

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
  const { cost } = shelfInYear(companyId, yearId, productId)
  changeCost(author, place, costByMoves(companyId, yearId, productId) || cost)
}

const activeYearId = ({ companyId }: CostAuthor) => getActiveFiscalYearRecord(companyId)?.id

interface YearShelf extends Shelf {
  yearId: string | undefined
}

/** What the year of the goods has of their product. */
function shelfOn({ companyId }: Ctx, { productId, date }: DocumentGoods): YearShelf {
  const yearId = resolveFiscalYearIdForDate(companyId, date)
  return { yearId, ...shelfInYear(companyId, yearId, productId) }
}

const isOther = (unitCost: number, before: number): boolean => !isNothing(unitCost - before)

function takeAverage(
  ctx: Ctx,
  { productId, cause }: DocumentGoods,
  { yearId, cost }: YearShelf,
  average: number,
) {
  const isShown = changeCost(ctx, { productId, yearId }, average)
  // Bills go by what their materials cost in the active year.
  if (cause && isShown && isOther(average, cost)) passCostOn(ctx, productId, cause)
}

interface CostPlace {
  productId: string
  yearId: string | undefined
}

/** Tells whether the product is shown at that cost from now on. */
function changeCost(author: CostAuthor, { productId, yearId }: CostPlace, cost_price: number): boolean {
  watchGoods({ ...causeOf(author), yearId }, productId)
  if (yearId)
    db.run(
      `INSERT INTO product_costs (company_id, fiscal_year_id, product_id, cost_price) VALUES (?, ?, ?, ?)
       ON CONFLICT (product_id, fiscal_year_id) DO UPDATE SET cost_price = excluded.cost_price`,
      ...[author.companyId, yearId, productId, cost_price],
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
    ...[productId, productId, activeId],
  ) === undefined
