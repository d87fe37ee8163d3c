/*
 * Creates the table of vouchers together with its indexes in a single call, with shared fragments
 * from the schema for the company, the dates and the indexes on the number.
 */
import { COMPANY, codeIndexes, ensureTable, NOW, TODAY } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v3: Migration = {
  version: 3,
  name: '003_erp_payments_and_accounting_v1_0_2',
  description: 'Receipt and payment vouchers',
  up(connection) {
    // A voucher number is unique only within its company. Deleting a journal entry keeps its
    // voucher and clears the link, while `account_id` has no such rule. The party and the invoice
    // are not foreign keys, so the database does not check them.
    ensureTable(connection, {
      name: 'erp_payments',
      columns: `id TEXT PRIMARY KEY,
        ${COMPANY},
        voucher_number TEXT NOT NULL,
        type TEXT NOT NULL,
        party_id TEXT,
        party_name TEXT NOT NULL,
        invoice_id TEXT,
        invoice_number TEXT,
        account_id TEXT NOT NULL REFERENCES accounts(id),
        amount REAL NOT NULL,
        payment_method TEXT NOT NULL DEFAULT 'CASH',
        date ${TODAY},
        reference TEXT,
        notes TEXT,
        status TEXT NOT NULL DEFAULT 'POSTED',
        journal_entry_id TEXT REFERENCES journal_entries(id) ON DELETE SET NULL,
        created_by TEXT,
        created_at ${NOW},
        updated_at ${NOW},
        UNIQUE (company_id, voucher_number)`,
      indexes: [
        'idx_erp_payments_company (company_id)',
        'idx_erp_payments_type (type)',
        'idx_erp_payments_party (party_id)',
        'idx_erp_payments_invoice (invoice_id)',
        'idx_erp_payments_company_date (company_id, date)',
        'idx_erp_payments_account (account_id)',
        'idx_erp_payments_entry (journal_entry_id)',
        ...codeIndexes('erp_payments', 'voucher_number'),
      ],
    })
  },
}
