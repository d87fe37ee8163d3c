import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v114: Migration = {
  version: 114,
  name: '114_purposes_of_accounts',
  description: 'The purpose of an account, independent of its code',
  up(connection) {
    ensureColumns(connection, 'accounts', { known_as: 'TEXT' })
    connection.exec(
      'CREATE INDEX IF NOT EXISTS idx_accounts_known ON accounts (company_id, COALESCE(known_as, code))',
    )
    // Accounts that a user has created with a four-digit code. The first charts of the program used such
    // codes too, so the code says nothing about the purpose of the account.
    connection.exec(`
      UPDATE accounts SET known_as = '' WHERE LENGTH(code) = 4 AND EXISTS (
        SELECT 1 FROM audit_logs log WHERE log.company_id = accounts.company_id
          AND log.action = 'CREATE_ACCOUNT' AND log.entity_id = accounts.id)`)
  },
}
