import { ACCOUNT_DAYS, recomputeAccountDays } from '../accountDays.ts'
import { ensureIndexes, ensureTable } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v70: Migration = {
  version: 70,
  name: '070_balances_by_day',
  description: 'Movements of each account by day',
  up(connection) {
    ensureTable(connection, ACCOUNT_DAYS)
    recomputeAccountDays(connection)
    // For balances, which include the few vouchers without a journal entry, and for finding
    // the document of an entry.
    ensureIndexes(connection, {
      name: 'erp_payments',
      indexes: [
        "idx_erp_payments_bare (company_id, date) WHERE COALESCE(journal_entry_id, '') = ''",
        'idx_erp_payments_company_entry (company_id, journal_entry_id)',
      ],
    })
    ensureIndexes(connection, {
      name: 'warehouse_documents',
      indexes: ['idx_warehouse_documents_company_entry (company_id, journal_entry_id)'],
    })
  },
}
