/** Logs what was exchanged with the tax authority. No page shows this log, but a restore reads it. */
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { broadcast } from '../http/events.ts'
import { assertEgyptCompany } from './company.ts'

/** The user or, without an id, the server itself. */
export interface Actor {
  id?: string
  name: string
}

interface Exchange {
  action: string
  status: string
  /** Must not contain secrets, tokens or the complete client id. */
  details: object
  by: Actor
}

export interface EtaLog {
  id: string
  company_id: string
  action: string
  status: string
  details: string | null
  user_id: string | null
  user_name: string | null
  created_at: string
}

export const nameOf = (actor: Actor | null): string => actor?.name || 'User'

/** Logs an exchange with the tax authority and notifies open pages, so that they reload the status. */
export function logExchange(companyId: string, { action, status, details, by }: Exchange): void {
  insertRow('eta_audit_logs', {
    id: newRowId('eta_log_', 'eta_audit_logs', 8),
    company_id: companyId,
    action,
    status,
    details: JSON.stringify(details),
    user_id: by.id ?? null,
    user_name: by.name,
  })
  broadcast(companyId, { type: 'RECORD_MUTATED', module: 'SALES', action, companyId })
}

export function getDiagnosticLogs(companyId: string, limit = 50): EtaLog[] {
  assertEgyptCompany(companyId)
  return db.all<EtaLog>(
    'SELECT * FROM eta_audit_logs WHERE company_id = ? ORDER BY created_at DESC, rowid DESC LIMIT ?',
    companyId,
    limit,
  )
}
