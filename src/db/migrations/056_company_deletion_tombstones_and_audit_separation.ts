import { ensureTable, NOW, type Table } from '../schema.ts'
import type { Migration } from './registry.ts'

/** These tables also exist in the platform's central database. */
export const DELETION_TABLES: readonly Table[] = [
  {
    name: 'company_deletion_tombstones',
    columns: `id TEXT PRIMARY KEY,
      company_id TEXT NOT NULL UNIQUE,
      company_name TEXT NOT NULL,
      company_slug TEXT,
      company_email TEXT,
      deleted_by TEXT,
      deleted_by_name TEXT,
      deleted_at ${NOW},
      backup_reference TEXT,
      backup_hash TEXT,
      wipe_local_data INTEGER NOT NULL DEFAULT 1,
      affected_devices_count INTEGER NOT NULL DEFAULT 0,
      confirmed_wiped_devices_count INTEGER NOT NULL DEFAULT 0,
      status TEXT NOT NULL DEFAULT 'PENDING_DEVICE_CONFIRMATIONS',
      details_json TEXT,
      created_at ${NOW},
      updated_at ${NOW}`,
    indexes: ['idx_cdt_company_id (company_id)', 'idx_cdt_status (status)'],
  },
  {
    name: 'device_wipe_tombstones',
    columns: `id TEXT PRIMARY KEY,
      tombstone_id TEXT NOT NULL REFERENCES company_deletion_tombstones(id) ON DELETE CASCADE,
      company_id TEXT NOT NULL,
      device_fingerprint TEXT NOT NULL,
      device_name TEXT,
      last_ip TEXT,
      status TEXT NOT NULL DEFAULT 'PENDING_CONFIRMATION',
      confirmed_at TEXT,
      confirmation_ip TEXT,
      created_at ${NOW}`,
    indexes: [
      'idx_dwt_fingerprint (device_fingerprint)',
      'idx_dwt_company_id (company_id)',
      'idx_dwt_status (status)',
    ],
  },
]

export const v56: Migration = {
  version: 56,
  name: '056_company_deletion_tombstones_and_audit_separation',
  description: 'Records of deleted companies, and of workstations that still hold their data',
  up(connection) {
    for (const table of DELETION_TABLES) ensureTable(connection, table)
  },
}
