/*
 * Deletes two rent accounts if they are unused, makes the accounts 324001 and 324002 posting
 * accounts, and takes customer codes off the list of deleted ones.
 */
import { accountsWithCode, deleteUnused, POSTING, setKind } from './chart.ts'
import type { Migration } from './registry.ts'

export const v32: Migration = {
  version: 32,
  name: '032_safely_remove_empty_rent_accounts_and_unblock_customer_codes',
  description: 'Deletes empty accounts below the rent accounts; releases unused codes of local customers',
  up(connection) {
    for (const account of accountsWithCode(connection, '3240010', '3240020'))
      deleteUnused(connection, account)
    for (const { id } of accountsWithCode(connection, '324001', '324002')) setKind(connection, id, POSTING)
    // Codes of accounts with journal lines stay on the list, as do 122000 and 1220000.
    connection.run(
      `DELETE FROM deleted_account_codes
       WHERE code LIKE '122000%' AND code NOT IN ('122000', '1220000') AND code NOT IN (
         SELECT code FROM accounts WHERE EXISTS (SELECT 1 FROM journal_lines WHERE account_id = accounts.id))`,
    )
  },
}
