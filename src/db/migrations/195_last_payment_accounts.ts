import { LAST_PAYMENT_ACCOUNTS } from '../lastPaymentAccounts.ts'
import { ensureTable } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v195: Migration = {
  version: 195,
  name: '195_last_payment_accounts',
  description: 'The cash box or bank account that was used last for each payment method',
  up(connection) {
    ensureTable(connection, LAST_PAYMENT_ACCOUNTS)
    // SQLite takes the account from the row with the highest rowid.
    connection.exec(`
      INSERT OR IGNORE INTO last_payment_accounts (company_id, user_id, payment_method, account_id)
      SELECT company_id, '', method, account_id FROM (
        SELECT voucher.company_id, account_id, MAX(voucher.rowid),
          IIF(payment_method = 'TRANSFER', 'BANK', payment_method) AS method
        FROM erp_payments voucher JOIN accounts ON accounts.id = account_id
        WHERE voucher.status = 'POSTED' AND payment_method IN ('CASH', 'BANK', 'TRANSFER', 'CHEQUE')
        GROUP BY voucher.company_id, method)`)
  },
}
