/*
 * Moves account 1200 to the main code where that is possible, sees that the first warehouse has an
 * account, and copies warehouse names to the linked accounts. Naming comes last so that it also
 * reaches accounts that were linked or created just before.
 */
import type { Connection } from '../connection.ts'
import {
  accountByCode,
  addBelow,
  type ChartAccount,
  CURRENT_ASSET,
  companyIds,
  deleteUnused,
  linkedAccount,
  nextCode,
  updateAccount,
} from './chart.ts'
import {
  ensureInventoryGroup,
  INVENTORY,
  linkWarehouse,
  MAIN_ACCOUNT,
  MAIN_WAREHOUSE,
  recodeGoodsAccount,
  warehousesOf,
} from './inventory.ts'
import type { Migration } from './registry.ts'

export const v29: Migration = {
  version: 29,
  name: '029_default_warehouse_account_1200_to_123000_and_name_sync',
  description: 'Account 123000 for the default warehouse; warehouse accounts are named like their warehouses',
  up(connection) {
    for (const companyId of companyIds(connection)) {
      const group = ensureInventoryGroup(connection, companyId)
      replaceGoodsAccount(connection, group)
      linkDefaultWarehouse(connection, group)
      nameAccounts(connection, companyId)
    }
  },
}

/** Renames account 1200 to 123000. If both accounts have been used, 1200 gets the next free code instead. */
function replaceGoodsAccount(connection: Connection, group: ChartAccount): void {
  const goods = accountByCode(connection, group.company_id, '1200')
  if (!goods) return
  const main = accountByCode(connection, group.company_id, MAIN_ACCOUNT)
  // Deleting 1200 is tried first, so an existing 123000 survives if 1200 is unused.
  if (main && deleteUnused(connection, goods, ['warehouses'])) return

  // The condition itself deletes 123000 if it is unused. That frees the code, and control goes on
  // to the renaming below; if both accounts must stay, 1200 moves to another code in the group.
  if (main && !deleteUnused(connection, main, ['warehouses'])) {
    const code = nextCode(connection, group.company_id, { prefix: group.code, digits: 3, fillGaps: true })
    updateAccount(connection, goods.id, { code, parent_id: group.id })
    return
  }
  recodeGoodsAccount(connection, goods, group)
  const [warehouse] = warehousesOf(connection, group.company_id)
  // The first warehouse is linked to the renamed account even if it had a different one.
  if (warehouse) linkWarehouse(connection, warehouse.id, goods.id)
}

/**
 * Ensures that the default warehouse has an account. If there is no default, the oldest
 * warehouse counts as one.
 */
function linkDefaultWarehouse(connection: Connection, group: ChartAccount): void {
  const [warehouse] = warehousesOf(connection, group.company_id)
  // An existing link is respected, including one just made by replaceGoodsAccount.
  if (!warehouse || warehouse.account_id) return
  const name = warehouse.name?.trim() || MAIN_WAREHOUSE
  const account =
    accountByCode(connection, group.company_id, MAIN_ACCOUNT) ??
    addBelow(connection, group, { code: MAIN_ACCOUNT, name_ar: name, name_en: name, ...CURRENT_ASSET })
  linkWarehouse(connection, warehouse.id, account.id)
}

function nameAccounts(connection: Connection, companyId: string): void {
  for (const { name, account_id } of warehousesOf(connection, companyId)) {
    const account = linkedAccount(connection, companyId, account_id)
    const label = name?.trim()
    // The group's account isn't named after a warehouse, and a blank warehouse name changes
    // nothing. If the Arabic name already matches, the English one is kept as well.
    if (!account || account.code === INVENTORY.code || !label || label === account.name_ar) continue
    updateAccount(connection, account.id, { name_ar: label, name_en: label })
  }
}
