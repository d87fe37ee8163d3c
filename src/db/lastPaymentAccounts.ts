import { COMPANY, type Table } from './schema.ts'

/**
 * The cash box or bank account that each user has used last for a payment method. Later rows are more recent. The user is
 * empty for payments of earlier versions.
 */
export const LAST_PAYMENT_ACCOUNTS: Table = {
  name: 'last_payment_accounts',
  columns: `${COMPANY},
    user_id TEXT NOT NULL,
    payment_method TEXT NOT NULL,
    account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
    PRIMARY KEY (company_id, payment_method, user_id)`,
}
