import { averageCost } from '../../core/costing.ts'
import { round } from '../../core/numbers.ts'
import { findOwned } from '../db/owned.ts'
import { updateRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { getActiveFiscalYearRecord } from '../ledger/fiscal/context.ts'
import { billCosting, type CostAuthor, passCostOn } from './products/billCosting.ts'
import { NOTHING } from './products/places.ts'
import type { Product } from './products/products.ts'
import { availableStock, stockOfYear } from './reading.ts'
import { valueAt } from './worth.ts'

/*
 * The only way to another cost of a product; its creation sets the first one. An average goes by what the fiscal year of
 * the document holds, as every screen does: goods that were brought over from the year before stand in both years. All
 * of it belongs into the transaction of what changes the cost.
 */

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
  /** Documents of warehouses keep the average as exact as it is. */
  keepsFractions?: boolean
}

export interface GoodsOut extends DocumentGoods {
  /** What all of them together came in at. */
  value: number
}

/** Averages what the goods cost that come in with what there is. */
export function bringInAtCost(ctx: Ctx, goods: GoodsIn): void {
  const { productId, quantity, unitCost, cause, keepsFractions } = goods
  const product = productOf(ctx, productId)
  const average = averageCost(heldBeside(ctx, goods), product.cost_price, quantity, unitCost)
  takeAverage(ctx, product, keepsFractions ? average : round(average, 4), cause)
}

/** Takes goods that go back out of the average again, as far as others are left to carry the difference. */
export function takeOutOfCost(ctx: Ctx, goods: GoodsOut): void {
  const { productId, quantity, value, cause } = goods
  const product = productOf(ctx, productId)
  const held = heldBeside(ctx, goods)
  const left = round(held - quantity, 4)
  if (left <= 0) return
  const worth = Math.max(0, held * product.cost_price - value)
  takeAverage(ctx, product, round(worth / left, 4), cause)
}

/** Gives a product the cost that a user says. */
export function setProductCost(ctx: Ctx, productId: string, unitCost: number): void {
  const product = productOf(ctx, productId)
  if (product.cost_price === unitCost) return
  updateRow('products', productId, { cost_price: unitCost })
  revalue(ctx, product, unitCost)
  if (isOther(unitCost, product)) passCostOn(ctx, productId)
}

/** Gives a product the cost that its bill of materials says, and its pack too. What is made of it keeps its own. */
export function setMadeCost(author: CostAuthor, product: Product, unitCost: number): Partial<Product> {
  const { id, pieces_per_pack } = product
  const pack = pieces_per_pack > 1 ? { pack_cost_price: round(unitCost * pieces_per_pack) } : {}
  const costs = { cost_price: unitCost, ...pack }
  updateRow('products', id, costs)
  revalue(author, product, unitCost)
  return costs
}

const productOf = ({ companyId }: Ctx, id: string): Product =>
  findOwned<Product>('products', companyId, id) as Product

const heldBeside = ({ companyId }: Ctx, { productId, date }: DocumentGoods): number =>
  availableStock(companyId, { productId, date })

const isOther = (unitCost: number, { cost_price }: Product): boolean =>
  Math.abs(unitCost - cost_price) > NOTHING

/** The goods bring their value into the ledger themselves. */
function takeAverage(ctx: Ctx, product: Product, unitCost: number, cause: string): void {
  updateRow('products', product.id, { cost_price: unitCost })
  if (isOther(unitCost, product)) passCostOn(ctx, product.id, cause)
}

/** Brings into the ledger what the goods in stock are worth more at a cost that none of them has brought. */
function revalue(author: CostAuthor, product: Product, unitCost: number): void {
  const { companyId } = author
  const year = getActiveFiscalYearRecord(companyId)
  const changes = stockOfYear(companyId, year, { productId: product.id }).map(
    ({ warehouse_id: warehouseId, quantity }) => ({
      warehouseId,
      // What the shelf says now less what it said before: no fractions gather in the account.
      worth: round(valueAt(quantity, unitCost) - valueAt(quantity, product.cost_price)),
    }),
  )
  billCosting()?.goodsRevalued({ author, product, year, changes })
}
