import type { Connection } from '../connection.ts'
import { ensureColumns, ensureIndexes } from '../schema.ts'
import { type AuditLog, BACK_OFFICE_LOG, COMPANY_LOG, fillSnapshots } from './auditSnapshots.ts'
import type { Migration } from './registry.ts'

export const v64: Migration = {
  version: 64,
  name: '064_audit_log_immutable_entity_snapshots',
  description: 'Audit rows keep the name and code that the record had at the time',
  up(connection) {
    for (const { name } of [COMPANY_LOG, BACK_OFFICE_LOG])
      ensureColumns(connection, name, { entity_name: 'TEXT', business_code: 'TEXT' })
    ensureIndexes(connection, { name: COMPANY_LOG.name, indexes: ['idx_audit_entity_id (entity_id)'] })
    ensureIndexes(connection, { name: BACK_OFFICE_LOG.name, indexes: ['idx_sa_audit_entity_id (entity_id)'] })
    for (const log of [COMPANY_LOG, BACK_OFFICE_LOG]) fillAsFarAsPossible(connection, log)
  },
}

/** Continues after an error, because invalid data in an old log must not keep the program from starting. */
function fillAsFarAsPossible(connection: Connection, log: AuditLog): void {
  try {
    fillSnapshots(connection, log)
  } catch (error) {
    console.warn(`[Migration 064] Warning during ${log.name} backfill:`, (error as Error).message)
  }
}
