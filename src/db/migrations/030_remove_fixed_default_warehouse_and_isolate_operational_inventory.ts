/*
 * Removes unused default warehouses and then their accounts, after the inventory group has been
 * ensured for the companies.
 */
import { accountsWithCode, companyIds, deleteUnused, linkedAccount } from './chart.ts'
import { deleteUnusedDefaults, ensureInventoryGroup, MAIN_ACCOUNT } from './inventory.ts'
import type { Migration } from './registry.ts'

export const v30: Migration = {
  version: 30,
  name: '030_remove_fixed_default_warehouse_and_isolate_operational_inventory',
  description: 'Deletes unused default warehouses and their accounts',
  up(connection) {
    for (const companyId of companyIds(connection)) ensureInventoryGroup(connection, companyId)

    const hasLines = 'SELECT 1 FROM journal_lines WHERE account_id = ?'
    // The callback reports whether the warehouse's account has journal lines.
    const deleted = deleteUnusedDefaults(connection, ({ account_id }) =>
      Boolean(connection.get(hasLines, account_id)),
    )
    // The accounts come after their warehouses, whose links to them are gone by now.
    for (const { company_id, account_id } of deleted) {
      const account = linkedAccount(connection, company_id, account_id)
      if (account) deleteUnused(connection, account)
    }
    // This also reaches accounts 123000 that belonged to no deleted warehouse.
    for (const account of accountsWithCode(connection, MAIN_ACCOUNT)) deleteUnused(connection, account)
  },
}
