/*
 * Points warehouses without a valid account to the goods account of their company, after ensuring
 * that the inventory account has the right kind.
 */
import { companyIds, ensureKind } from './chart.ts'
import { ensureGoodsAccount, INVENTORY } from './inventory.ts'
import type { Migration } from './registry.ts'

export const v18: Migration = {
  version: 18,
  name: '018_link_warehouses_to_inventory_control_account',
  description: 'Warehouses without an account share the one inventory account',
  up(connection) {
    for (const companyId of companyIds(connection)) {
      ensureKind(connection, companyId, INVENTORY)
      // A link to another company's account counts as no link and is replaced. The goods account
      // is ensured before the update runs, since its id is a parameter.
      connection.run(
        `UPDATE warehouses SET account_id = ? WHERE company_id = ? AND NOT EXISTS (
           SELECT 1 FROM accounts WHERE id = warehouses.account_id AND company_id = warehouses.company_id)`,
        ensureGoodsAccount(connection, companyId).id,
        companyId,
      )
    }
  },
}
