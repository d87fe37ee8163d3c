/*
 * Recomputes account balances from the latest day rows. Debits of 100 and credits of 30 give 70
 * for assets and expenses, -70 for other types. Companies without fiscal years are left out.
 */
import type { Migration } from './registry.ts'

export const v89: Migration = {
  version: 89,
  name: '089_balances_over_years',
  description: 'Account balances include all fiscal years',
  up: (connection) =>
    connection.exec(`
      WITH moved AS (
        SELECT id, IIF(type IN ('ASSET', 'EXPENSE'), 1, -1) * (
          SELECT TOTAL(debit - credit) FROM account_days WHERE account_id = accounts.id AND is_latest) AS balance
        FROM accounts WHERE company_id IN (SELECT company_id FROM fiscal_years))
      UPDATE accounts SET balance = moved.balance FROM moved
      WHERE moved.id = accounts.id AND ABS(moved.balance - accounts.balance) > 0.0001`),
}
