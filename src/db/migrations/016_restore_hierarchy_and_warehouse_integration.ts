/*
 * Rebuilds the account groups, gives each warehouse an account below the inventory group and then
 * writes missing journal entries. The groups are repaired first, because warehouse accounts are
 * placed in that tree. A warehouse keeps a usable linked account, else takes one with its name,
 * else gets a new one.
 */
import type { Connection } from '../connection.ts'
import { ensureColumns, ensureIndexes } from '../schema.ts'
import {
  accountByCode,
  addBelow,
  type ChartAccount,
  CURRENT_ASSET,
  companyIds,
  ensureAccount,
  GROUP,
  isAtOrAbove,
  linkedAccount,
  moveBelow,
  nextCode,
  setKind,
  updateAccount,
} from './chart.ts'
import { INVENTORY, linkWarehouse, type Warehouse } from './inventory.ts'
import { writeMissingEntries } from './missingEntries.ts'
import type { Migration } from './registry.ts'

/** Codes of group accounts, each with the code of its parent. */
const GROUPS: readonly [code: string, above?: string][] = [
  ['12'],
  ['23'],
  ['123', '12'],
  ['232', '23'],
  ['235', '23'],
]

export const v16: Migration = {
  version: 16,
  name: '016_restore_hierarchy_and_warehouse_integration',
  description: 'Account groups, an account for every warehouse, missing entries of posted documents',
  up(connection) {
    ensureColumns(connection, 'warehouses', {
      account_id: 'TEXT REFERENCES accounts(id) ON DELETE SET NULL',
    })
    ensureIndexes(connection, { name: 'warehouses', indexes: ['idx_warehouses_account (account_id)'] })

    for (const companyId of companyIds(connection)) restoreGroups(connection, companyId)
    // Within a company the default warehouse comes first, so it is also the first to take or open
    // an account.
    const warehouses = connection.all<Warehouse>(
      'SELECT id, company_id, name, account_id FROM warehouses ORDER BY company_id, is_default DESC, id',
    )
    for (const warehouse of warehouses) ensureWarehouseAccount(connection, warehouse)
    // Comes last, when the warehouses have been linked to their accounts.
    writeMissingEntries(connection)
  },
}

function restoreGroups(connection: Connection, companyId: string): void {
  for (const [code, above] of GROUPS) {
    const account = accountByCode(connection, companyId, code)
    // Groups that a company does not have are skipped, not created.
    if (!account) continue
    setKind(connection, account.id, GROUP)
    // The entries without a parent code only become groups and stay where they are in the tree.
    if (above) moveBelow(connection, account.id, accountByCode(connection, companyId, above))
  }
}

/**
 * Ensures that a warehouse has an account below the inventory group. Warehouses with the same name share one.
 */
function ensureWarehouseAccount(
  connection: Connection,
  { id, company_id, name, account_id }: Warehouse,
): void {
  const inventory = ensureAccount(connection, company_id, INVENTORY)
  const label = name?.trim() ?? ''
  const linked = linkedAccount(connection, company_id, account_id)
  // A group cannot be posted to, and moving it below itself would create a cycle.
  if (linked && !isAtOrAbove(connection, linked.id, inventory.id)) {
    // A warehouse without a name leaves its account untouched, even one outside the inventory
    // group. Otherwise the account takes the trimmed name and moves below the group, and nothing
    // is written if both already match.
    if (label && (linked.name_ar !== label || linked.parent_id !== inventory.id))
      updateAccount(connection, linked.id, { name_ar: label, name_en: label, parent_id: inventory.id })
    return
  }
  const account = namesakeBelow(connection, inventory, label) ?? openAccount(connection, inventory, label)
  linkWarehouse(connection, id, account.id)
}

function namesakeBelow(connection: Connection, group: ChartAccount, name: string): ChartAccount | undefined {
  // NULLIF turns an empty name into NULL, which equals nothing, so unnamed warehouses do not share
  // an account by this search.
  const sql = "SELECT * FROM accounts WHERE parent_id = ? AND name_ar = NULLIF(?, '')"
  return connection.get(sql, group.id, name)
}

function openAccount(connection: Connection, inventory: ChartAccount, name: string): ChartAccount {
  // The pattern skips three characters and an optional separator, then captures the digits: 12307
  // and 123-07 both give 07.
  const code = nextCode(connection, inventory.company_id, {
    prefix: INVENTORY.code,
    digits: 2,
    group: inventory.id,
    pattern: /^...[_-]?(\d+)/,
    skipDeleted: true,
  })
  const names = { name_ar: name || 'مستودع', name_en: name || 'Warehouse' }
  return addBelow(connection, inventory, { code, ...names, ...CURRENT_ASSET })
}
