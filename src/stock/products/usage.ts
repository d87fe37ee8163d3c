/** Finds out where a product is used. Only unused products can be deleted. */
import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { isReferenced } from '../../db/schema.ts'
import { identifier } from '../../db/sql.ts'
import type { ProductAnswer } from './products.ts'

/** Tables whose rows are deleted with the product. Rows of other tables that refer to it prevent its deletion. */
const OWNED_TABLES = [
  'warehouse_stock',
  'product_warehouses',
  'product_costs',
  'entered_costs',
  'product_lots',
  'product_serials',
  'purchasing_replenishment_plans',
]

export const hasMoved = (productId: string): boolean => rowsOf(productId, 'stock_moves') > 0

/** What prevents the deletion of a product, as texts for the user. */
export function deletionObstacles({ id, stock_quantity }: ProductAnswer): string[] {
  const bills = rowsOf(id, 'boms', 'finished_product_id') + rowsOf(id, 'bom_items', 'raw_material_id')
  const facts: [amount: number, text: string][] = [
    [rowsOf(id, 'stock_moves'), 'حركات مخزنية سابقة ({n} حركة)'],
    [round(stock_quantity, 4), 'رصيد مخزني قائم ({n})'],
    [rowsOf(id, 'sales_invoice_lines'), 'فواتير مبيعات مسجلة ({n} بند)'],
    [rowsOf(id, 'purchase_invoice_lines'), 'فواتير مشتريات مسجلة ({n} بند)'],
    [bills, 'لوائح تصنيع وتركيب BOM ({n} سجل)'],
    [rowsOf(id, 'production_orders'), 'أوامر إنتاج وتصنيع ({n} أمر)'],
  ]
  const reasons = facts.filter(([amount]) => amount).map(([amount, text]) => text.replace('{n}', `${amount}`))
  const isElsewhere = reasons.length === 0 && isReferenced(db, 'products', id, OWNED_TABLES)
  return isElsewhere ? ['مستندات أو سجلات أخرى'] : reasons
}

function rowsOf(productId: string, table: string, column = 'product_id'): number {
  const sql = `SELECT COUNT(*) AS count FROM ${identifier(table)} WHERE ${identifier(column)} = ?`
  return db.get<{ count: number }>(sql, productId)?.count ?? 0
}
