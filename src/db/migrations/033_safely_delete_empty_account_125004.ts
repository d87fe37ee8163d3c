/*
 * Deletes account 125004 where it is unused and records its code as deleted, then makes 125 a
 * group.
 */
import { ensureTable } from '../schema.ts'
import { accountsWithCode, DELETED_CODES, deleteUnused, GROUP, setKind } from './chart.ts'
import type { Migration } from './registry.ts'

export const v33: Migration = {
  version: 33,
  name: '033_safely_delete_empty_account_125004',
  description: 'Deletes account 125004 if it is unused; 125 becomes a group',
  up(connection) {
    // The table must exist before the loop inserts into it.
    ensureTable(connection, DELETED_CODES)
    for (const account of accountsWithCode(connection, '125004')) {
      // An account that had to stay doesn't get its code recorded.
      if (!deleteUnused(connection, account)) continue
      connection.run(
        'INSERT OR REPLACE INTO deleted_account_codes (company_id, code) VALUES (?, ?)',
        account.company_id,
        account.code,
      )
    }
    for (const { id } of accountsWithCode(connection, '125')) setKind(connection, id, GROUP)
  },
}
