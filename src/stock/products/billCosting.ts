import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'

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

export const billCosting = (): BillCosting | undefined => costing

/** Tells manufacturing of a new cost. The change itself stands, whatever comes of that; the log names its `cause`. */
export function passCostOn(ctx: Ctx, productId: string, cause = 'updateProduct'): void {
  try {
    db.savepoint(() => costing?.componentCostChanged(ctx, productId))
  } catch (error) {
    console.error(`[Manufacturing] Failed to sync raw material BOMs on ${cause}:`, (error as Error).message)
  }
}
