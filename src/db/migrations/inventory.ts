/** Functions for the migrations that repair warehouses and their accounts below the inventory group 123. */
import type { Connection } from '../connection.ts'
import { isReferenced } from '../schema.ts'
import {
  accountByCode,
  type ChartAccount,
  CURRENT_ASSET,
  ensureAccount,
  ensureKind,
  ensurePlaced,
  GROUP,
  moveBelow,
  type NewAccount,
  POSTING,
  updateAccount,
} from './chart.ts'

export interface Warehouse {
  id: string
  company_id: string
  name: string | null
  account_id: string | null
}

export const MAIN_WAREHOUSE = 'المستودع الرئيسي'
/** The code of the main warehouse's account. */
export const MAIN_ACCOUNT = '123000'

export const INVENTORY: NewAccount = {
  code: '123',
  name_ar: 'المخزون',
  name_en: 'Inventory',
  ...CURRENT_ASSET,
  ...GROUP,
  parent: '12',
}

const CURRENT_ASSETS: NewAccount = {
  code: '12',
  name_ar: 'أصول متداولة',
  name_en: 'Current Assets',
  ...CURRENT_ASSET,
  ...GROUP,
  parent: '1',
  is_system: 1,
}

/** The common goods account, from before every warehouse had its own. */
const GOODS: NewAccount = {
  code: '1200',
  name_ar: 'مخزون البضائع والمواد الخام',
  name_en: 'Merchandise & Materials Inventory',
  ...CURRENT_ASSET,
  ...POSTING,
  parent: '123',
}

/** Ensures the inventory group. If it is missing, it is created below the current assets. */
export function ensureInventoryGroup(connection: Connection, companyId: string): ChartAccount {
  if (!accountByCode(connection, companyId, INVENTORY.code))
    ensureAccount(connection, companyId, CURRENT_ASSETS)
  return ensureKind(connection, companyId, INVENTORY)
}

/** Ensures account 1200 as a posting account of the inventory group. */
export function ensureGoodsAccount(connection: Connection, companyId: string): ChartAccount {
  const goods = ensureAccount(connection, companyId, GOODS)
  moveAccountsUp(connection, goods, accountByCode(connection, companyId, INVENTORY.code))
  return ensurePlaced(connection, companyId, GOODS)
}

/** Turns account 1200, with its history, into the account of the main warehouse. */
export function recodeGoodsAccount(connection: Connection, goods: ChartAccount, group: ChartAccount): void {
  moveAccountsUp(connection, goods, group)
  updateAccount(connection, goods.id, {
    code: MAIN_ACCOUNT,
    name_ar: MAIN_WAREHOUSE,
    name_en: 'Main Warehouse',
    parent_id: group.id,
    is_active: 1,
    ...POSTING,
  })
}

/** Deactivates account 1200, which keeps its history. */
export function closeGoodsAccount(connection: Connection, goods: ChartAccount, group: ChartAccount): void {
  moveAccountsUp(connection, goods, group)
  updateAccount(connection, goods.id, { parent_id: group.id, is_active: 0, is_parent: 0, is_posting: 0 })
}

/**
 * Moves the accounts below 1200 up into the inventory group. Work in progress was once there, and no
 * total would include it.
 */
function moveAccountsUp(connection: Connection, goods: ChartAccount, group: ChartAccount | undefined): void {
  const below = connection.all<ChartAccount>('SELECT * FROM accounts WHERE parent_id = ?', goods.id)
  for (const { id } of below) moveBelow(connection, id, group)
}

/** The company's warehouses, the default one first, then the oldest. */
export function warehousesOf(connection: Connection, companyId: string): Warehouse[] {
  return connection.all(
    `SELECT id, company_id, name, account_id FROM warehouses WHERE company_id = ?
     ORDER BY is_default DESC, created_at`,
    companyId,
  )
}

export function linkWarehouse(connection: Connection, warehouse: string, account: string): void {
  connection.run('UPDATE warehouses SET account_id = ? WHERE id = ?', account, warehouse)
}

/** Deletes automatically created default warehouses that were never used. Returns the deleted ones. */
export function deleteUnusedDefaults(
  connection: Connection,
  isKept: (warehouse: Warehouse) => boolean = () => false,
): Warehouse[] {
  const defaults = connection.all<Warehouse>(
    `SELECT id, company_id, name, account_id FROM warehouses
     WHERE (code = 'WH-01' OR name = ? OR is_default = 1)
       AND id NOT IN (SELECT warehouse_id FROM warehouse_stock WHERE quantity <> 0)`,
    MAIN_WAREHOUSE,
  )
  // These rows are deleted with the warehouse.
  const unused = defaults.filter(
    (warehouse) =>
      !isKept(warehouse) &&
      !isReferenced(connection, 'warehouses', warehouse.id, ['warehouse_stock', 'product_warehouses']),
  )
  for (const { id } of unused) connection.run('DELETE FROM warehouses WHERE id = ?', id)
  return unused
}
