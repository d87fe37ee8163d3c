import { ensureColumns, ensureTable, NOW, type Table } from '../schema.ts'
import type { Migration } from './registry.ts'

/** This table also exists in the platform's central database. */
export const PENDING_WIPES: Table = {
  name: 'pending_local_wipes',
  columns: `id TEXT PRIMARY KEY,
    company_id TEXT NOT NULL,
    company_name TEXT NOT NULL,
    tombstone_id TEXT NOT NULL,
    device_fingerprint TEXT,
    signed_wipe_command TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'PENDING',
    confirmed_at TEXT,
    confirmed_ip TEXT,
    created_at ${NOW},
    updated_at ${NOW}`,
  indexes: ['idx_plw_company (company_id)', 'idx_plw_status (status)'],
}

export const v57: Migration = {
  version: 57,
  name: '057_signed_local_wipe_queue_and_commands',
  description: 'Signed commands to wipe the data of deleted companies from workstations',
  up(connection) {
    ensureTable(connection, PENDING_WIPES)
    for (const table of ['company_deletion_tombstones', 'device_wipe_tombstones'])
      ensureColumns(connection, table, { signed_wipe_command: 'TEXT' }, 'ignore')
  },
}
