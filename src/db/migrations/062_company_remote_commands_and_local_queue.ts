import { COMPANY, ensureTable, NOW } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v62: Migration = {
  version: 62,
  name: '062_company_remote_commands_and_local_queue',
  description: "Signed commands to a company's workstations, and those that a workstation has carried out",
  up(connection) {
    ensureTable(connection, {
      name: 'company_remote_commands',
      columns: `id TEXT PRIMARY KEY,
        ${COMPANY},
        target_user_id TEXT NOT NULL,
        target_username TEXT NOT NULL,
        target_user_email TEXT,
        command_type TEXT NOT NULL DEFAULT 'RESET_USER_PASSWORD',
        signed_command_token TEXT NOT NULL,
        key_derivation_salt TEXT NOT NULL,
        encrypted_payload TEXT NOT NULL,
        status TEXT NOT NULL DEFAULT 'PENDING',
        created_by TEXT NOT NULL,
        created_by_name TEXT NOT NULL,
        created_at ${NOW},
        expires_at TEXT NOT NULL,
        delivered_at TEXT,
        applied_at TEXT,
        acknowledged_at TEXT,
        executing_device_fingerprint TEXT,
        executing_device_name TEXT,
        error_message TEXT,
        retry_count INTEGER NOT NULL DEFAULT 0,
        updated_at ${NOW}`,
      indexes: ['idx_crc_company_status (company_id, status)', 'idx_crc_target_user (target_user_id)'],
    })
    ensureTable(connection, {
      name: 'local_processed_commands',
      columns: `id TEXT PRIMARY KEY,
        command_type TEXT NOT NULL,
        company_id TEXT NOT NULL,
        target_user_id TEXT NOT NULL,
        status TEXT NOT NULL,
        executed_at ${NOW},
        error_message TEXT`,
      indexes: ['idx_lpc_company_user (company_id, target_user_id)'],
    })
  },
}
