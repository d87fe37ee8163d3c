import { randomUUID } from 'node:crypto'
import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { insertIfMissing } from '../../db/schema.ts'
import { and, inList, type SqlClause } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'

/** A warehouse that a product is assigned to or in stock at. */
export interface ProductWarehouse {
  product_id: string
  id: string
  code: string
  name: string
  is_default: number
  is_assigned: number
  /** Quantity in the viewed fiscal year. */
  quantity: number
}

/** Quantities up to this are rounding errors and count as zero. */
export const NEGLIGIBLE_QUANTITY = 0.0001

export const isNegligible = (amount: number): boolean => Math.abs(amount) <= NEGLIGIBLE_QUANTITY

/** The warehouses of one product, the default one first; or those of several products, the assigned ones first. */
export function productWarehouses(companyId: string, asked: string | readonly string[]): ProductWarehouse[] {
  const isOne = typeof asked === 'string'
  const products = inList('product_id', isOne ? [asked] : asked)
  const held = heldByWarehouse(companyId, products)
  return db.all<ProductWarehouse>(
    `SELECT held.product_id, warehouse.id, warehouse.code, warehouse.name, warehouse.is_default,
       MAX(held.is_assigned) AS is_assigned, ROUND(SUM(held.quantity), 4) AS quantity
     FROM (
       SELECT product_id, warehouse_id, 1 AS is_assigned, 0.0 AS quantity FROM product_warehouses WHERE ${products.sql}
       UNION ALL
       SELECT product_id, warehouse_id, 0, ${held.sql}
     ) held JOIN warehouses warehouse ON warehouse.id = held.warehouse_id
     GROUP BY held.product_id, warehouse.id
     HAVING MAX(held.is_assigned) OR ABS(SUM(held.quantity)) > ${NEGLIGIBLE_QUANTITY}
     ORDER BY ${isOne ? '' : 'is_assigned DESC, '}warehouse.is_default DESC, warehouse.name`,
    ...products.params,
    ...held.params,
  )
}

/** SQL for the quantities by warehouse. Companies without fiscal years use the stored totals. */
function heldByWarehouse(companyId: string, products: SqlClause): SqlClause {
  const year = getEffectiveFiscalYear(companyId)
  const { sql, params } = and(
    { sql: 'company_id = ?', params: [companyId] },
    products,
    year && { sql: 'fiscal_year_id = ? AND is_latest', params: [year.id] },
  )
  return {
    sql: `${year ? 'held_in_year FROM stock_days' : 'quantity FROM warehouse_stock'} WHERE ${sql}`,
    params,
  }
}

/** Assigns a product to a warehouse, so that the warehouse's stock report lists it even at a quantity of zero. */
export function assignWarehouse(warehouseId: string, companyId: string, productId: string): void {
  const assignment = { company_id: companyId, product_id: productId, warehouse_id: warehouseId }
  insertIfMissing(db, 'product_warehouses', { id: randomUUID(), ...assignment })
  insertIfMissing(db, 'warehouse_stock', { id: randomUUID(), ...assignment, quantity: 0 })
}

/** Replaces the assigned warehouses of a product. A warehouse that still has some of it cannot be removed. */
export function replaceWarehouses(
  companyId: string,
  productId: string,
  warehouseIds: readonly unknown[],
): void {
  const selected = new Set(warehouseIds.filter(Boolean).map((id) => ownWarehouse(companyId, id)))
  const left = productWarehouses(companyId, productId).filter(({ id }) => !selected.has(id))
  const filled = left.find(({ quantity }) => !isNegligible(quantity))
  if (filled) {
    throw new Refusal(
      `لا يمكن إلغاء تخصيص المستودع "${filled.name}" لوجود رصيد حالي (${filled.quantity}) للمنتج فيه. يرجى نقل أو تسوية الرصيد أولاً.`,
    )
  }
  for (const id of selected) assignWarehouse(id, companyId, productId)
  for (const { id } of left) {
    const isRemoved = 'product_id = ? AND warehouse_id = ?'
    db.run(`DELETE FROM product_warehouses WHERE ${isRemoved}`, productId, id)
    // The stored total may contain quantities of other fiscal years. Keep the row in that case.
    db.run(
      `DELETE FROM warehouse_stock WHERE ${isRemoved} AND ABS(quantity) <= ${NEGLIGIBLE_QUANTITY}`,
      productId,
      id,
    )
  }
}

function ownWarehouse(companyId: string, id: unknown): string {
  const missing = `المستودع المحدد (${textOf(id)}) غير صالح أو غير تابع لهذه الشركة.`
  return requireOwned<{ id: string }>('warehouses', companyId, id, missing).id
}
