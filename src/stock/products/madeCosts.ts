import { companyToday } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { setCostFromBill } from '../cost.ts'
import { activeBills } from './activeBills.ts'
import { billCosting } from './billCosting.ts'
import type { Product } from './products.ts'
import { isNegligible } from './productWarehouses.ts'

/**
 * Sets the cost of manufactured products that are out of stock to that of their bill of materials. Products in stock
 * keep their cost, because merely reading them must not change the ledger. Errors in a bill are only logged, so that
 * the products can still be shown.
 */
export function refreshMadeCosts(companyId: string, products: readonly Product[]): void {
  const costing = billCosting()
  const due = products.filter(({ stock_quantity }) => isNegligible(stock_quantity))
  if (!costing || due.length === 0) return
  try {
    const bills = activeBills(companyId, due)
    for (const product of due) {
      const billId = bills.get(product.id)
      if (billId) takeCost(product, costing.unitCostOf(companyId, billId))
    }
  } catch (error) {
    console.warn('[Stock] BOM cost check in getProducts warning:', (error as Error).message)
  }
}

function takeCost(product: Product, unitCost: number): void {
  if (!(unitCost > 0) || isNegligible(unitCost - product.cost_price)) return
  const { company_id: companyId } = product
  const author = { companyId, clientLocalDate: companyToday(companyId) }
  Object.assign(
    product,
    db.savepoint(() => setCostFromBill(author, product, unitCost)),
  )
}
