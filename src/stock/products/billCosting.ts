import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import { and, inList } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { NOTHING } from './places.ts'
import type { Product } from './products.ts'

/** What manufacturing knows of costs. It stands above the stock and registers itself here when it is loaded. */
export interface BillCosting {
  /** What a bill of materials says that one unit of its product costs. */
  unitCostOf(companyId: string, billId: string): number
  /** Brings along what is made of a product that costs something else now. */
  componentCostChanged(ctx: Ctx, productId: string): void
}

let costing: BillCosting | undefined

export function registerBillCosting(billCosting: BillCosting | undefined): void {
  costing = billCosting
}

/**
 * Gives products that are made here the cost of their bill of materials, as long as they cost nothing or there are
 * none. A bill that cannot be costed keeps nobody from seeing the products.
 */
export function refreshMadeCosts(companyId: string, products: readonly Product[]): void {
  const due = products.filter(
    ({ cost_price, stock_quantity }) => !(cost_price > NOTHING && stock_quantity > NOTHING),
  )
  if (!costing || due.length === 0) return
  try {
    const bills = activeBills(companyId, due)
    for (const product of due) {
      const billId = bills.get(product.id)
      if (billId) takeCost(product, costing.unitCostOf(companyId, billId))
    }
  } catch (error) {
    console.warn('[ErpService] BOM cost check in getProducts warning:', (error as Error).message)
  }
}

/** The bill that each product is made by: of several the newest. */
function activeBills(companyId: string, products: readonly Product[]): Map<string, string> {
  const { sql, params } = and(
    { sql: 'company_id = ? AND is_active = 1', params: [companyId] },
    inList(
      'finished_product_id',
      products.map(({ id }) => id),
    ),
  )
  const bills = db.all<{ id: string; finished_product_id: string }>(
    `SELECT id, finished_product_id FROM boms WHERE ${sql} ORDER BY created_at, rowid`,
    ...params,
  )
  return new Map(bills.map((bill) => [bill.finished_product_id, bill.id]))
}

function takeCost(product: Product, cost_price: number): void {
  if (!(cost_price > 0) || Math.abs(cost_price - product.cost_price) <= NOTHING) return
  const { pieces_per_pack } = product
  const pack = pieces_per_pack > 1 ? { pack_cost_price: round(cost_price * pieces_per_pack) } : {}
  const costs = { cost_price, ...pack }
  updateRow('products', product.id, costs)
  Object.assign(product, costs)
}

/** Tells manufacturing of a new cost. The change itself stands, whatever comes of that; the log names its `cause`. */
export function passCostOn(ctx: Ctx, productId: string, cause = 'updateProduct'): void {
  try {
    db.savepoint(() => costing?.componentCostChanged(ctx, productId))
  } catch (error) {
    console.error(`[BOM Sync] Failed to sync raw material BOMs on ${cause}:`, (error as Error).message)
  }
}
