import { randomUUID } from 'node:crypto'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'

export interface AuditRecord {
  companyId?: string | null
  userId?: string | null
  userName?: string | null
  /** What was done, in upper snake case. */
  action: string
  /** The part of the business it was done in, in upper snake case. */
  module: string
  entityType: string
  entityId?: string | null
  oldValues?: unknown
  newValues?: unknown
  ipAddress?: string | null
  userAgent?: string | null
}

/** Writes one row for one change and gives its id. It never raises: a record that fails must not undo the act. */
export function logAudit(record: AuditRecord): string | null {
  try {
    const id = randomUUID()
    db.run(
      `INSERT INTO audit_logs (id, company_id, user_id, user_name, action, module, entity_type, entity_id,
         old_values, new_values, ip_address, user_agent)
       VALUES (?, (SELECT id FROM companies WHERE id = ?), (SELECT id FROM users WHERE id = ?),
         ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      id,
      record.companyId,
      record.userId,
      record.userName ?? 'System',
      record.action,
      record.module,
      record.entityType,
      record.entityId,
      asJson(record.oldValues),
      asJson(record.newValues),
      record.ipAddress,
      record.userAgent,
    )
    return id
  } catch (error) {
    console.warn('Audit logging error:', (error as Error).message)
    return null
  }
}

/** Records what the user of a request has done. */
export function auditBy(
  { user, ipAddress, userAgent }: Ctx,
  change: Pick<AuditRecord, 'action' | 'module' | 'entityType' | 'entityId' | 'oldValues' | 'newValues'>,
): string | null {
  return logAudit({
    companyId: user.company_id,
    userId: user.id,
    userName: user.name || user.username,
    ipAddress,
    userAgent,
    ...change,
  })
}

const asJson = (value: unknown): string | null => (value === undefined ? null : JSON.stringify(value))
