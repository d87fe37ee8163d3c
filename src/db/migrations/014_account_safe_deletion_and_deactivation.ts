/*
 * Ensures the table of deleted account codes and resets the system flag of accounts.
 */
import { ensureTable } from '../schema.ts'
import { DELETED_CODES } from './chart.ts'
import type { Migration } from './registry.ts'

export const v14: Migration = {
  version: 14,
  name: '014_account_safe_deletion_and_deactivation',
  description: 'Codes of deleted accounts; only the four root accounts are system accounts',
  up(connection) {
    ensureTable(connection, DELETED_CODES)
    // The comparison yields 1 or 0, so the flag is also cleared: code 1 gets 1, code 123 gets 0.
    connection.run("UPDATE accounts SET is_system = code IN ('1', '2', '3', '4')")
  },
}
