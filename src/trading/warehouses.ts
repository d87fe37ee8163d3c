import { textOf } from '../../core/text.ts'
import { db } from '../db/connections.ts'
import { requireOwned } from '../db/owned.ts'
import type { Account } from '../ledger/chart/accounts.ts'
import { ensureInventoryPostingAccount } from '../ledger/chart/guaranteed.ts'
import { ensureWarehouseSubaccount } from '../ledger/chart/linked.ts'
import type { Warehouse } from '../stock/warehouses/warehouses.ts'

/** The warehouse that a request names; nothing where it names none. One that the company does not have is refused. */
export function namedWarehouse(companyId: string, id: unknown): Warehouse | undefined {
  return textOf(id)
    ? requireOwned<Warehouse>('warehouses', companyId, id, 'المستودع المحدد غير موجود.')
    : undefined
}

/** Where the goods of a document come from or go to: the named warehouse, else the default one, else the oldest. */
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

/** Where the ledger keeps the goods of a warehouse, or those of which nobody says where they are. */
export function inventoryAccount(companyId: string, warehouseId: string | null | undefined): Account {
  const own = warehouseId ? ensureWarehouseSubaccount(companyId, warehouseId) : undefined
  return own ?? ensureInventoryPostingAccount(companyId)
}
