import { companyToday } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { and, inList } from '../../db/sql.ts'
import { setMadeCost } from '../cost.ts'
import { billCosting } from './billCosting.ts'
import { isNothing } from './places.ts'
import type { Product } from './products.ts'

/**
 * Gives products that are made here the cost of their bill of materials, as long as their shelf is empty: looking at a
 * product changes nothing that the ledger knows of. A bill that cannot be costed keeps nobody from seeing the products.
 */
export function refreshMadeCosts(companyId: string, products: readonly Product[]): void {
  const costing = billCosting()
  const due = products.filter(({ stock_quantity }) => isNothing(stock_quantity))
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

function takeCost(product: Product, unitCost: number): void {
  if (!(unitCost > 0) || isNothing(unitCost - product.cost_price)) return
  const { company_id: companyId } = product
  const author = { companyId, clientLocalDate: companyToday(companyId) }
  Object.assign(
    product,
    db.savepoint(() => setMadeCost(author, product, unitCost)),
  )
}

/** Whether a product is made by one of the company's own bills. */
export const isMadeHere = (companyId: string, productId: string): boolean =>
  db.get(
    'SELECT 1 FROM boms WHERE company_id = ? AND finished_product_id = ? AND is_active = 1',
    companyId,
    productId,
  ) !== undefined
