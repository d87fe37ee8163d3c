import { averageCost } from '../../core/costing.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { findOwned } from '../db/owned.ts'
import { updateRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { getActiveFiscalYearRecord, resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { passCostOn } from './products/billCosting.ts'
import { NOTHING } from './products/places.ts'
import type { Product } from './products/products.ts'
import { availableStock } from './reading.ts'
import { type CostAuthor, causeOf, watchGoods } from './settlement.ts'

/*
 * The only way to another cost of a product; its creation sets the first one. A product has one cost, that of the year
 * that the company works in: goods of other years leave it alone. All of it belongs into the transaction of what changes
 * the cost, at whose end `settlement.ts` brings the ledger to what the goods are worth then.
 */

/** A cost is as exact as it has to be for a thousand cheap pieces in a pack. */
export const COST_DECIMALS = 8

/** Goods of a document that have not moved yet, in the base unit of their product. */
interface DocumentGoods {
  productId: string
  quantity: number
  /** The day of the document. */
  date: string
  /** What the log names if the new cost cannot be passed on. */
  cause: string
}

export interface GoodsIn extends DocumentGoods {
  unitCost: number
}

export interface GoodsOut extends DocumentGoods {
  /** What all of them together came in at. */
  value: number
  /** The document that had brought them. */
  broughtBy: string
}

/** Averages what the goods cost that come in with what there is. */
export function bringInAtCost(ctx: Ctx, goods: GoodsIn): void {
  const { productId, quantity, unitCost, cause } = goods
  const product = productOf(ctx, productId)
  if (!decidesCost(ctx, product, goods)) return
  const average = averageCost(heldBeside(ctx, goods), product.cost_price, quantity, unitCost)
  takeAverage(ctx, product, round(average, COST_DECIMALS), cause)
}

/**
 * Takes goods that go back out of the average again. What the others cannot carry has been sold at a wrong cost: they go
 * on at that of the goods that had come before.
 */
export function takeOutOfCost(ctx: Ctx, goods: GoodsOut): void {
  const { productId, quantity, value, cause } = goods
  const product = productOf(ctx, productId)
  if (!decidesCost(ctx, product, goods)) return
  const held = heldBeside(ctx, goods)
  if (round(held - quantity, 4) <= 0) return
  const average = costWithout(held, product.cost_price, { quantity, value })
  takeAverage(ctx, product, average || costBefore(ctx, goods, product), cause)
}

/** Gives a product the cost that a user says. */
export function setProductCost(ctx: Ctx, productId: string, unitCost: number): void {
  const product = productOf(ctx, productId)
  if (product.cost_price === unitCost) return
  changeCost(ctx, productId, { cost_price: unitCost })
  if (isOther(unitCost, product)) passCostOn(ctx, productId)
}

/** Gives a product the cost that its bill of materials says, and its pack too. What is made of it keeps its own. */
export function setMadeCost(author: CostAuthor, product: Product, unitCost: number): Partial<Product> {
  const { id, pieces_per_pack } = product
  const pack =
    pieces_per_pack > 1
      ? { pack_cost_price: round(unitCost * pieces_per_pack, bookDecimals(author.companyId)) }
      : {}
  const costs = { cost_price: unitCost, ...pack }
  changeCost(author, id, costs)
  return costs
}

/** Gives a product the cost that it has in the year that its company turns to, or that its old year is left with. */
export const setCostOfYear = (productId: string, cost_price: number): void =>
  updateRow('products', productId, { cost_price })

/** Gives all products the costs that they had when their company left a year. */
export const findCostsAgain = (yearId: string) =>
  db.run(
    `UPDATE products SET cost_price = left.cost_price FROM left_goods AS left
     WHERE left.fiscal_year_id = ? AND left.product_id = products.id AND left.cost_price > 0
       AND left.cost_price <> products.cost_price`,
    yearId,
  )

/** What a piece costs after some have gone that were worth so much; nothing where the others cannot carry it. */
export function costWithout(held: number, cost: number, gone: { quantity: number; value: number }): number {
  const left = round(held - gone.quantity, 4)
  return left > 0 ? Math.max(0, round((held * cost - gone.value) / left, COST_DECIMALS)) : 0
}

const productOf = ({ companyId }: Ctx, id: string): Product =>
  findOwned<Product>('products', companyId, id) as Product

/** Goods of another year say what a product costs only as long as nobody else has. */
const decidesCost = ({ companyId }: Ctx, { cost_price }: Product, { date }: DocumentGoods): boolean =>
  !(cost_price > 0) ||
  resolveFiscalYearIdForDate(companyId, date) === getActiveFiscalYearRecord(companyId)?.id

const heldBeside = ({ companyId }: Ctx, { productId, date }: DocumentGoods): number =>
  availableStock(companyId, { productId, date })

/** What the goods cost that came last by another document and have not gone back, or else what the product costs now. */
function costBefore({ companyId }: Ctx, { productId, broughtBy }: GoodsOut, product: Product): number {
  const latest = db.get<{ unit_cost: number }>(
    `SELECT unit_cost FROM stock_moves sm
     WHERE product_id = ? AND company_id = ? AND type = 'IN' AND unit_cost > 0 AND reference_id IS NOT ?
       AND NOT EXISTS (SELECT 1 FROM stock_moves back
         WHERE back.product_id = sm.product_id AND back.reference_id = sm.reference_id AND back.type = 'OUT')
     ORDER BY move_date DESC, rowid DESC LIMIT 1`,
    productId,
    companyId,
    broughtBy,
  )
  return latest?.unit_cost ?? product.cost_price
}

const isOther = (unitCost: number, { cost_price }: Product): boolean =>
  Math.abs(unitCost - cost_price) > NOTHING

function takeAverage(ctx: Ctx, product: Product, unitCost: number, cause: string): void {
  changeCost(ctx, product.id, { cost_price: unitCost })
  if (isOther(unitCost, product)) passCostOn(ctx, product.id, cause)
}

function changeCost(author: CostAuthor, productId: string, costs: Partial<Product>): void {
  watchGoods(causeOf(author), productId)
  updateRow('products', productId, costs)
}
