import { textOf } from '../../core/text.ts'
import { db } from '../db/connections.ts'
import { findOwned, requireOwned } from '../db/owned.ts'
import type { Account } from '../ledger/chart/accounts.ts'
import { ensureInventoryPostingAccount } from '../ledger/chart/guaranteed.ts'
import { ensureWarehouseSubaccount } from '../ledger/chart/linked.ts'
import { lastMoveOf } from '../stock/days.ts'
import { addRemedyToShortage, shortage } from '../stock/leftBehind.ts'
import { allowsNegativeStock } from '../stock/negativeStock.ts'
import { MISSING_PRODUCT, requireProductWithFreshCost } from '../stock/products/products.ts'
import { availableStock, IS_COUNT } from '../stock/reading.ts'
import type { Warehouse } from '../stock/warehouses/warehouses.ts'

/** The warehouse named in a request, if any. Refuses unknown ids. */
export function namedWarehouse(companyId: string, id: unknown): Warehouse | undefined {
  return textOf(id)
    ? requireOwned<Warehouse>('warehouses', companyId, id, 'المستودع المحدد غير موجود.')
    : undefined
}

/** The warehouse of a document: the named one, else the default one, else the oldest active one. */
export function resolveWarehouse(companyId: string, wanted?: unknown): Warehouse | undefined {
  return (
    namedWarehouse(companyId, wanted) ??
    db.get<Warehouse>(
      `SELECT * FROM warehouses WHERE company_id = ? AND is_active = 1
       ORDER BY is_default IS 1 DESC, created_at, rowid LIMIT 1`,
      companyId,
    )
  )
}

/**
 * Refuses to undo a document if its goods have already left, in the year in which it was undone. Each line was checked on
 * its own before; this checks the result of all of them. A stock that was already negative (`stockBefore`) is no reason
 * to refuse.
 */
export function assertNothingMissing(
  companyId: string,
  documentId: string,
  {
    productId,
    warehouseId,
    stockBefore = 0,
  }: { productId: string; warehouseId?: string | null; stockBefore?: number },
): void {
  const undone = findOwned<{ fiscal_year_id: string | null }>(
    'stock_moves',
    companyId,
    lastMoveOf(companyId, documentId, { productId }),
  )
  const goods = { productId, warehouseId, fiscalYearId: undone?.fiscal_year_id }
  const available = availableStock(companyId, goods)
  if (available >= Math.min(0, stockBefore) || allowsNegativeStock(companyId, 'stockMove')) return
  const { name } = requireProductWithFreshCost(companyId, productId, MISSING_PRODUCT)
  throw shortage(
    companyId,
    goods,
    `الرصيد المتاح من الصنف (${name}) غير كافٍ لإتمام العملية (ينقص: ${-available}).`,
  )
}

/**
 * Runs `work`, which undoes a document. If that is refused because the goods have left, the refusal also explains how
 * to correct the document instead.
 */
export const addCorrectionHint = <T>(work: () => T): T =>
  addRemedyToShortage(
    'إن كان المستند خاطئاً فقط، فاستخدم «تصحيح» بدلاً من الإلغاء: يحل الصحيح محله، ويُحسب الرصيد بعدهما معاً.',
    work,
  )

/** Whether a count written after a document includes its goods, on a day from the document's own up to `day`. */
export const isCountedUntil = (companyId: string, documentId: string, day: string): boolean =>
  db.get(
    `SELECT 1 FROM stock_moves moved JOIN stock_moves counted ON counted.company_id = moved.company_id
       AND counted.product_id = moved.product_id AND counted.fiscal_year_id IS moved.fiscal_year_id
       AND counted.warehouse_id IS moved.warehouse_id AND counted.rowid > moved.rowid AND ${IS_COUNT('counted')}
     WHERE moved.company_id = ? AND moved.reference_id = ? AND counted.move_date BETWEEN moved.move_date AND ?`,
    companyId,
    documentId,
    day,
  ) !== undefined

/** The inventory account of a warehouse, or the general one if no warehouse is given. */
export function inventoryAccount(companyId: string, warehouseId: string | null | undefined): Account {
  const own = warehouseId ? ensureWarehouseSubaccount(companyId, warehouseId) : undefined
  return own ?? ensureInventoryPostingAccount(companyId)
}
