/*
 * Gives the warehouses of a company accounts below its inventory group, then retires account 1200.
 * The order matters: warehouses linked to 1200 must have got accounts of their own before it is
 * deleted or closed.
 */
import type { Connection } from '../connection.ts'
import {
  accountByCode,
  addBelow,
  blockCodes,
  type ChartAccount,
  CURRENT_ASSET,
  codeSeries,
  companyIds,
  deleteUnused,
  isAtOrAbove,
  linkedAccount,
  moveBelow,
} from './chart.ts'
import {
  closeGoodsAccount,
  deleteUnusedDefaults,
  ensureInventoryGroup,
  linkWarehouse,
  warehousesOf,
} from './inventory.ts'
import type { Migration } from './registry.ts'

export const v26: Migration = {
  version: 26,
  name: '026_warehouse_subaccount_integration_and_remove_1200',
  description:
    'Every warehouse has its own inventory account; the common one, 1200, is deleted or deactivated',
  up(connection) {
    deleteUnusedDefaults(connection)
    for (const companyId of companyIds(connection)) {
      const group = ensureInventoryGroup(connection, companyId)
      assignAccounts(connection, group)

      const goods = accountByCode(connection, companyId, '1200')
      if (!goods) continue
      if (deleteUnused(connection, goods)) blockCodes(connection, companyId, goods.code)
      else closeGoodsAccount(connection, goods, group)
    }
  },
}

function assignAccounts(connection: Connection, group: ChartAccount): void {
  // Created once before the loop, so that the new accounts of a company draw their codes from one
  // series.
  const nextCode = codeSeries(connection, group.company_id, {
    prefix: group.code,
    digits: 3,
    first: 0,
    fillGaps: true,
  })
  for (const warehouse of warehousesOf(connection, group.company_id)) {
    const linked = linkedAccount(connection, group.company_id, warehouse.account_id)
    // An account elsewhere in the chart is kept and moved. The group itself or an account above it
    // can't go below the group without a cycle, so such a warehouse gets a new account.
    if (linked && linked.code !== '1200' && !isAtOrAbove(connection, linked.id, group.id)) {
      moveBelow(connection, linked.id, group)
      continue
    }
    const name = warehouse.name?.trim() || 'المستودع'
    const account = addBelow(connection, group, {
      code: nextCode(),
      name_ar: name.startsWith('مخزون — ') ? name : `مخزون — ${name}`,
      name_en: `Inventory - ${name}`,
      ...CURRENT_ASSET,
    })
    linkWarehouse(connection, warehouse.id, account.id)
  }
}
