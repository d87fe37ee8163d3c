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
import { costSince, costsByMoves, type KnownGoods } from './costByMoves.ts'
import type { MispricedIssue } from './issuePrices.ts'
import { passCostOn } from './products/billCosting.ts'
import { isMadeHere } from './products/madeCosts.ts'
import { isNothing } from './products/places.ts'
import type { Product } from './products/products.ts'
import { quantityOn, type Shelf, shelfInYear, stockOfYear } from './reading.ts'
import { type CostAuthor, causeOf, watchGoods } from './settlement.ts'
import type { NewStockMove } from './writer.ts'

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

export interface GoodsPlace {
  productId: string
  /** A day of the year that is meant. */
  date: string
}

/**
 * Gives a product the cost that it has by its moves: what was taken back counts as never written, and what has been sold since
 * takes its share of the difference. What production has taken carries its own along, to the goods that are made of it and on
 * to whatever is made of those. Where others have only been added to what is `known`, nobody goes through the whole year.
 */
export function reckonCost(ctx: Ctx, goods: GoodsPlace, known?: KnownGoods): void {
  const due = [goods]
  const visits = new Map<string, number>()
  for (const one of due) {
    const { productId, date } = one
    const visit = (visits.get(productId) ?? 0) + 1
    visits.set(productId, visit)
    const yearId = resolveFiscalYearIdForDate(ctx.companyId, date)
    const before = shelfInYear(ctx.companyId, yearId, productId).cost
    const goOnFrom = one === goods ? known : undefined
    const { cost, mispriced, savedOnUnsold } = costsByMoves(ctx.companyId, yearId, productId, {
      known: goOnFrom,
    })
    const now = cost || before
    // Bills go by what their materials cost in the active year.
    if (changeCost(ctx, { productId, yearId }, now, savedOnUnsold) && isOther(now, before))
      passCostOn(ctx, productId, 'postPurchaseInvoice')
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

const MOVED = {}

/** What a transaction has moved of a product in a year. The earliest of it counts, since all else follows from there. */
interface MovedGoods extends Pick<NewStockMove, 'productId' | 'date' | 'inPlaceOf'> {
  ctx: Ctx
  yearId: string | undefined
  /** What there was of the product. */
  before: Shelf
  comesIn: boolean
  /** Whether some of it takes back others. */
  isUndoing: boolean
}

const moved = () =>
  db.throughout(
    MOVED,
    () => new Map<string, MovedGoods>(),
    () => {},
  )

/** How documents call the moves that take back what others have moved. */
const UNDOES = /_(CANCEL|REVERSAL)$|^PURCHASE_RETURN$/

/** Said by the writer of every move that may change what goods cost. */
export function noteMoved(ctx: Ctx, move: NewStockMove & Pick<MovedGoods, 'yearId' | 'before'>): void {
  const { productId, yearId, date, inPlaceOf, before } = move
  const key = `${productId} ${yearId}`
  const known = moved().get(key)
  moved().set(key, {
    ...(known && known.date <= date ? known : { ctx, productId, yearId, date, inPlaceOf, before }),
    comesIn: known?.comesIn || move.type === 'IN',
    isUndoing: known?.isUndoing || Boolean(move.undoes) || UNDOES.test(move.referenceType),
  })
}

/** At the end of a transaction, gives its goods the cost that follows from their moves: those behind the row `since` are its own. */
export function reckonMovedGoods(since: number): void {
  for (const goods of moved().values()) {
    const { ctx, before, comesIn } = goods
    if (changesPast(goods)) reckonCost(ctx, goods)
    // What leaves costs what there is, and changes nothing of that.
    else if (comesIn) reckonCost(ctx, goods, { cost: before.cost, held: quantityOn(before), since })
  }
}

/** Whether more follows from some goods than that they are added to what there was, or taken from it. */
function changesPast({ ctx, productId, yearId, date: day, inPlaceOf, ...goods }: MovedGoods): boolean {
  const { companyId } = ctx
  const held = quantityOn(goods.before)
  // More had left than there was, or a bill has said meanwhile what a piece costs.
  const isRefill = held < 0 || (isNothing(held) && isMadeHere(companyId, productId))
  if (goods.isUndoing || (goods.comesIn && isRefill)) return true
  const isLate = inPlaceOf || hasMovedAfter(companyId, productId, yearId, day)
  const place = { day, moveId: inPlaceOf ?? undefined }
  return Boolean(isLate) && costSince(companyId, yearId, productId, place) === undefined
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
  changeCost(author, place, cost || before.cost, savedOnUnsold)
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
    ...[amount, productId, yearId],
  )

/** Tells whether the product is shown at that cost from now on. */
function changeCost(
  author: CostAuthor,
  { productId, yearId }: CostPlace,
  cost_price: number,
  savedOnUnsold?: number,
): boolean {
  watchGoods({ ...causeOf(author), yearId }, productId)
  if (yearId)
    db.run(
      `INSERT INTO product_costs (company_id, fiscal_year_id, product_id, cost_price, saved_on_unsold) VALUES (?, ?, ?, ?, ?)
       ON CONFLICT (product_id, fiscal_year_id) DO UPDATE SET cost_price = excluded.cost_price,
         saved_on_unsold = IFNULL(excluded.saved_on_unsold, saved_on_unsold)`,
      ...[author.companyId, yearId, productId, cost_price, savedOnUnsold],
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
