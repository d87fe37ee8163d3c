/*
 * Creates the table that assigns accounts to a statement, section and line of the financial
 * reports. It starts without rows.
 */
import { COMPANY, ensureTable, NOW } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v35: Migration = {
  version: 35,
  name: '035_financial_reporting_account_mappings',
  description: 'The line of the financial statements that each account is reported in',
  up(connection) {
    // The unique pair allows one assignment per account within a company, so an account can't be
    // reported on two lines. Deleting an account deletes its assignment too, provided that foreign
    // keys are enforced.
    ensureTable(connection, {
      name: 'account_financial_mappings',
      columns: `id TEXT PRIMARY KEY,
        ${COMPANY},
        account_id TEXT NOT NULL REFERENCES accounts(id) ON DELETE CASCADE,
        statement TEXT NOT NULL,
        section TEXT NOT NULL,
        line_item TEXT NOT NULL,
        normal_balance TEXT NOT NULL DEFAULT 'DEBIT',
        is_contra INTEGER NOT NULL DEFAULT 0,
        is_active INTEGER NOT NULL DEFAULT 1,
        display_order INTEGER NOT NULL DEFAULT 0,
        created_at ${NOW},
        updated_at ${NOW},
        UNIQUE (company_id, account_id)`,
      indexes: [
        'idx_acc_fin_mappings_company (company_id)',
        'idx_acc_fin_mappings_account (account_id)',
        'idx_acc_fin_mappings_stmt (statement)',
      ],
    })
  },
}
