/*
 * Replaces the accounts of single warehouses with one goods account per company. The common
 * account is ensured first, then unused accounts below the inventory group are deleted, and last
 * the warehouses lose links to accounts that do not exist. Accounts that cannot be deleted stay
 * and are logged.
 */
import type { Connection } from '../connection.ts'
import { accountByCode, type ChartAccount, companyIds, deleteUnused, ensurePlaced } from './chart.ts'
import { ensureGoodsAccount, INVENTORY } from './inventory.ts'
import type { Migration } from './registry.ts'

export const v17: Migration = {
  version: 17,
  name: '017_separate_warehouses_from_gl_accounts',
  description: 'One common inventory account replaces unused accounts of single warehouses',
  up(connection) {
    for (const companyId of companyIds(connection)) {
      // A company without the inventory group is left alone and gets no goods account here.
      if (!accountByCode(connection, companyId, INVENTORY.code)) continue
      ensurePlaced(connection, companyId, INVENTORY)
      ensureGoodsAccount(connection, companyId)
    }
    // An early version left a balance in this account without any journal entry.
    connection.run(
      `UPDATE accounts SET balance = 0.0
       WHERE id = 'acc_3910d324' AND NOT EXISTS (SELECT 1 FROM journal_lines WHERE account_id = accounts.id)`,
    )
    deleteWarehouseAccounts(connection)
    // Must follow the deletion to catch links to accounts removed there. A warehouse whose link is
    // already NULL is not touched.
    connection.run(
      'UPDATE warehouses SET account_id = NULL WHERE account_id NOT IN (SELECT id FROM accounts)',
    )
  },
}

/**
 * All accounts below the inventory group belonged to warehouses, except 1200 (goods) and
 * 1250 (work in progress).
 */
function deleteWarehouseAccounts(connection: Connection): void {
  // The count of journal lines is read along with each account only for the log message below.
  const accounts = connection.all<ChartAccount & { lines: number }>(
    `SELECT *, (SELECT COUNT(*) FROM journal_lines WHERE account_id = accounts.id) AS lines FROM accounts
     WHERE parent_id IN (SELECT id FROM accounts WHERE code = '123') AND code NOT IN ('1200', '1250')`,
  )
  for (const account of accounts) {
    // A true result means that the account is gone; otherwise the code goes on to report why it
    // was kept, with its lines and balance.
    if (deleteUnused(connection, account, ['warehouses'])) continue
    const { code, name_ar, lines, balance } = account
    console.log(
      `[Migration 17] Preserving warehouse account with historical transactions: ${code} - ${name_ar} (JLs: ${lines}, Bal: ${balance})`,
    )
  }
}
