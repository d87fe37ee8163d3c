import { db } from '../../db/connections.ts'
import { and, inList } from '../../db/sql.ts'
import type { Product } from './products.ts'

/** The active bill of materials of each product, the newest if there are several. */
export function activeBills(companyId: string, products: readonly Product[]): Map<string, string> {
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

/** Whether the product has an active bill of materials. */
export const hasActiveBill = (companyId: string, productId: string): boolean =>
  db.get(
    'SELECT 1 FROM boms WHERE company_id = ? AND finished_product_id = ? AND is_active = 1',
    companyId,
    productId,
  ) !== undefined
