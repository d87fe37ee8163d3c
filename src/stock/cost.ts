import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { findOwned } from '../db/owned.ts'
import { updateRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import {
  type FiscalYear,
  getActiveFiscalYearRecord,
  onYearChange,
  resolveFiscalYearIdForDate,
} from '../ledger/fiscal/context.ts'
import { costAfterNewMoves, movedSince, replayMoves } from './costByMoves.ts'
import { dayInYear } from './costChange.ts'
import type { MispricedIssue } from './issuePrices.ts'
import { updateBillsUsing } from './products/billCosting.ts'
import type { Product } from './products/products.ts'
import { isNegligible } from './products/productWarehouses.ts'
import { stockInYear, stockOfYear } from './reading.ts'
import { type CostContext, causeOf, rememberStockBefore } from './transactionChanges.ts'

/*
 * The only module that changes the cost of a product after its creation. The cost is a weighted average, kept for each
 * fiscal year in `product_costs`; `products.cost_price` repeats that of the active year.
 *
 * Documents don't compute costs: they write stock moves. At the end of the transaction, `updateCostsOfMovedGoods`
 * derives the new cost from these moves (`costByMoves.ts`). Then `settlement.ts` books by how much the value of the stock
 * has changed. Call the functions of this module inside the transaction that causes the change.
 */

/**
 * When a company switches its active fiscal year, show the products at the costs of the new year. The costs of the old
 * year stay as they are.
 */
onYearChange(({ from, to }) => {
  for (const year of [from, to]) if (year) copyCostsToYear(year)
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

export interface ProductDay {
  productId: string
  /** Any day of the fiscal year whose stock is meant. */
  date: string
}

/**
 * Sets the cost of a product to what follows from all its moves of the year. Documents that were reversed count as
 * never written.
 *
 * If production has taken goods at a cost that turns out to be wrong, its orders are repriced. That can change the cost
 * of what they have made, which is then recomputed in the same way.
 */
export function recomputeCost(ctx: Ctx, goods: ProductDay): void {
  const { companyId } = ctx
  const due = [goods]
  const recomputations = new Map<string, number>()
  for (const { productId, date } of due) {
    const visit = (recomputations.get(productId) ?? 0) + 1
    recomputations.set(productId, visit)
    const yearId = resolveFiscalYearIdForDate(companyId, date)
    const { cost, mispriced, savedWithoutSale } = replayMoves(companyId, yearId, productId)
    const before = stockInYear(companyId, yearId, productId).cost
    applyCost(ctx, { productId, yearId }, { before, now: cost ?? before })
    setSavedWithoutSale(ctx, { productId, yearId }, savedWithoutSale)
    if (mispriced.length > 0 && visit < MAX_RECOMPUTATIONS) due.push(...priceIssues(ctx, mispriced))
  }
}

/** Stops the loop if products are made of each other in a circle, whose costs would never settle. */
const MAX_RECOMPUTATIONS = 50

type PriceIssues = (ctx: Ctx, issues: readonly MispricedIssue[]) => Iterable<ProductDay>

let priceIssues: PriceIssues = () => []

/**
 * Manufacturing depends on stock, not the other way round, so it registers here how its orders are repriced. The
 * callback returns the products whose cost may change because of that.
 */
export function registerOrderRepricing(pricing: PriceIssues): void {
  priceIssues = pricing
}

/** Recomputes the cost of every product that was moved after the row `lastMove` of `stock_moves`. */
export function updateCostsOfMovedGoods(ctx: Ctx, lastMove: number): void {
  const { companyId } = ctx
  const toReplay = movedSince(companyId, lastMove).filter((goods) => {
    const { productId, yearId, day } = goods
    const stockBefore = rememberStockBefore({ ...causeOf(ctx, day), yearId }, productId)
    const now = costAfterNewMoves(companyId, goods, stockBefore)
    if (now !== undefined) applyCost(ctx, { productId, yearId }, { before: stockBefore.cost, now })
    return now === undefined
  })
  // These go last: repricing production can change the cost of the products above, if they are made of these.
  for (const { productId, day: date } of toReplay) recomputeCost(ctx, { productId, date })
}

/**
 * Applies a recomputed cost. Bills of materials use the costs of the active year, so they are updated only if that cost
 * changes.
 */
function applyCost(ctx: Ctx, product: ProductYear, { before, now }: { before: number; now: number }): void {
  if (now !== before && changeCost(ctx, product, now) && isDifferentCost(now, before))
    updateBillsUsing(ctx, product.productId)
}

/** Sets the cost that a user has entered, in the active fiscal year. */
export function setProductCost(ctx: Ctx, productId: string, unitCost: number): void {
  const { cost_price } = findOwned<Product>('products', ctx.companyId, productId) as Product
  if (cost_price === unitCost) return
  const yearId = activeYearId(ctx)
  changeCost(ctx, { productId, yearId }, unitCost)
  // Later corrections of moves written before now no longer change the cost: the user's figure replaces it. A new row
  // takes the place of an equal one, because the order of the rows is that in which the costs were entered.
  if (yearId)
    db.run(
      `INSERT OR REPLACE INTO entered_costs (company_id, fiscal_year_id, product_id, day, last_move, unit_cost)
       VALUES (?, ?, ?, ?, (SELECT IFNULL(MAX(rowid), 0) FROM stock_moves WHERE product_id = ?), ?)`,
      ctx.companyId,
      yearId,
      productId,
      dayInYear(ctx.companyId, yearId, ctx.clientLocalDate),
      productId,
      unitCost,
    )
  if (isDifferentCost(unitCost, cost_price)) updateBillsUsing(ctx, productId)
}

/**
 * Sets the cost of a manufactured product to that of its bill of materials, if none is in stock. Goods in stock keep
 * their cost. Returns the changed fields, or undefined if nothing was changed.
 */
export function setCostFromBill(
  author: CostContext,
  product: Product,
  unitCost: number,
): Partial<Product> | undefined {
  const { id: productId } = product
  if (isInStock(product)) return undefined
  changeCost(author, { productId, yearId: activeYearId(author) }, unitCost)
  return costsOf(product, unitCost)
}

/** The cost fields of a product: per piece and per pack. */
const costsOf = ({ company_id, pieces_per_pack }: Product, cost_price: number): Partial<Product> => ({
  cost_price,
  ...(pieces_per_pack > 1 && {
    pack_cost_price: round(cost_price * pieces_per_pack, bookDecimals(company_id)),
  }),
})

/**
 * Whether any fiscal year has a balance of a product, since the next year opens with these goods at their cost.
 * Balances of several years or warehouses can add up to zero, so the total alone does not tell.
 */
export const isInStock = ({ company_id, id, stock_quantity }: Product): boolean =>
  !isNegligible(stock_quantity) ||
  stockOfYear(company_id, getActiveFiscalYearRecord(company_id), { productId: id }).some(
    ({ quantity }) => !isNegligible(quantity),
  )

/** Copies the current costs to a year that has none yet, so that later changes in another year don't affect it. */
const copyCostsToYear = ({ id, company_id }: FiscalYear) =>
  db.run(
    `INSERT INTO product_costs (company_id, fiscal_year_id, product_id, cost_price)
     SELECT company_id, ?, id, cost_price FROM products WHERE company_id = ? AND cost_price > 0 ON CONFLICT DO NOTHING`,
    id,
    company_id,
  )

/** The same for a single product, when its first move is written into a year. */
export const copyCostToYear = (yearId: string, productId: string) =>
  db.run(
    `INSERT INTO product_costs (company_id, fiscal_year_id, product_id, cost_price)
     SELECT company_id, ?, id, COALESCE(cost_price, 0) FROM products WHERE id = ? ON CONFLICT DO NOTHING`,
    yearId,
    productId,
  )

/** Recomputes a product's cost after moves have been assigned to another fiscal year, without repricing production. */
export function recomputeCostInYear(author: CostContext, product: ProductYear): void {
  const { companyId } = author
  const { productId, yearId } = product
  const before = stockInYear(companyId, yearId, productId)
  const { cost, savedWithoutSale } = replayMoves(companyId, yearId, productId)
  changeCost(author, product, cost ?? before.cost)
  setSavedWithoutSale(author, product, savedWithoutSale)
}

const activeYearId = ({ companyId }: CostContext) => getActiveFiscalYearRecord(companyId)?.id

const isDifferentCost = (unitCost: number, before: number): boolean => !isNegligible(unitCost - before)

interface ProductYear {
  productId: string
  yearId: string | undefined
}

/**
 * A back-dated move changes the difference that a later count has found. That difference is valued at the cost of the
 * count. The gap to its value at the current cost is added to `saved_on_unsold`.
 */
export const addSavedWithoutSale = (yearId: string | undefined, productId: string, amount: number): unknown =>
  db.run(
    `UPDATE product_costs SET saved_on_unsold = IFNULL(saved_on_unsold, 0) + ?
     WHERE product_id = ? AND fiscal_year_id = ?`,
    amount,
    productId,
    yearId,
  )

/** Stores by how much the cost of goods that left without a sale is lower than their moves say. */
function setSavedWithoutSale(author: CostContext, { productId, yearId }: ProductYear, amount: number): void {
  rememberStockBefore({ ...causeOf(author), yearId }, productId)
  db.run(
    'UPDATE product_costs SET saved_on_unsold = ? WHERE product_id = ? AND fiscal_year_id = ?',
    amount,
    productId,
    yearId,
  )
}

/** Returns whether `products.cost_price`, the cost shown to users, has changed along with it. */
function changeCost(author: CostContext, { productId, yearId }: ProductYear, cost_price: number): boolean {
  rememberStockBefore({ ...causeOf(author), yearId }, productId)
  if (yearId)
    db.run(
      `INSERT INTO product_costs (company_id, fiscal_year_id, product_id, cost_price) VALUES (?, ?, ?, ?)
       ON CONFLICT (product_id, fiscal_year_id) DO UPDATE SET cost_price = excluded.cost_price`,
      author.companyId,
      yearId,
      productId,
      cost_price,
    )
  const isShown = isShownCost(activeYearId(author), { productId, yearId })
  const product = isShown && findOwned<Product>('products', author.companyId, productId)
  if (product) updateRow('products', productId, costsOf(product, cost_price))
  return isShown
}

/**
 * Besides the active year's cost, `products.cost_price` shows that of any other year as long as the active year has
 * none.
 */
const isShownCost = (activeId: string | undefined, { productId, yearId }: ProductYear): boolean =>
  yearId === activeId ||
  db.get(
    `SELECT 1 FROM products WHERE id = ? AND cost_price > 0
     UNION ALL SELECT 1 FROM product_costs WHERE product_id = ? AND fiscal_year_id = ?`,
    productId,
    productId,
    activeId,
  ) === undefined
