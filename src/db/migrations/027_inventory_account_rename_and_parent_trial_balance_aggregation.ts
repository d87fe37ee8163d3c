/*
 * Brings account 1200 into the inventory group or retires it, then strips the prefix from account
 * names and turns the party accounts into groups. Account 1200 comes first because it may be
 * linked to a warehouse there, and nameLinkedAccounts reads the warehouses afresh. Names taken
 * from warehouses go before the general pass, which looks for names that still have the prefix.
 */
import type { Connection } from '../connection.ts'
import {
  accountByCode,
  type ChartAccount,
  companyIds,
  deleteUnused,
  GROUP,
  isAtOrAbove,
  linkedAccount,
  moveBelow,
  setKind,
  updateAccount,
} from './chart.ts'
import {
  closeGoodsAccount,
  ensureInventoryGroup,
  linkWarehouse,
  MAIN_ACCOUNT,
  MAIN_WAREHOUSE,
  recodeGoodsAccount,
  warehousesOf,
} from './inventory.ts'
import type { Migration } from './registry.ts'

/**
 * The key is the code of the upper group, the values are codes of accounts that go below it and
 * become groups too.
 */
const PARTY_GROUPS = { '122': ['122000', '122001'], '231': ['231000', '231001'] }

export const v27: Migration = {
  version: 27,
  name: '027_inventory_account_rename_and_parent_trial_balance_aggregation',
  description: 'Warehouse accounts are named like their warehouses; party groups sum up their accounts',
  up(connection) {
    for (const companyId of companyIds(connection)) {
      const group = ensureInventoryGroup(connection, companyId)
      const goods = accountByCode(connection, companyId, '1200')
      if (goods) replaceGoodsAccount(connection, goods, group)
      nameLinkedAccounts(connection, group)
      nameOtherAccounts(connection, group)
      restorePartyGroups(connection, companyId)
    }
  },
}

function replaceGoodsAccount(connection: Connection, goods: ChartAccount, group: ChartAccount): void {
  // With the main account in place, 1200 can't take over its code, so it is deleted or, failing
  // that, closed.
  if (accountByCode(connection, group.company_id, MAIN_ACCOUNT)) {
    if (!deleteUnused(connection, goods, ['warehouses'])) closeGoodsAccount(connection, goods, group)
    return
  }
  recodeGoodsAccount(connection, goods, group)
  // Warehouses linked to another account keep it. If there is no match, the recoded account stays
  // without a warehouse.
  const warehouse = warehousesOf(connection, group.company_id).find(
    ({ account_id }) => !account_id || account_id === goods.id,
  )
  if (!warehouse) return
  linkWarehouse(connection, warehouse.id, goods.id)
  const name = warehouse.name?.trim() || MAIN_WAREHOUSE
  updateAccount(connection, goods.id, { name_ar: name, name_en: name })
}

function nameLinkedAccounts(connection: Connection, group: ChartAccount): void {
  for (const { name, account_id } of warehousesOf(connection, group.company_id)) {
    const account = linkedAccount(connection, group.company_id, account_id)
    // The group, or an account above it, must neither take a warehouse's name nor be put below the
    // group.
    if (!account || isAtOrAbove(connection, account.id, group.id)) continue
    // The warehouse's name replaces the Arabic one before the prefix is removed; the English one
    // still comes from the account, so "Inventory - Main" becomes "Main".
    const names = plainNames({ ...account, name_ar: name?.trim() || account.name_ar })
    if (names) updateAccount(connection, account.id, { ...names, parent_id: group.id })
  }
}

function nameOtherAccounts(connection: Connection, group: ChartAccount): void {
  const accounts = connection.all<ChartAccount>(
    `SELECT * FROM accounts WHERE company_id = ? AND (parent_id = ? OR code LIKE '123%')
       AND name_ar LIKE 'مخزون — %'`,
    group.company_id,
    group.id,
  )
  for (const account of accounts) {
    const names = plainNames(account)
    if (names) updateAccount(connection, account.id, names)
  }
}

/** The account's names without the prefix "inventory" that earlier versions added. */
function plainNames({
  code,
  name_ar,
  name_en,
}: ChartAccount): Pick<ChartAccount, 'name_ar' | 'name_en'> | undefined {
  // A name that consists of the prefix alone ends up empty. The main account then gets the
  // standard name, while for others the result is undefined and callers leave them as they are.
  const arabic = name_ar?.replace(/^مخزون\s*—/, '').trim() || (code === MAIN_ACCOUNT ? MAIN_WAREHOUSE : '')
  if (!arabic) return undefined
  return { name_ar: arabic, name_en: name_en?.replace(/^Inventory\s*-/, '').trim() || arabic }
}

/**
 * Missing accounts are skipped, not created.
 */
function restorePartyGroups(connection: Connection, companyId: string): void {
  for (const [code, groupsBelow] of Object.entries(PARTY_GROUPS)) {
    const group = accountByCode(connection, companyId, code)
    if (!group) continue
    setKind(connection, group.id, GROUP)
    for (const below of groupsBelow) {
      const account = accountByCode(connection, companyId, below)
      if (!account) continue
      moveBelow(connection, account.id, group)
      setKind(connection, account.id, GROUP)
    }
  }
}
