import { randomUUID } from 'node:crypto'
import { round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { insertIfMissing } from '../../db/schema.ts'
import { Refusal } from '../../http/refusal.ts'

/** A warehouse that a product is assigned to or lies in. */
export interface Place {
  product_id: string
  id: string
  code: string
  name: string
  is_default: number
  is_assigned: number
  /** What the warehouse keeps of it over the years. */
  kept: number
}

/** Less than this is what is left over when fractions are added up. */
export const NOTHING = 0.0001

export const isNothing = (amount: number): boolean => Math.abs(amount) <= NOTHING

/** The places of one product, the default warehouse first, or those of all, the assigned ones first. */
export function placesOf(companyId: string, productId?: string): Place[] {
  const [owner, id] = productId ? ['product_id', productId] : ['company_id', companyId]
  return db.all<Place>(
    `SELECT place.product_id, warehouse.id, warehouse.code, warehouse.name, warehouse.is_default,
       MAX(place.is_assigned) AS is_assigned, SUM(place.quantity) AS kept
     FROM (
       SELECT product_id, warehouse_id, 1 AS is_assigned, 0.0 AS quantity FROM product_warehouses WHERE ${owner} = ?
       UNION ALL
       SELECT product_id, warehouse_id, 0, quantity FROM warehouse_stock WHERE ${owner} = ?
     ) place JOIN warehouses warehouse ON warehouse.id = place.warehouse_id
     GROUP BY place.product_id, warehouse.id
     HAVING MAX(place.is_assigned) OR ABS(SUM(place.quantity)) > ${NOTHING}
     ORDER BY ${productId ? '' : 'is_assigned DESC, '}warehouse.is_default DESC, warehouse.name`,
    id,
    id,
  )
}

/** Lets a warehouse keep a product. It then stands in the stock report of that warehouse, also while there is none. */
export function assignTo(warehouseId: string, companyId: string, productId: string): void {
  const place = { company_id: companyId, product_id: productId, warehouse_id: warehouseId }
  insertIfMissing(db, 'product_warehouses', { id: randomUUID(), ...place })
  insertIfMissing(db, 'warehouse_stock', { id: randomUUID(), ...place, quantity: 0 })
}

/** Lets exactly these warehouses keep a product. One that still has some of it cannot be left out. */
export function reassign(companyId: string, productId: string, warehouseIds: readonly unknown[]): void {
  const selected = new Set(warehouseIds.filter(Boolean).map((id) => ownWarehouse(companyId, id)))
  const left = placesOf(companyId, productId).filter(({ id }) => !selected.has(id))
  const filled = left.find(({ kept }) => !isNothing(kept))
  if (filled) {
    throw new Refusal(
      `لا يمكن إلغاء تخصيص المستودع "${filled.name}" لوجود رصيد حالي (${round(filled.kept, 4)}) للمنتج فيه. يرجى نقل أو تسوية الرصيد أولاً.`,
    )
  }
  for (const id of selected) assignTo(id, companyId, productId)
  for (const { id } of left)
    for (const table of ['product_warehouses', 'warehouse_stock'])
      db.run(`DELETE FROM ${table} WHERE product_id = ? AND warehouse_id = ?`, productId, id)
}

function ownWarehouse(companyId: string, id: unknown): string {
  const missing = `المستودع المحدد (${textOf(id)}) غير صالح أو غير تابع لهذه الشركة.`
  return requireOwned<{ id: string }>('warehouses', companyId, id, missing).id
}
