import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'

/*
 * Lets stock ask manufacturing for the cost of bills of materials. Stock must not import manufacturing, so
 * manufacturing registers its functions here when it is loaded.
 */

/** The functions that manufacturing registers. */
export interface BillCosting {
  /** The cost of one unit of the bill's product. */
  unitCostOf(companyId: string, billId: string): number
  /** Updates the bills of materials that contain a product whose cost has changed. */
  componentCostChanged(ctx: Ctx, productId: string): void
}

let costing: BillCosting | undefined

export function registerBillCosting(billCosting: BillCosting | undefined): void {
  costing = billCosting
}

export const billCosting = (): BillCosting | undefined => costing

/**
 * Notifies manufacturing that a product has a new cost. Errors there are logged and don't undo the change.
 */
export function updateBillsUsing(ctx: Ctx, productId: string): void {
  try {
    db.savepoint(() => costing?.componentCostChanged(ctx, productId))
  } catch (error) {
    console.error('[Manufacturing] Failed to sync raw material BOMs:', (error as Error).message)
  }
}
