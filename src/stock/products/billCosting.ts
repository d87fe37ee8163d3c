import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import type { FiscalYear } from '../../ledger/fiscal/context.ts'
import type { Product } from './products.ts'

/** What manufacturing knows of costs. It stands above the stock and registers itself here when it is loaded. */
export interface BillCosting {
  /** What a bill of materials says that one unit of its product costs. */
  unitCostOf(companyId: string, billId: string): number
  /** Brings along what is made of a product that costs something else now. */
  componentCostChanged(ctx: Ctx, productId: string): void
  /** Books what goods in stock are worth more, though none have come or gone. */
  goodsRevalued(revaluation: Revaluation): void
}

/** Who changes a cost, and when. Nobody does where a product is only looked at. */
export type CostAuthor = Pick<Ctx, 'companyId' | 'clientLocalDate'> & { user?: { id: string } }

export interface Revaluation {
  author: CostAuthor
  product: Product
  /** The year whose goods are meant, if the company has any. */
  year: FiscalYear | undefined
  changes: readonly { warehouseId: string | null; worth: number }[]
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
