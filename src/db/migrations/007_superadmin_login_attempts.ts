/*
 * Creates the table that records sign-in attempts by IP address.
 */
import { ensureTable, NOW } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v7: Migration = {
  version: 7,
  name: '007_superadmin_login_attempts',
  description: 'Attempts to sign in to the back office',
  up(connection) {
    // The index starts with the address and continues with the time, which suits a search for one
    // address's recent attempts.
    ensureTable(connection, {
      name: 'admin_login_attempts',
      columns: `id TEXT PRIMARY KEY,
        ip_address TEXT NOT NULL,
        username TEXT,
        attempt_time ${NOW},
        success INTEGER NOT NULL DEFAULT 0`,
      indexes: ['idx_admin_login_ip (ip_address, attempt_time)'],
    })
  },
}
